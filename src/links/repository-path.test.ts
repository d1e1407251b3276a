/*
 * Checks that repository paths survive being written and read again, and that paths typed by hand
 * are understood in their many forms. The first group builds a path and parses it back, with and
 * without a page behind it. The second only parses, and the last test splits a path into
 * repository and page.
 */
import { nprofileEncode, npubEncode } from "nostr-tools/nip19";
import { describe, expect, it } from "vitest";
import {
  buildRepositoryPath,
  parseRepositoryPath,
  repositoryPageSuffix,
  repositoryRootPath,
} from "./repository-path";

const ALICE = "a1".repeat(32);
const NPUB = npubEncode(ALICE);
const LOCAL = "ws://localhost:7777";

describe("a path written here", () => {
  it.each<[string, string[], string | undefined, string]>([
    ["docs", [], undefined, `/${NPUB}/docs`],
    ["my docs", ["wss://Relay.example.com/"], undefined, `/${NPUB}/relay.example.com/my%20docs`],
    ["docs", [LOCAL], undefined, `/${NPUB}/ws%3Alocalhost%3A7777/docs`],
    ["docs", ["no relay", "wss://a.example/b", "wss://c.example"], undefined, `/${NPUB}/a.example%2Fb/docs`],
    ["a%41b", [], undefined, `/${NPUB}/a%252541b`],
    ["a%2541b", [], undefined, `/${NPUB}/a%25252541b`],
    ["50%off", [], undefined, `/${NPUB}/50%25off`],
    ["group/docs", [], undefined, `/${NPUB}/group%2Fdocs`],
    ["caf\u00e9 \u{1f347}", [], undefined, `/${NPUB}/caf%C3%A9%20%F0%9F%8D%87`],
    ["tree", [], undefined, `/${NPUB}/%74ree`],
    ["docs", [], "_@alice.example", "/alice.example/docs"],
    ["docs", [], "alice@example.com", "/alice@example.com/docs"],
    ["docs", [], "/evil.example@example.com", `/${NPUB}/docs`],
  ])("names %s on %j by %s", (identifier, relays, nip05, path) => {
    // A percent sign before two hex digits is escaped twice: "a%41b" becomes "a%252541b", which
    // after one early decoding still reads as "a%41b". In "50%off" no escape follows, so once is
    // enough.
    expect(buildRepositoryPath(ALICE, identifier, relays, nip05)).toBe(path);
    // Only the name is compared exactly; relay hints may differ from the input, since they are
    // normalized and cut to one.
    const expected = { identifier, relayHints: expect.any(Array) };
    for (const form of [path, `${path}/issues/12`, `${path}/tree/main/src`, path.slice(1)])
      expect(parseRepositoryPath(form)).toMatchObject(expected);
    // Some routers hand paths over decoded once, which can't work for slashes, page names and escapes within escapes.
    if (!/%2F|%25252|%74/.test(path))
      expect(parseRepositoryPath(decodeURIComponent(path))).toMatchObject(expected);
  });

  it("stands for any text and any author that a stranger's event names", () => {
    // Unescaped, the path would begin with two slashes, which a browser takes for another host.
    // The lone surrogate would make `encodeURIComponent` throw, so it is expected as U+FFFD.
    expect(buildRepositoryPath("/evil.example", "odd \ud800", [])).toBe("/%2Fevil.example/odd%20%EF%BF%BD");
  });
});

describe("a path that people type", () => {
  const hint = (relay: string) => ({ type: "npub", pubkey: ALICE, identifier: "docs", relayHints: [relay] });
  it.each([
    [`/${ALICE.toUpperCase()}/a.example/docs`, hint("wss://a.example")],
    [`/${NPUB}/wss://a.example/docs`, hint("wss://a.example")],
    [`/${NPUB}/ws:localhost:7777/docs`, hint(LOCAL)],
    [`/${NPUB}/https%3A%2F%2Fa.example/docs`, hint("wss://a.example")],
    [
      `/${nprofileEncode({ pubkey: ALICE, relays: ["wss://b.example", "wss://a.example/"] })}/a.example/docs`,
      { ...hint("wss://a.example"), relayHints: ["wss://a.example", "wss://b.example"] },
    ],
    ["/alice.example/docs", { type: "nip05", nip05: "_@alice.example", identifier: "docs", relayHints: [] }],
    [`/${NPUB}/my.repo`, { type: "npub", pubkey: ALICE, identifier: "my.repo", relayHints: [] }],
    [`/${NPUB}/50%zz`, { type: "npub", pubkey: ALICE, identifier: "50%zz", relayHints: [] }],
    [`/${NPUB}/docs/${"f".repeat(64)}`, { type: "npub", pubkey: ALICE, identifier: "docs", relayHints: [] }],
    [`/${NPUB}`, undefined],
    [`/${NPUB}/tree`, undefined],
    ["/alice/docs", undefined],
    ["/npub1broken/docs", undefined],
    ["", undefined],
  ])("%s", (path, route) => {
    // A relay in the path comes before those of an nprofile, and duplicates merge once normalized.
    // A trailing event id of 64 hex digits is dropped as a page, while "tree" straight after the
    // owner leaves no name and so no route.
    expect(parseRepositoryPath(path)).toEqual(route);
  });
});

it("tells the repository from the page within it", () => {
  // The cut is at the first page word, "tree", so the later "issues" belongs to the page. Empty
  // segments vanish, but escapes stay as written.
  const path = "/alice.example/a%2Fb/tree/main/issues//x%20y";
  expect([repositoryRootPath(path), repositoryPageSuffix(path)]).toEqual([
    "alice.example/a%2Fb",
    "/tree/main/issues/x%20y",
  ]);
});
