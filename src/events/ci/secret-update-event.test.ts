/*
 * Checks the rules for CI secrets and the event that carries them. Small builders assemble an
 * nbunksec text record by record, so that each case in the first table can break one thing. The
 * second table passes sets and removals to the validator. The last two tests build a whole event,
 * open its content with the recipient's key and try one that is too large.
 */
import { bech32 } from "@scure/base";
import { decrypt, getConversationKey } from "nostr-tools/nip44";
import { describe, expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { person } from "../../../world/people";
import { isValidBunkerSecretValue, validateCiSecretUpdate } from "./secret-rules";
import { CiSecretUpdateFactory } from "./secret-update-event";

const [ada, recipient] = [person("ada"), person("recipient")];
const key = ada.pubkey;
const bytes = (text: string) => [...new TextEncoder().encode(text)];
/**
 * The length takes a single byte, so a value may have at most 255. The relay record below is 2 +
 * 19 = 21 bytes long.
 */
const record = (type: number, value: number[]) => [type, value.length, ...value];
/**
 * The last argument lifts bech32's usual limit of 90 characters, which the two key records of 34
 * bytes each would already pass.
 */
const connection = (...records: number[][]) =>
  bech32.encode("nbunksec", bech32.toWords(Uint8Array.from(records.flat())), false);
const keys = [record(0, Array(32).fill(7)), record(1, Array(32).fill(9))];
const relay = record(2, bytes("wss://relay.example"));

describe("a connection to a remote signer", () => {
  // The cut-off case announces 30 bytes and brings one. The long case has 2 × 34 + 30 × 21 = 698
  // bytes, which take 1117 characters, and prefix, separator and checksum raise that to 1132.
  it.each<[string, string, boolean]>([
    ["a pairing address", `bunker://${key}?relay=wss://relay.example&secret=x`, true],
    ["one with blanks around it", ` bunker://${key.toUpperCase()}?relay=ws://relay.example\n`, true],
    ["one without a relay", `bunker://${key}`, false],
    [
      "one whose second relay is a web page",
      `bunker://${key}?relay=wss://a.example&relay=https://b.example`,
      false,
    ],
    ["one with half a key", `bunker://${key.slice(32)}?relay=wss://relay.example`, false],
    ["an established connection", connection(...keys, relay, record(3, bytes("secret"))), true],
    ["one without its own key", connection(record(0, Array(32).fill(7)), relay), false],
    ["one with a record of an unknown kind", connection(...keys, relay, record(4, [1])), false],
    ["one that is cut off", connection(...keys, relay, [2, 30, 1]), false],
    ["one of more than 1000 characters", connection(...keys, ...Array(30).fill(relay)), false],
    ["another address", "https://relay.example", false],
  ])("%s", (_, text, isValid) => expect(isValidBunkerSecretValue(text)).toBe(isValid));
});

describe("a secret update", () => {
  const bunker = "WORKFLOW_SECRETS_DECRYPTION_BUNKER";
  // With A these make exactly the 100 names allowed, and with A and B one too many.
  const many = Array.from({ length: 99 }, (_, i) => `NAME_${i}`);
  // The last column is a part of the expected message, or undefined where the update passes.
  // Removing OLD twice is fine because removals are made unique before names are compared. The
  // size limit counts bytes: 8192 × 2 is exactly 16,384, while 6000 × 3 is 18,000.
  it.each<[string, Record<string, string>, string[], string | undefined]>([
    ["with one value and one removal", { TOKEN: " " }, ["OLD", "OLD"], undefined],
    ["with as many names as may be", { A: "1" }, many, undefined],
    ["with one more", { A: "1", B: "2" }, many, "at most 100 names"],
    ["without a name", {}, [], "Add or remove at least one secret."],
    ["with a small letter", { Token: "1" }, [], "Token must use uppercase letters"],
    ["with an empty name", { "": "1" }, [], "Secret name must use uppercase"],
    ["with a name that the runtime needs", { CI: "1" }, [], "CI is reserved"],
    ["that removes one of those", {}, ["GITHUB_TOKEN"], "GITHUB_TOKEN is reserved"],
    ["that sets and removes a name", { A: "1" }, ["A"], "A cannot be set and removed"],
    ["with an empty value", { A: "" }, [], "A cannot have an empty value."],
    ["with the longest value", { A: "é".repeat(8192) }, [], undefined],
    ["with one that is long in bytes alone", { A: "水".repeat(6000) }, [], "A exceeds the 16 KiB"],
    ["that removes the remote signer", {}, [bunker], undefined],
    ["with something else for a remote signer", { [bunker]: "hunter2" }, [], "must be a valid fresh bunker"],
  ])("%s", (_, set, remove, refusal) => {
    const validate = () => validateCiSecretUpdate(new Map(Object.entries(set)), remove);
    if (refusal) expect(validate).toThrow(refusal);
    else expect(validate).not.toThrow();
  });

  // The repeated OLD must come out once, and the quotes and the line break must survive JSON.
  // Without a repository relay hint the "a" tag has only two entries.
  const update = {
    author: ada.pubkey,
    repositoryCoordinate: repoCoordinate(ada.pubkey, "hedgerow"),
    coordinatorPubkey: "c".repeat(64),
    advertisementId: "e".repeat(64),
    advertisementRelayHint: "wss://index.example",
    recipientPubkey: recipient.pubkey,
    createdAt: 1234,
    set: new Map([["TOKEN", 'a "b"\n']]),
    remove: ["OLD", "OLDER", "OLD"],
  };

  it("can be read by its recipient alone, and says nothing outside", async () => {
    const event = await CiSecretUpdateFactory.create(update);
    // The sender's key is made during creation, so the test has to read it from the event. The
    // index relies on the order of tags that is checked below.
    const sender = event.tags[3]?.[1] ?? "";
    expect(event).toMatchObject({ kind: 29846, created_at: 1234 });
    expect(event.tags).toEqual([
      ["a", update.repositoryCoordinate],
      ["p", update.coordinatorPubkey],
      ["e", update.advertisementId, "wss://index.example", "secrets-key"],
      ["sender", sender],
      ["recipient", recipient.pubkey],
      ["encryption", "nip44-v2"],
    ]);
    // The recipient's secret key and the sender's public key give the same conversation key that
    // encrypted the text.
    expect(decrypt(event.content, getConversationKey(recipient.secretKey, sender))).toBe(
      `{"author":"${ada.pubkey}","created_at":1234,"set":{"TOKEN":"a \\"b\\"\\n"},"remove":["OLD","OLDER"]}`,
    );
    const again = await CiSecretUpdateFactory.create(update);
    expect(again.tags[3]?.[1]).not.toBe(sender);
  });

  it("that is too long as a whole is refused", () => {
    // Each value stays below its own limit, but four of them make 65,520 bytes, and the JSON
    // around them exceeds the remaining 15.
    const set = new Map(["A", "B", "C", "D"].map((name) => [name, "x".repeat(16_380)]));
    expect(() => CiSecretUpdateFactory.create({ ...update, set })).toThrow("exceeds the 65,535 byte limit");
  });
});
