/*
 * Checks how the role tags of an announcement become listed people, warnings and statements about
 * its author, and how the newest announcements are picked. Tags are written in a short notation,
 * split at bars, with A, B and C for pubkeys. A row of the table names only what differs from an
 * announcement without moderators, warnings or statements.
 */
import { describe, expect, it } from "vitest";
import {
  analyzeAnnouncementRoles,
  latestAnnouncementsByIdentifier,
  listedMemberPubkeys,
  listedRoleKeys,
} from "./announcement-roles";
import { A, announcement, B, C } from "./test-announcements";

const nameOf = (pubkey: string) => pubkey.charAt(0).toUpperCase();

describe("what an announcement by A says", () => {
  // "m A 100 200" ends the author's role with a number, so they decline it. "m A 100 defer" has no
  // valid end, so they cannot maintain, yet are not said to decline.
  it.each<[string, { maintainers: string; moderators?: string; health?: string[]; author?: string }]>([
    ["M A | m B | maintainers A B", { maintainers: "AB" }],
    ["M A | m B | maintainers B", { maintainers: "AB", health: ["inconsistent-maintainers-projection"] }],
    ["o B", { maintainers: "A", moderators: "B", health: ["inconsistent-maintainers-projection"] }],
    ["m B | m B | maintainers B", { maintainers: "AB", health: ["duplicate-role-record"] }],
    ["m B -1 | maintainers", { maintainers: "A", health: ["invalid-role-record"] }],
    ["maintainers B nobody B | x C", { maintainers: "AB" }],
    ["", { maintainers: "A" }],
    ["m A 100 200 | maintainers", { maintainers: "", author: "declines, cannot maintain" }],
    [
      "m A 100 defer | maintainers",
      { maintainers: "", health: ["invalid-self-defer"], author: "cannot maintain" },
    ],
    ["o A | maintainers", { maintainers: "", moderators: "A", author: "declines, cannot maintain" }],
    ["o A 1 2 | m A | maintainers A", { maintainers: "A", author: "declines moderation, cannot moderate" }],
  ])("%s", (tags, expected) => {
    const analysis = analyzeAnnouncementRoles(announcement(A, tags));
    const author = [
      analysis.authorDeclinesMaintainership && "declines",
      analysis.authorDeclinesModeratorship && "declines moderation",
      analysis.authorCannotMaintain && "cannot maintain",
      analysis.authorCannotModerate && "cannot moderate",
    ];
    // The defaults stand before the spread, so a warning that a row doesn't name makes it fail.
    expect({
      maintainers: [...analysis.listedMaintainers.keys()].map(nameOf).join(""),
      moderators: [...analysis.listedModerators.keys()].map(nameOf).join(""),
      health: analysis.health.map(({ code }) => code),
      author: author.filter(Boolean).join(", "),
    }).toEqual({ moderators: "", health: [], author: "", ...expected });
  });

  it("sees an interrupted role that a later record continues", () => {
    // The interval from 100 has no valid end. One later record starts at 300, so 300 becomes the
    // proposed end, and the author may still maintain.
    const analysis = analyzeAnnouncementRoles(announcement(A, "m A 100 defer | m A 300 | maintainers A"));
    expect(analysis.health).toMatchObject([
      {
        code: "invalid-self-defer",
        selfDefer: {
          lastValidStart: 100,
          hasPriorIntervals: false,
          superseded: true,
          proposedEnd: 300,
          successorRole: "m",
        },
      },
      { code: "duplicate-role-record", subject: A, repairableBySelfDefer: true },
    ]);
    expect(analysis.authorCannotMaintain).toBe(false);
  });

  it("proposes no end where two records could have followed", () => {
    // Both 300 and 400 lie after 100: something followed for certain, but not which of the two
    // continues the broken record.
    const analysis = analyzeAnnouncementRoles(announcement(A, "m A 100 defer | M A 300 | o A 400"));
    expect(analysis.health[0]).toMatchObject({ selfDefer: { superseded: true } });
    expect(analysis.health[0]).not.toHaveProperty("selfDefer.proposedEnd");
  });

  it("names maintainers before moderators, each once", () => {
    // A has no role tag and so counts as a maintainer; B holds both roles and keeps the earlier
    // place.
    expect(listedMemberPubkeys(announcement(A, "o B | o C | m B"))).toEqual([A, B, C]);
  });

  it("gives the lead of a list without roles the lead's key", () => {
    expect(listedRoleKeys(announcement(A, "maintainers A B"), A)).toEqual([`M:${A}`, `m:${B}`]);
  });
});

it("takes the newest announcement of each person, and none without an identifier", () => {
  const older = announcement(A, "m B", 1000);
  const newer = announcement(A, "m C", 2000);
  // The newer one stands first, so simply keeping the last one seen would fail. The announcement
  // by C has an empty identifier and must not make a key of its own.
  const latest = latestAnnouncementsByIdentifier([
    newer,
    older,
    announcement(B, ""),
    announcement(C, "", 1, ""),
  ]);
  expect([...latest.keys()]).toEqual(["docs"]);
  expect(latest.get("docs")?.get(A)).toBe(newer);
});
