/*
 * Checks what previewRosterChange foretells when maintainers are added or removed, with small
 * repositories written as short role lists. The first argument of repositoryOf is the person who
 * makes the change, and the announcements after it make up what the page knows.
 */
import { expect, test } from "vitest";
import { A, announcement, B, C, D, E, repositoryOf } from "@/events/authority/test-announcements";
import { previewRosterChange } from "./roster-preview";

/**
 * The cases override single fields of this. toMatchObject compares arrays in full, so an empty one
 * demands that nobody is in it, while toSign and cloneUrls go unchecked.
 */
const nobody = { leaving: [], askedAgain: [], kept: [], backAtOnce: [] };

/** D is brought in by B alone, and E only answered B. */
const lead = "M A 10 | m B 10 | m C 10 | m E 10";
const ofB = announcement(B, "M A 10 | m B 10 | m D 10 | m E 10 | maintainers A B D E");
const ofD = announcement(D, "M B 10 | m D 10 | maintainers B D");
const ofE = announcement(E, "M B 10 | m E 10 | maintainers B E");

// A always removes B, and only C’s announcement differs. In the first case C doesn’t list B: D,
// whom B alone lists, leaves, and E, still on A’s list, has to accept again. In the others C lists
// B, so B is kept and D with them.
test.each([
  [
    "who is removed takes along whom only they list, and leaves behind whom the lead lists",
    "M A 10 | m C 10 | maintainers A C",
    { ...nobody, leaving: [D], askedAgain: [E] },
  ],
  [
    "a colleague who lists them too is the one to ask, not whom they brought in themselves",
    "M A 10 | m C 10 | m B 10 | maintainers A B C",
    { ...nobody, kept: [{ pubkey: B, wayOn: `${C} to remove them` }] },
  ],
  [
    "a colleague who still follows them can only follow the new lead",
    "M B 10 | m C 10 | m A 10 | maintainers A B C",
    { ...nobody, kept: [{ pubkey: B, wayOn: `${C} to choose you as the lead in advanced repair` }] },
  ],
  [
    "so can a colleague whose list is from before there were roles: it names no lead, who alone removes people",
    "maintainers A B C",
    { ...nobody, kept: [{ pubkey: B, wayOn: `${C} to choose you as the lead in advanced repair` }] },
  ],
])("%s", (_name, ofC, expected) => {
  const repo = repositoryOf(
    A,
    announcement(A, `${lead} | maintainers A B C E`),
    ...[ofB, ofD, ofE, announcement(C, ofC)],
  );
  expect(previewRosterChange(repo, { addPubkeys: [], removePubkeys: [B] })).toMatchObject(expected);
});

// B acts here while A leads, so the advice names A instead of "you". D’s list has no roles and
// includes C, which keeps C in.
test("whoever isn’t the lead, and takes somebody off their list, sends colleagues with a list of old to the lead", () => {
  const repo = repositoryOf(
    B,
    announcement(A, "M A | m B 10 | m D 10 | maintainers A B D"),
    announcement(B, "M A 10 | m B 10 | m C 10 | maintainers A B C"),
    announcement(C, "M A 10 | m C 10 | maintainers A C"),
    announcement(D, "maintainers D A C"),
  );
  expect(previewRosterChange(repo, { addPubkeys: [], removePubkeys: [C] })?.kept).toEqual([
    { pubkey: C, wayOn: `${D} to choose ${A} as the lead in advanced repair` },
  ]);
});

test("names also who goes on as a moderator only", () => {
  const repo = repositoryOf(
    A,
    announcement(A, "M A 10 | m B 10 | o C 10 | maintainers A B"),
    announcement(B, "M A 10 | m B 10 | m C 10 | maintainers A B C"),
    announcement(C, "M A 10 | m C 10 | o C 10 | maintainers A C"),
  );
  // Makes sure that C starts out as a maintainer through B’s list; otherwise there would be no
  // role to lose.
  expect(repo.confirmedMaintainers).toContain(C);
  expect(previewRosterChange(repo, { addPubkeys: [], removePubkeys: [B] })).toMatchObject({
    ...nobody,
    leaving: [C],
  });
});

test("an invited moderator isn't a maintainer before they accept", () => {
  const repo = repositoryOf(
    A,
    announcement(A, "M A 10 | o B 10 | maintainers A"),
    announcement(B, "M A 10 | o B 10 | maintainers A"),
  );
  // B’s own announcement knows them as "o" only, so adding them as a maintainer must not put them
  // into backAtOnce.
  expect(previewRosterChange(repo, { addPubkeys: [B], removePubkeys: [] })).toMatchObject(nobody);
});

test("says who is back at once also of somebody whom nobody here names, but whose old list names the lead", () => {
  const change = { addPubkeys: [B], removePubkeys: [] };
  // B’s copy goes in as the fourth argument because A’s repository doesn’t name B, so the page’s
  // view lacks it.
  const preview = previewRosterChange(
    repositoryOf(A, announcement(A, "")),
    change,
    [],
    [announcement(B, "M A 10 | m B 10")],
  );
  expect(preview?.backAtOnce).toEqual([B]);
});
