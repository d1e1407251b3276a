import { expect, test } from "vitest";
import { A, announcement, B, repositoryOf, roleTags } from "@/events/authority/test-announcements";
import { buildAdvancedRepairAnnouncement, diffTagMultisets } from "./repair-announcement";

test("a repair replaces the role records only, and shows what others would make of them", () => {
  const own = announcement(A, "M A | m B 5 x | maintainers A");
  own.tags.push(["colour", "green"]);
  const repository = repositoryOf(A, own, announcement(B, "M A | m B"));
  const repaired = buildAdvancedRepairAnnouncement(own, roleTags("M A | m B 5"), repository, 500);
  expect(repaired.template.created_at).toBe(own.created_at + 1);
  expect(repaired.template.tags).toEqual([
    ["d", "docs"],
    ["colour", "green"],
    ...roleTags("M A | m B 5 | maintainers A B"),
  ]);
  expect(repaired.resolvedRepository?.confirmedMaintainers).toEqual([A]);
  expect(() => buildAdvancedRepairAnnouncement(own, [["d", "other"]], repository)).toThrow(/a "d" tag/);
});

test("a repaired announcement says of the repository what counts now, unless it isn't part of it", () => {
  const own = announcement(A, "m A | name Old");
  const lead = announcement(B, "M B | m A | name New", 2000);
  const nameAfter = (tags: string) =>
    buildAdvancedRepairAnnouncement(own, roleTags(tags), repositoryOf(B, own, lead)).template.tags.filter(
      ([name]) => name === "name",
    );
  expect(nameAfter("M B | m A")).toEqual([["name", "New"]]);
  expect(nameAfter("M A")).toEqual([["name", "Old"]]);
});

test("equal tags are counted one by one", () => {
  const [a, b, c] = [["a"], ["b"], ["c"]];
  expect(diffTagMultisets([a, a, b], [a, c])).toEqual({ added: [c], removed: [a, b], unchanged: [a] });
});
