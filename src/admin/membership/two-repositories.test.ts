import { expect, test } from "vitest";
import { A, announcement, B, C, repositoryOf } from "@/events/authority/test-announcements";
import { leadsApartIn } from "./two-repositories";

test.each([
  ["has removed them", "m A 50 80", [C]],
  ["still has them", "m A 50", []],
])(
  "the settings name to a former lead whoever took over the lead only where that one %s",
  (_, ofFormer, apart) => {
    const repo = repositoryOf(
      A,
      announcement(A, "M A | m B 10 | m C 10"),
      announcement(B, "M A 10 | m B 10"),
      announcement(C, `M A 10 50 | M C 50 | m C 10 50 | m B 10 | ${ofFormer}`),
    );
    expect(repo.confirmedMaintainers).toEqual([A, B, C]);
    expect(leadsApartIn(repo)).toEqual(apart);
  },
);
