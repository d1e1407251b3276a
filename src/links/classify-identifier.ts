/*
 * Turns pasted text into a typed description of what it names. The forms are tried in a fixed
 * order: encoded identifiers by their prefix, bare hex keys, coordinates, and last names at a
 * domain. Encoded identifiers and coordinates that point to an address share one last step, which
 * tells repositories from other addresses.
 */
import type { AddressPointer } from "applesauce-core/helpers/pointers";
import { type DecodedResult, decode } from "nostr-tools/nip19";
import { parseCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { isHex64, withoutNostrScheme } from "@/lib/identifier-patterns";
import { isNip05Address, normalizeNip05 } from "./person-identifier";

/** What a pasted identifier names. */
export type IdentifiedThing =
  | { type: "repository" | "address"; pointer: AddressPointer }
  | { type: "event"; id: string; relays: readonly string[]; author?: string | undefined }
  | { type: "person"; pubkey: string; relays: readonly string[] }
  | { type: "name"; nip05: string };

/** Nothing when the text is no identifier. A bare key is a person's, never an event's. QR codes may hold capitals. */
export function classifyIdentifier(pasted: string): IdentifiedThing | undefined {
  // Blanks go first, since the scheme is looked for at the beginning of the text.
  const text = withoutNostrScheme(pasted.trim());
  // Bech32 forbids mixed case, so all is lowered before decoding. A text with such a prefix is
  // settled here: when decoding fails, the result is undefined and no later form is tried.
  if (/^(naddr|note|nevent|npub|nprofile)1/i.test(text)) return thingOf(decoded(text.toLowerCase()));
  if (isHex64(text)) return { type: "person", pubkey: text.toLowerCase(), relays: [] };
  const pointer = parseCoordinate(text);
  // For example, "30617:<key>:hedge:row" gives a repository, and kind 30023 an address.
  if (pointer) return addressed(pointer);
  return isNip05Address(text) ? { type: "name", nip05: normalizeNip05(text) } : undefined;
}

/** The person whose key the text is, in whichever form. */
export function pubkeyFromIdentifier(pasted: string): string | undefined {
  const thing = classifyIdentifier(pasted);
  return thing?.type === "person" ? thing.pubkey : undefined;
}

function decoded(text: string): DecodedResult | undefined {
  try {
    return decode(text);
  } catch {
    // decode throws on a wrong checksum; undefined then falls to the default case of thingOf.
    return undefined; // mistyped
  }
}

function thingOf(result: DecodedResult | undefined): IdentifiedThing | undefined {
  switch (result?.type) {
    case "naddr":
      return addressed(result.data);
    case "note":
      // A note holds nothing but the id, so relays stay empty, while a nevent may bring relays and
      // an author.
      return { type: "event", id: result.data, relays: [] };
    case "nevent":
      return {
        type: "event",
        id: result.data.id,
        relays: result.data.relays ?? [],
        author: result.data.author,
      };
    case "npub":
      return { type: "person", pubkey: result.data, relays: [] };
    case "nprofile":
      return { type: "person", pubkey: result.data.pubkey, relays: result.data.relays ?? [] };
    default:
      return undefined;
  }
}

function addressed(pointer: AddressPointer): IdentifiedThing {
  return { type: pointer.kind === REPO_ANNOUNCEMENT_KIND ? "repository" : "address", pointer };
}
