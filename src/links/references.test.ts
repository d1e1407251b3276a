/*
 * Pins down the short texts and links made from people, events and clone URLs, each by a small
 * table or a direct example. Encoded event links are decoded again with nostr-tools, so the tests
 * hold for what a link says and not for its exact letters. One fixed key, and the npub derived
 * from it, runs through all three groups.
 */
import { addSeenRelay } from "applesauce-core/helpers/relays";
import { decode, neventEncode, npubEncode } from "nostr-tools/nip19";
import { describe, expect, it } from "vitest";
import {
  cloneUrlLabel,
  cloneUrlProtocolLabel,
  describeNonGraspServer,
  isNonHttpCloneUrl,
  shortenGraspUrlNpub,
  usesOnlyHtreeUrls,
} from "./clone-url-text";
import { encodeItemNevent, matchesEventReference } from "./event-reference";
import { encodeEventShareLink } from "./event-share-link";
import { buildNostrCloneUrl } from "./nostr-clone-url";
import { addressText, isNip05Address, looksLikePubkeyInput, shortNpub } from "./person-identifier";

const ALICE = "a1".repeat(32);
const NPUB = npubEncode(ALICE);

describe("people", () => {
  it.each([
    ["alice@example.com", true],
    ["a.b+c@sub.example.com", true],
    ["example.com", true],
    ["a..b@example.com", false],
    ["alice@localhost", false],
    ["-a.example", false],
    ["alice", false],
  ])("%s as a name: %s", (text, expected) => {
    expect(isNip05Address(text)).toBe(expected);
  });

  it("shows whose domain an address is on, however long", () => {
    // The real domain stands at the end, here "other.example" after nine ".sign-in" parts. A cut
    // at the end would leave only the pretended one, so the ellipsis has to fall in the middle.
    const pretended = `ada@people.example${".sign-in".repeat(9)}`;
    expect(addressText(`${pretended}.other.example`)).toMatch(/^ada@people.example.*….*\.other\.example$/);
    expect(addressText("_@people.example")).toBe("people.example");
  });

  it("shortens any key, valid or not", () => {
    // A valid key shows nine characters of its npub, "npub1" and four more. Other text is cut
    // after eight and must not throw.
    expect([shortNpub(ALICE), shortNpub("not a pubkey")]).toEqual([`${NPUB.slice(0, 9)}…`, "not a pu…"]);
    expect(looksLikePubkeyInput(` ${NPUB.toUpperCase()} `)).toBe(true);
  });
});

describe("events", () => {
  const id = `abc${"0".repeat(61)}`;
  it.each([
    ["#abc", true],
    ["ab", false],
    ["abd", false],
    [` nostr:${neventEncode({ id })}`, true],
    [neventEncode({ id: ALICE }), false],
  ])("%s", (reference, expected) => {
    // "ab" is refused although the id begins with it, as two digits are too few; "abd" is long
    // enough but no prefix.
    expect(matchesEventReference(reference)(id)).toBe(expected);
  });

  it("names at most three relays, and none too long for the format", () => {
    const relays = [`wss://${"a".repeat(300)}.example`, "wss://1", "wss://2", "wss://3", "wss://4"];
    expect(decode(encodeItemNevent(id, ALICE, relays)).data).toMatchObject({
      id,
      relays: relays.slice(1, 4),
    });
  });

  it("shares what can be replaced by its address", () => {
    const event = {
      id,
      pubkey: ALICE,
      kind: 39842,
      created_at: 1,
      tags: [["d", "run"]],
      content: "",
      sig: "",
    };
    expect(decode(encodeEventShareLink(event)).data).toMatchObject({ identifier: "run", kind: 39842 });
    expect(decode(encodeEventShareLink({ ...event, kind: 9841 })).data).toMatchObject({ id, author: ALICE });
    // Seen relays are noted on the event object itself, so they must be added before the link is
    // encoded. The far one has 316 characters and can't be named.
    const [far, near] = [`wss://h.example/${"x".repeat(300)}`, "wss://near.example"];
    for (const relay of [far, near]) addSeenRelay(event, relay);
    expect(decode(encodeEventShareLink(event)).data).toMatchObject({ relays: [near] });
    // A name of 300 characters doesn't fit an address either, so the link falls back to the event
    // id.
    const longNamed = { ...event, tags: [["d", "x".repeat(300)]] };
    expect(decode(encodeEventShareLink(longNamed)).data).toMatchObject({ id });
  });
});

describe("clone URLs", () => {
  it.each([
    ["https://user@git.example.com:8443/a.git", "git.example.com", "SSH", false],
    ["git@git.example.com:owner/a.git", "git.example.com", "SSH", true],
    ["ssh://git@git.example.com/a.git", "git.example.com", "SSH", true],
    ["git://git.example.com/a", "git.example.com", "GIT", true],
    ["htree://self/a", "self", "HTREE", true],
    ["../a", "../a", "SSH", false],
    ["file:///a", "file:///a", "FILE", true],
  ])("%s", (url, label, protocol, isNonHttp) => {
    // The protocol label is "SSH" even for the https URL and for "../a", so it doesn't prove by
    // itself that a URL uses SSH.
    expect([cloneUrlLabel(url), cloneUrlProtocolLabel(url), isNonHttpCloneUrl(url)]).toEqual([
      label,
      protocol,
      isNonHttp,
    ]);
  });

  it("names well-known servers, and shortens owners", () => {
    expect(describeNonGraspServer(["../a", "git@GitLab.example.com:a/b"])).toBe("GitLab");
    expect(describeNonGraspServer(["../a"])).toBe("a non-GRASP git server");
    expect(shortenGraspUrlNpub(`https://grasp.example/${NPUB}/a.git`)).toBe(
      `https://grasp.example/${NPUB.slice(0, 8)}…${NPUB.slice(-2)}/a.git`,
    );
    // An empty list counts as false, which a bare `every` would get wrong.
    expect([usesOnlyHtreeUrls([]), usesOnlyHtreeUrls(["htree://a", "https://a"])]).toEqual([false, false]);
  });

  it("are written for the companion tool", () => {
    expect(buildNostrCloneUrl(ALICE, "my docs", ["wss://a.example/"], "_@alice.example")).toBe(
      "nostr://alice.example/a.example/my%20docs",
    );
    // The percent sign is escaped once, so that decoding gives "a%41b" back and not "aAb".
    expect(buildNostrCloneUrl(ALICE, "a%41b", ["ws://localhost:7777"])).toBe(
      `nostr://${NPUB}/ws%3A%2F%2Flocalhost%3A7777/a%2541b`,
    );
  });
});
