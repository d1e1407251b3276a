import { type RepoCoordinate, repoCoordinatesIn, toRepoCoordinate } from "@/events/coordinates";
import { tagValues } from "@/events/tag-values";
import type { TagsEdit } from "./own-list";

// Edits of the lists of repositories that people follow or pin: one "a" tag for each, in the order shown.

export function listedRepositories(list: { tags: string[][] }): RepoCoordinate[] {
  return repoCoordinatesIn(tagValues(list, "a"));
}

const names = (tag: readonly string[], coordinate: RepoCoordinate) =>
  tag[0] === "a" && toRepoCoordinate(tag[1]) === coordinate;

export function withoutRepository(coordinate: RepoCoordinate): TagsEdit {
  return (tags) => tags.filter((tag) => !names(tag, coordinate));
}

/** A repository that is on the list already moves to its end. */
export function withRepository(coordinate: RepoCoordinate): TagsEdit {
  return (tags) => [...withoutRepository(coordinate)(tags), ["a", coordinate]];
}

/** Brings the repositories into this order; those left out are taken off the list. */
export function withRepositoriesInOrder(coordinates: readonly RepoCoordinate[]): TagsEdit {
  return (tags) => [
    ...tags.filter((tag) => tag[0] !== "a" || !toRepoCoordinate(tag[1])),
    ...coordinates.map((coordinate) => tags.find((tag) => names(tag, coordinate)) ?? ["a", coordinate]),
  ];
}
