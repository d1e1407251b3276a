import { decodeRepoCoordinate, type RepoCoordinate } from "./coordinates";
import { getOutboxRelayHint } from "./relay-hints";

// Tags that name repositories and people, with the relay to look for them on where one is known.

function withHint(tag: string[], relay: string | undefined): string[] {
  return relay ? [...tag, relay] : tag;
}

export function repositoryTags(coordinates: readonly RepoCoordinate[]): string[][] {
  return [...new Set(coordinates)].map((coordinate) => {
    const owner = decodeRepoCoordinate(coordinate)?.pubkey;
    return withHint(["a", coordinate], owner && getOutboxRelayHint(owner));
  });
}

export function peopleTags(pubkeys: Iterable<string>): string[][] {
  return Array.from(new Set(pubkeys), (pubkey) => withHint(["p", pubkey], getOutboxRelayHint(pubkey)));
}
