/*
 * Checks that a zap receipt is believed only while it agrees with the signed request inside it:
 * first a sound receipt is read, then one part at a time is dropped or changed.
 */
import { generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { sampleInvoice, sampleZapReceipt } from "./sample-zap";
import { getZapEntry } from "./zap-events";

const sender = generateSecretKey();
const target = { id: "1".repeat(64), pubkey: "2".repeat(64) };

it("reads sender, amount and message from the signed request", () => {
  const receipt = sampleZapReceipt({ sender, target, millisats: 1999, message: " Thanks " });
  // The sender must still be the request's signer, whatever the receipt claims. The tag has to go
  // in before the first read, since the entry is then kept with the receipt.
  receipt.tags.push(["P", "3".repeat(64)]);
  expect(getZapEntry(receipt)).toMatchObject({
    sender: getPublicKey(sender),
    millisats: 1999,
    amountSats: 1,
    message: "Thanks",
  });
});

it.each<[string, (tags: string[][]) => string[][]]>([
  ["without a request", (tags) => tags.filter(([name]) => name !== "description")],
  ["without an invoice", (tags) => tags.filter(([name]) => name !== "bolt11")],
  [
    "with a request somebody changed",
    (tags) => tags.map(([name = "", value = ""]) => [name, value.replace("Thanks", "Thieves")]),
  ],
  [
    "with a request for another event",
    (tags) => tags.map((tag) => (tag[0] === "e" ? ["e", "4".repeat(64)] : tag)),
  ],
  [
    "with an invoice over another amount",
    (tags) => tags.map((tag) => (tag[0] === "bolt11" ? ["bolt11", sampleInvoice(9_000_000)] : tag)),
  ],
])("refuses a receipt %s", (_, change) => {
  // Both calls below get an object of their own, or the cached first answer would serve for the
  // changed tags too.
  const { tags, ...rest } = sampleZapReceipt({ sender, target, millisats: 1000, message: "Thanks" });
  expect(getZapEntry({ ...rest, tags })).toBeDefined();
  expect(getZapEntry({ ...rest, tags: change(tags) })).toBeUndefined();
});
