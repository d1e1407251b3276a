import { normalizeRelayUrl } from "@/lib/relay-url";
import { encodeText } from "./path-segments";
import { ownerPathSegment } from "./person-identifier";
import { firstLinkRelay } from "./relay-segment";

/** The relay as the companion tool reads it: a secure one by its host, any other with its scheme. */
function relayHostForCloneUrl(relayUrl: string): string {
  return encodeURIComponent(normalizeRelayUrl(relayUrl).replace(/^wss:\/\//, ""));
}

/** `nip05` only when it is verified for the owner. */
export function buildNostrCloneUrl(
  pubkey: string,
  identifier: string,
  relayUrls: readonly string[] = [],
  nip05?: string,
): string {
  const relay = firstLinkRelay(relayUrls);
  const segments = [ownerPathSegment(pubkey, nip05), encodeText(identifier)];
  if (relay) segments.splice(1, 0, relayHostForCloneUrl(relay));
  return `nostr://${segments.join("/")}`;
}
