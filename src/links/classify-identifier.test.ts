/*
 * Encodes known keys, ids and relays with nostr-tools and checks that classifyIdentifier gets the
 * same values back, then that pubkeyFromIdentifier lets only persons through.
 */
import { naddrEncode, neventEncode, noteEncode, nprofileEncode, npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { classifyIdentifier, pubkeyFromIdentifier } from "./classify-identifier";

const [ada, id] = ["a".repeat(64), "1".repeat(64)] as const;
/**
 * The colon inside the identifier shows that a coordinate is split at its first two colons only.
 */
const hedge = { kind: 30617, pubkey: ada, identifier: "hedge:row" };
const relay = "wss://relay.example";

// Capitals must come out in lower case, whether in a bare key, a coordinate or an npub. The npub
// without its last character fails its checksum and gives undefined, as does a word without a dot.
test.each([
  [
    naddrEncode({ ...hedge, relays: [relay] }),
    { type: "repository", pointer: { ...hedge, relays: [relay] } },
  ],
  [`30617:${ada}:hedge:row`, { type: "repository", pointer: hedge }],
  [`30023:${ada}:essay`, { type: "address", pointer: { kind: 30023, pubkey: ada, identifier: "essay" } }],
  [`30617:${ada.toUpperCase()}:hedge:row`, { type: "repository", pointer: hedge }],
  [noteEncode(id), { type: "event", id, relays: [] }],
  [neventEncode({ id, relays: [relay], author: ada }), { type: "event", id, relays: [relay], author: ada }],
  [npubEncode(ada), { type: "person", pubkey: ada, relays: [] }],
  [nprofileEncode({ pubkey: ada, relays: [relay] }), { type: "person", pubkey: ada, relays: [relay] }],
  [` nostr:${npubEncode(ada).toUpperCase()} `, { type: "person", pubkey: ada, relays: [] }],
  [ada.toUpperCase(), { type: "person", pubkey: ada, relays: [] }],
  ["people.example", { type: "name", nip05: "_@people.example" }],
  ["ada@people.example", { type: "name", nip05: "ada@people.example" }],
  [npubEncode(ada).slice(0, -1), undefined],
  ["naddr1nonsense", undefined],
  ["no-such-page", undefined],
])("%s is recognised", (text, thing) => {
  expect(classifyIdentifier(text)).toEqual(thing);
});

test("only a person's key names a person", () => {
  // The note holds the same 64 digits as the key, but its prefix makes it an event. A domain names
  // a person without containing a key, so it gives undefined too.
  const texts = [nprofileEncode({ pubkey: ada }), noteEncode(ada), "people.example"];
  expect(texts.map(pubkeyFromIdentifier)).toEqual([ada, undefined, undefined]);
});
