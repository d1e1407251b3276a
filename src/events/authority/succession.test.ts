import { expect, it } from "vitest";
import { leadToFollow } from "./succession";
import { announcement, B, C, D, repositoryOf } from "./test-announcements";

it.each([
  ["whoever leads since the former lead is gone", "M B 60 | m C 20 | m D 10 50", B],
  [
    "nobody where no colleague leads, though somebody does whom they removed",
    "m B 10 | m C 20 | m D 10 50",
    undefined,
  ],
])("a member is told to follow %s", (_, ofColleague, expected) => {
  const copy = announcement(C, "M A 20 | m C 20 | m B 20");
  const apart = announcement(D, "M D 50 | m C 20");
  const repo = repositoryOf(B, announcement(B, ofColleague), copy, apart);
  expect(repo.confirmedMaintainers).toEqual([B, C]);
  expect(leadToFollow(repo, C)).toBe(expected);
});
