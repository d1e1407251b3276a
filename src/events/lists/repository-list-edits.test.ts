/*
 * Checks the edits of repository lists and of the GRASP service list by reading the edited tags
 * back with the matching parser. Tags that an edit is not about have to come through it unchanged.
 */
import { expect, it } from "vitest";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { parseGraspServerList, withGraspServers } from "./grasp-server-list";
import type { TagsEdit } from "./own-list";
import {
  listedRepositories,
  withoutRepository,
  withRepositoriesInOrder,
  withRepository,
} from "./repository-list-edits";

/**
 * The cast tells the compiler that there are exactly three, which map alone does not.
 */
const [a, b, c] = ["a", "b", "c"].map((name) => repoCoordinate("1".repeat(64), name)) as [
  RepoCoordinate,
  RepoCoordinate,
  RepoCoordinate,
];

it.each<[string, TagsEdit, string[]]>([
  ["following again moves to the end", withRepository(a), [b, a]],
  ["following adds", withRepository(c), [a, b, c]],
  ["unfollowing takes every copy away", withoutRepository(a), [b]],
  ["an order leaves out what it doesn't name", withRepositoriesInOrder([c, b]), [c, b]],
])("%s", (_, edit, expected) => {
  // Repository a stands here twice, so an edit that handled only the first copy would show.
  const tags = edit([
    ["a", a],
    ["t", "kept"],
    ["a", b, "wss://relay.example"],
    ["a", a],
  ]);
  expect(listedRepositories({ tags })).toEqual(expected);
  expect(tags).toContainEqual(["t", "kept"]);
  // The tag of b must be carried over whole; one built anew from the coordinate would lose its
  // relay.
  if (expected.includes(b)) expect(tags).toContainEqual(["a", b, "wss://relay.example"]);
});

it("reads back the GRASP services it lists", () => {
  const urls = ["wss://b.example", "ws://a.example/git", "wss://b.example"];
  const tags = withGraspServers(urls)([["g", "wss://old.example"], ["x"]]);
  expect(
    parseGraspServerList({ tags: [...tags, ["g", "https://B.example/"], ["g", "no address at all"]] }),
  ).toEqual([
    { serviceAddress: "b.example", wsUrl: "wss://b.example" },
    { serviceAddress: "http://a.example/git", wsUrl: "ws://a.example/git" },
  ]);
  // The old "g" tag stood before this one and is gone; the new ones follow what was kept.
  expect(tags[0]).toEqual(["x"]);
});
