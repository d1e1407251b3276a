import { parseReplaceableAddress } from "applesauce-core/helpers/pointers";
import { coordinatePubkey } from "./coordinates";
import { getOutboxRelayHint } from "./relay-hints";

// Tags that name repositories and people, with the relay to look for them on where one is known.

function withHint(tag: string[], relay: string | undefined): string[] {
  return relay ? [...tag, relay] : tag;
}

export function repositoryTags(coordinates: readonly string[]): string[][] {
  return [...new Set(coordinates)].map((coordinate) => {
    const address = parseReplaceableAddress(coordinate, true);
    if (!address) throw new Error("Unable to resolve address pointer");
    return withHint(["a", coordinate], getOutboxRelayHint(address.pubkey));
  });
}

export function peopleTags(pubkeys: Iterable<string>): string[][] {
  return Array.from(new Set(pubkeys), (pubkey) => withHint(["p", pubkey], getOutboxRelayHint(pubkey)));
}

/** The authors of the announcements that the coordinates name. */
export function repositoryOwners(coordinates: readonly string[]): string[] {
  return [...new Set(coordinates.flatMap((coordinate) => coordinatePubkey(coordinate) ?? []))];
}
