import { expect, it } from "vitest";
import { leadsToChoose, leadToFollow } from "./succession";
import { A, announcement, B, C, D, deletion, E, repositoryOf } from "./test-announcements";

it.each([
  ["whoever leads since the former lead is gone", "M B 60 | m C 20 | m D 10 50", [], B],
  [
    "whoever leads since the former lead has handed over and left",
    "M B 60 | m C 20 | m D 10 50",
    [announcement(A, "M B 60 | m A 10 70")],
    B,
  ],
  [
    "nobody where no colleague leads, though somebody does whom they removed",
    "m B 10 | m C 20 | m D 10 50",
    [],
    undefined,
  ],
])("a member is told to follow %s", (_, ofColleague, former, expected) => {
  const copy = announcement(C, "M A 20 | m C 20 | m B 20");
  const apart = announcement(D, "M D 50 | m C 20");
  const repo = repositoryOf(B, announcement(B, ofColleague), copy, apart, ...former);
  expect(repo.confirmedMaintainers).toEqual([B, C]);
  expect(leadToFollow(repo, C)).toBe(expected);
});

it("whom only somebody removed names is offered to nobody as the lead, and their branches aren't read", () => {
  const removed = announcement(B, "M B 50 | m A 10 | m C 10 | m D 10 | m E 10");
  const puppets = [announcement(C, "M C | m A | m B"), announcement(D, "M D | m A | m B")];
  const deleted = [announcement(E, "M E"), deletion(E, 2000, ["a", `30617:${E}:docs`])];
  const copy = repositoryOf(A, announcement(A, "M A | m B 10 50"), removed, ...puppets, ...deleted);
  expect(leadsToChoose(copy, copy)).toEqual([B]);
  expect(copy.departedMaintainers).toEqual([]);
});
