/*
 * Checks that new roles replace the old ones in an announcement while its other tags stay.
 */
import { expect, it } from "vitest";
import { A, announcement, B, roleTags } from "@/events/authority/test-announcements";
import { buildAnnouncementWithRoles, replacementAnnouncementTemplate } from "./announcement-builder";

it("rewrites the roles and keeps every other tag", () => {
  // The given time, 900, lies before the old 1000, so the result gets 1001. The unknown tag is no
  // role and stays, ahead of the new ones. A holds two roles but is listed once as maintainer.
  const old = announcement(A, "M A | unknown x | o B | maintainers A", 1000);
  expect(replacementAnnouncementTemplate(old, roleTags("M A | m A | m B 100 | o B"), 900)).toEqual({
    kind: 30617,
    content: "",
    created_at: 1001,
    tags: [["d", "docs"], ...roleTags("unknown x | M A | m A | m B 100 | o B"), ["maintainers", A, B]],
  });
  // Without roles the "maintainers" tag is still written, with no names.
  expect(buildAnnouncementWithRoles(old, [], 1).tags.at(-1)).toEqual(["maintainers"]);
});
