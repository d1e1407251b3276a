/*
 * Checks which resolution `findThreadResolution` picks for a thread and whether it counts as
 * authorised. A single judge, built from the announcements of A, B and C, serves a table of cases
 * in which the author and the time of each resolution vary.
 */
import { expect, it } from "vitest";
import { A, announcement, B, C, repositoryOf } from "@/events/authority/test-announcements";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { sampleEvent } from "@/events/sample-event";
import { findThreadResolution } from "./thread-resolution";

// B has left since, and A's colleague C never took them off the list.
const judge = judgeOf(
  repositoryOf(
    A,
    announcement(A, "M A | m B 100 200 | m C"),
    announcement(B, "m B | M A"),
    announcement(C, "m C | M A | m B 100"),
  ),
);
/**
 * Written by somebody who wrote none of the resolutions, so no case depends on being the item's
 * author.
 */
const rootEvent = sampleEvent({ kind: 1618, pubkey: "d".repeat(64), created_at: 50 });
const by = (pubkey: string, created_at: number) => sampleEvent({ kind: 1111, pubkey, created_at });
/**
 * B's term runs from 100 to 200, so of B's two resolutions the one at 150 counts and the one at
 * 300 doesn't.
 */
const [stranger, former, late, maintainer] = [by("e".repeat(64), 60), by(B, 150), by(B, 300), by(A, 400)];

it.each([
  ["nobody resolved it", [], undefined],
  ["a stranger only proposes to", [stranger], { event: stranger, authorised: false }],
  [
    "a maintainer closes it after a stranger",
    [stranger, maintainer],
    { event: maintainer, authorised: true },
  ],
  ["it stays closed once its maintainer has left", [former], { event: former, authorised: true }],
  ["who has left can close it no more", [late], { event: late, authorised: false }],
])("%s", (_, resolutions, expected) => {
  expect(findThreadResolution(resolutions, { judge, rootEvent })).toEqual(expected);
});
