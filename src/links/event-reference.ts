import { neventEncode } from "nostr-tools/nip19";
import { classifyIdentifier } from "./classify-identifier";

export function isNoteOrNeventSegment(text: string): boolean {
  return /^(note|nevent)1/i.test(text);
}

export function eventIdFromNoteOrNevent(text: string): string | undefined {
  const thing = classifyIdentifier(text);
  return thing?.type === "event" ? thing.id : undefined;
}

/** NIP-19 has one byte for the length of each text. */
export function isEncodable(text: string): boolean {
  return new TextEncoder().encode(text).length <= 255;
}

export function encodableRelays(relays: readonly string[]): string[] {
  return relays.filter(isEncodable);
}

export function toNevent(id: string, relays: readonly string[] = []): string {
  return neventEncode({ id, relays: encodableRelays(relays) });
}

/** For texts that outlive the application, such as commit messages: the author helps others to find the event. */
export function encodeItemNevent(id: string, author: string, relays: readonly string[]): string {
  return neventEncode({ id, author, relays: encodableRelays(relays).slice(0, 3) });
}

export function eventPath(event: { id: string }, relays?: readonly string[]): string {
  return `/${toNevent(event.id, relays)}`;
}

/** The id of the element that shows the event on its page; links name it in their fragment. */
export function eventAnchorId(eventId: string): string {
  return eventId.slice(0, 15);
}

/**
 * Reads a typed reference once and tells for any number of events whether it names them: by a note or nevent, or
 * by at least three digits that the id begins with.
 */
export function matchesEventReference(reference: string): (eventId: string) => boolean {
  const text = reference
    .trim()
    .toLowerCase()
    .replace(/^nostr:/, "")
    .replace(/^#/, "");
  const id = eventIdFromNoteOrNevent(text);
  if (id !== undefined) return (eventId) => eventId === id;
  return /^[0-9a-f]{3,64}$/.test(text) ? (eventId) => eventId.startsWith(text) : () => false;
}
