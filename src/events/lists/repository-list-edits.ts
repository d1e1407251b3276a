import { parseReplaceableAddress } from "applesauce-core/helpers/pointers";
import { tagValues } from "@/events/tag-values";
import type { TagsEdit } from "./own-list";

// Edits of the lists of repositories that people follow or pin: one "a" tag for each, in the order shown.

export function listedRepositories(list: { tags: string[][] }): string[] {
  return tagValues(list, "a");
}

export function withoutRepository(coordinate: string): TagsEdit {
  return (tags) => tags.filter((tag) => tag[0] !== "a" || tag[1] !== coordinate);
}

/** A repository that is on the list already moves to its end. */
export function withRepository(coordinate: string): TagsEdit {
  if (!parseReplaceableAddress(coordinate, true)) throw new Error("Unable to resolve address pointer");
  return (tags) => [...withoutRepository(coordinate)(tags), ["a", coordinate]];
}

/** Brings the repositories into this order; those left out are taken off the list. */
export function withRepositoriesInOrder(coordinates: readonly string[]): TagsEdit {
  return (tags) => [
    ...tags.filter((tag) => tag[0] !== "a"),
    ...coordinates.map(
      (coordinate) => tags.find((tag) => tag[0] === "a" && tag[1] === coordinate) ?? ["a", coordinate],
    ),
  ];
}
