import { isAddressableKind, isReplaceableKind } from "nostr-tools/kinds";
import { naddrEncode, neventEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { relaysToName } from "@/events/relay-hints";
import { tagValue } from "@/events/tag-values";
import { encodableRelays, isEncodable } from "./event-reference";

/** An address that finds the event anywhere; one that can be replaced is named so that its newest version is found. */
export function encodeEventShareLink(event: NostrEvent): string {
  const { id, kind, pubkey } = event;
  const relays = encodableRelays(relaysToName(event)).slice(0, 2);
  const identifier = isAddressableKind(kind) ? (tagValue(event, "d") ?? "") : "";
  if ((!isReplaceableKind(kind) && !isAddressableKind(kind)) || !isEncodable(identifier))
    return neventEncode({ id, kind, author: pubkey, relays });
  return naddrEncode({ identifier, kind, pubkey, relays });
}
