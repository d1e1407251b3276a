/*
 * Tells what a pasted text refers to, so that the caller can pick a destination by its type. The
 * forms are tried from the most to the least distinctive: NIP-19 codes, bare hex keys,
 * coordinates, then NIP-05 names. Codes and coordinates that name an address meet in one helper,
 * which sets repositories apart. Nothing is looked up; the text alone decides.
 */
import type { AddressPointer } from "applesauce-core/helpers/pointers";
import { type DecodedResult, decode } from "nostr-tools/nip19";
import { parseCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { isHex64, withoutNostrScheme } from "@/lib/identifier-patterns";
import { isNip05Address, normalizeNip05 } from "@/links/person-identifier";

/** What a pasted identifier names. */
export type IdentifiedThing =
  | { type: "repository" | "address"; pointer: AddressPointer }
  | { type: "event"; id: string; relays: readonly string[]; author?: string | undefined }
  | { type: "person"; pubkey: string }
  | { type: "name"; nip05: string };

/** Nothing when the text is no identifier. A bare key is a person's, never an event's. */
export function classifyIdentifier(pasted: string): IdentifiedThing | undefined {
  const text = withoutNostrScheme(pasted);
  // A text with one of these prefixes is settled here: if it does not decode, the later forms are
  // not tried. Secret keys are not among the prefixes and so never reach the decoder.
  if (/^(naddr|note|nevent|npub|nprofile)1/.test(text)) return thingOf(decoded(text));
  // Lower case gives one spelling per key, however it was pasted.
  if (isHex64(text)) return { type: "person", pubkey: text.toLowerCase() };
  const coordinate = parseCoordinate(text);
  // The key inside is checked too; if it is not 64 hex digits, the text can still turn out to be a
  // name.
  if (coordinate && isHex64(coordinate.pubkey)) {
    const { kind, pubkey, identifier } = coordinate;
    return addressed({ kind, pubkey: pubkey.toLowerCase(), identifier });
  }
  return isNip05Address(text) ? { type: "name", nip05: normalizeNip05(text) } : undefined;
}

function decoded(text: string): DecodedResult | undefined {
  // decode throws on a bad checksum or malformed data; here that becomes undefined, like any other
  // text that is no identifier.
  try {
    return decode(text);
  } catch {
    return undefined; // mistyped
  }
}

/**
 * Relay hints are kept for events and addresses, but dropped for an nprofile, of which only the
 * key remains.
 */
function thingOf(result: DecodedResult | undefined): IdentifiedThing | undefined {
  switch (result?.type) {
    case "naddr":
      return addressed(result.data);
    case "note":
      return { type: "event", id: result.data, relays: [] };
    case "nevent":
      return {
        type: "event",
        id: result.data.id,
        relays: result.data.relays ?? [],
        author: result.data.author,
      };
    case "npub":
      return { type: "person", pubkey: result.data };
    case "nprofile":
      return { type: "person", pubkey: result.data.pubkey };
    // Also takes the undefined of a failed decoding.
    default:
      return undefined;
  }
}

/**
 * The kind alone makes the difference; the pointer is passed on unchanged.
 */
function addressed(pointer: AddressPointer): IdentifiedThing {
  return { type: pointer.kind === REPO_ANNOUNCEMENT_KIND ? "repository" : "address", pointer };
}
