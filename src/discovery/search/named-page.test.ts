// @vitest-environment jsdom
import { naddrEncode, noteEncode, nprofileEncode, npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { PRODUCT_WEB_URL } from "@/device/built-in-services";
import { pageNamedBy } from "./named-page";

const pubkey = "a".repeat(64);
const npub = npubEncode(pubkey);
const note = noteEncode("1".repeat(64));
const docs = { kind: 30617, pubkey, identifier: "docs" };

test.each([
  [npub.toUpperCase(), `/${npub}`],
  [nprofileEncode({ pubkey, relays: ["wss://a.example"] }), `/${npub}`],
  ["ada@people.example", "/ada@people.example"],
  [`nostr:${note}`, `/${note}`],
  [`30617:${pubkey}:docs`, `/${npub}/docs`],
  [naddrEncode({ ...docs, relays: ["wss://a.example"] }), `/${npub}/a.example/docs`],
  [`nostr://${npub}/a.example/docs`, `/${npub}/a.example/docs`],
  ["nostr://people.example/docs", "/people.example/docs"],
  [`${PRODUCT_WEB_URL}/${npub}/docs/issues/${note}?a#b`, `/${npub}/docs/issues/${note}?a#b`],
  [`${window.location.origin}/${npub}`, `/${npub}`],
  [`https://forge.example/${npub}/docs/wiki`, `/${npub}/docs`],
  [`${PRODUCT_WEB_URL}/people.example/docs`, "/people.example/docs"],
  [`https://grasp.example/${npub}/docs.git`, `/${npub}/docs`],
  [`"${npub}",`, `/${npub}`],
  [`https://viewer.example/${note}?raw`, `/${note}`],
  ["docs", undefined],
  ["", undefined],
  ["node.js", undefined],
  ["src/index.ts/docs", undefined],
  ["https://git.example/ada.quill/docs", undefined],
])("%s opens %s", (query, path) => {
  expect(pageNamedBy(query)?.path).toBe(path);
});

test("what a page of this client shows doesn't depend on how it is opened", () => {
  expect(pageNamedBy(`${PRODUCT_WEB_URL}/${npub}?tab=repositories`)?.person).toBe(pubkey);
  expect(pageNamedBy(`${PRODUCT_WEB_URL}/${npub}/docs#readme`)?.repository).toMatchObject({
    pubkey,
    identifier: "docs",
  });
});
