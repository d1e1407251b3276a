/*
 * Resolves small sets of announcements and checks under which coordinates the items of a
 * repository are looked for, and that items filed there belong to it.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { coordinatesBelongToRepo, repoQueryCoordinates } from "./repository-coordinates";
import { A, announcement, B, deletion, repositoryOf } from "./test-announcements";

const at = (pubkey: string) => `30617:${pubkey}:docs` as const;
const ofA = (tags: string, ...deletions: NostrEvent[]) =>
  repositoryOf(A, announcement(A, tags), ...deletions);

it.each([
  ["of its members", ofA("M A"), [at(A)], true],
  ["of its own after it ended", ofA("m A 100 200"), [at(A)], true],
  ["of its own after it was deleted", ofA("M A", deletion(A, 2000, ["a", at(A)])), [at(A)], true],
  ["of its own while its lead can't be found", ofA("M B"), [at(A)], true],
  [
    "of whoever has handed over the lead and left",
    repositoryOf(B, announcement(B, "M A 0 50 | M B 50 | m A 50 60"), announcement(A, "M B 50 | m A 50 60")),
    [at(B), at(A)],
    true,
  ],
])("looks for items under the coordinates %s", (_, view, coordinates, belongs) => {
  // The order counts: members come first, then whoever led before.
  expect(repoQueryCoordinates(view)).toEqual(coordinates);
  // One shared coordinate is enough: A's matches in the first four rows, both in the last.
  expect(coordinatesBelongToRepo([at(B), at(A)], view)).toBe(belongs);
});
