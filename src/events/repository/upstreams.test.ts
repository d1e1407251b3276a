/*
 * Checks that upstream entries survive being read from tags and written back, and that an entry
 * finds its repository by coordinate or by clone URL.
 */
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { buildUpstreamTags, getRepoUpstreams, type UpstreamEntry, upstreamMatchesRepo } from "./upstreams";

const owner = "b".repeat(64);
const coordinate = repoCoordinate(owner, "thing");

it("reads back what it writes, and skips what names no repository", () => {
  const tags = [
    ["u", coordinate, "", owner],
    ["u", "git@host.example:a/b.git", "wss://relay.example"],
    ["u", "https://host.example/a/b"],
  ];
  // Each value is refused for its own reason: no scheme, a scheme that isn't listed, a space
  // inside, and no value at all.
  const bad = [
    ["u", "host.example/a/b"],
    ["u", "javascript:alert(1)"],
    ["u", "https://host.example/a b"],
    ["u"],
  ];
  const entries = getRepoUpstreams(sampleEvent({ kind: 30617, tags: [...bad, ...tags] }));
  expect(buildUpstreamTags(entries)).toEqual(tags);
  // A `gitUrl` of one space counts as blank, so this entry adds no tag.
  expect(buildUpstreamTags([...entries, { repository: "", gitUrl: " " }])).toEqual(tags);
});

it.each<[UpstreamEntry, boolean]>([
  [{ repository: coordinate }, true],
  [{ repository: repoCoordinate(owner, "other") }, false],
  [{ gitUrl: " https://Host.example/a/b.git/ " }, true],
  [{ gitUrl: "" }, false],
])("%o names the repository: %s", (entry, expected) => {
  // The empty clone URL is there for the last row: two blanks must not count as a match.
  expect(upstreamMatchesRepo(entry, owner, "thing", ["", "https://host.example/a/b.git"])).toBe(expected);
});
