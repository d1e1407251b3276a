import { expect, test } from "vitest";
import { A, announcement, B, C, repositoryOf } from "@/events/authority/test-announcements";
import { leadsApartIn, problemOfTwoRepositories } from "./two-repositories";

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

test("whoever is invited may offer to lead at once, though the lead whom they followed is gone", () => {
  const others = [announcement(A, "M A | m B 10 50 | m C 60"), announcement(B, "M A 10 | m B 10")];
  const own = announcement(C, "M B 10 | m C 10");
  const leading = announcement(C, "M B 10 70 | M C 70 | m C 10 70 | m A 70");
  expect(problemOfTwoRepositories([...others, own], [...others, leading], C, "docs")).toBeUndefined();
});

test("whoever can’t follow another lead yet is sent to others, not back to what they are doing", () => {
  const others = [
    announcement(A, "M A | m B | m C 0 50"),
    announcement(C, "M C 60 | m C 0 50 | m A 60 | m B"),
  ];
  const own = announcement(B, "M A | m B | m C");
  const following = announcement(B, "M A 0 70 | M C 70 | m B | m C 0 70");
  const problem = problemOfTwoRepositories([...others, own], [...others, following], B, "docs");
  expect(problem).toMatch(new RegExp(`, or ${C} to remove them\\. Then try again\\.$`));
});
