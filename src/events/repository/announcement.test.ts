/*
 * Checks the functions that read single facts out of a repository announcement: clone URLs, name,
 * description, relays and whether it is private. Each test builds a bare event with just the tags
 * it is about.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import {
  getRepoCloneUrls,
  getRepoDescription,
  getRepoName,
  getRepoRelays,
  isPrivateRepoAnnouncement,
} from "./announcement";

/**
 * The id, key and signature are fillers; these tests depend on the tags and the content.
 */
const announcement = (tags: string[][], content = ""): NostrEvent => ({
  id: "1".repeat(64),
  pubkey: "2".repeat(64),
  sig: "",
  kind: 30617,
  created_at: 1,
  tags,
  content,
});

describe("announcement readers", () => {
  // Values may be spread over several "clone" tags, and the empty one between them is dropped.
  it("gathers the clone URLs of all tags in order", () => {
    const event = announcement([
      ["clone", "https://a/x.git", "", "https://b/x.git"],
      ["clone", "https://c/x.git"],
    ]);
    expect(getRepoCloneUrls(event)).toEqual(["https://a/x.git", "https://b/x.git", "https://c/x.git"]);
  });

  it("falls back to the identifier and the content", () => {
    const bare = announcement([["d", "thing"]], "About it");
    expect([getRepoName(bare), getRepoDescription(bare)]).toEqual(["thing", "About it"]);
    // A name of nothing but a zero-width space counts as missing; otherwise the repository would
    // be shown with a blank title.
    expect(
      getRepoName(
        announcement([
          ["d", "thing"],
          ["name", "\u200b"],
        ]),
      ),
    ).toBe("thing");
  });

  // The signs that turn the direction of text are removed, and the letters keep their stored
  // order.
  it("lets no name be read backwards", () => {
    expect(getRepoName(announcement([["name", "\u202eevil\u202c"]]))).toBe("evil");
  });

  // The two spellings differ in case and final slash, so they can only be matched after
  // normalizing.
  it("names each relay once", () => {
    const event = announcement([["relays", "wss://Relay.example/", "wss://relay.example"]]);
    expect(getRepoRelays(event)).toEqual(["wss://relay.example"]);
  });

  // The "private" tag counts only as exactly these two values; a third one voids it. A
  // "buzz-channel" tag is enough by its mere presence, and the word "private" as a value of
  // another tag means nothing.
  it.each([
    [["private", "true"], true],
    [["private", "true", "x"], false],
    [["private", "false"], false],
    [["buzz-channel"], true],
    [["name", "private"], false],
  ])("%j is private: %s", (tag, expected) => {
    expect(isPrivateRepoAnnouncement(announcement([tag]))).toBe(expected);
  });
});
