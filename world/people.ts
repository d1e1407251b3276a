import { createHash } from "node:crypto";
import { npubEncode, nsecEncode } from "nostr-tools/nip19";
import { type EventTemplate, getPublicKey, type NostrEvent } from "nostr-tools/pure";
import { signEvent } from "./signatures";

export interface Person {
  name: string;
  secretKey: Uint8Array;
  pubkey: string;
  npub: string;
  nsec: string;
  /** Signs an event; what is left out of it is empty, its time is now. */
  sign(event: Partial<EventTemplate> & { kind: number }): NostrEvent;
}

const known = new Map<string, Person>();

/** The person of that name; always with the same key. */
export function person(name: string): Person {
  const existing = known.get(name);
  if (existing) return existing;
  const secretKey = new Uint8Array(createHash("sha256").update(`world in small: ${name}`).digest());
  const pubkey = getPublicKey(secretKey);
  const made: Person = {
    name,
    secretKey,
    pubkey,
    npub: npubEncode(pubkey),
    nsec: nsecEncode(secretKey),
    sign: (event) =>
      signEvent({ created_at: Math.floor(Date.now() / 1000), tags: [], content: "", ...event }, secretKey),
  };
  known.set(name, made);
  return made;
}
