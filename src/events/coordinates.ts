import { parseReplaceableAddress } from "applesauce-core/helpers/pointers";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { REPO_ANNOUNCEMENT_KIND } from "./event-kinds";

export function repoCoordinate(pubkey: string, identifier: string): string {
  return `${REPO_ANNOUNCEMENT_KIND}:${pubkey}:${identifier}`;
}

/** Reads the coordinate of a repository; its pubkey may be written in capitals. */
export function decodeRepoCoordinate(
  text: string | undefined,
): { pubkey: string; identifier: string } | undefined {
  const address = text ? parseReplaceableAddress(text, true) : null;
  if (address?.kind !== REPO_ANNOUNCEMENT_KIND) return undefined;
  return { pubkey: address.pubkey, identifier: address.identifier };
}

/** The author named by a coordinate of any kind. */
export function coordinatePubkey(coordinate: string): string | undefined {
  const [, pubkey = "", identifier] = coordinate.split(":");
  return identifier !== undefined && LOWER_HEX64_PATTERN.test(pubkey) ? pubkey : undefined;
}

/** Reads author and identifier where the kind is known from the place the coordinate stands in. */
export function parseRepoCoordinateParts(coordinate: string): { pubkey: string; dTag: string } | undefined {
  const pubkey = coordinatePubkey(coordinate);
  const dTag = coordinate.split(":").slice(2).join(":");
  return pubkey && dTag ? { pubkey, dTag } : undefined;
}

/** Reads a coordinate of any kind as it stands; the pubkey is whatever was written there. */
export function parseCoordinate(text: string): { kind: number; pubkey: string; dTag: string } | undefined {
  const [kindText = "", pubkey, ...rest] = text.split(":");
  const kind = Number.parseInt(kindText, 10);
  const dTag = rest.join(":");
  return Number.isNaN(kind) || !pubkey || !dTag ? undefined : { kind, pubkey, dTag };
}
