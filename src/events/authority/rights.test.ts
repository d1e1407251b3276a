/*
 * Checks rightsIn against a resolved repository, once public and once private, for each kind of
 * participant.
 */
import { expect, it } from "vitest";
import { type Rights, rightsIn } from "./rights";
import { A, announcement, B, C, D, E, repositoryOf } from "./test-announcements";

/**
 * The suffix goes only into the announcement of A, the lead, which alone decides privacy. A ended
 * D's role at 200, but E, whom A lists, still names D, so D remains a maintainer.
 */
const team = (private_: string) =>
  repositoryOf(
    A,
    announcement(A, `M A | m B | o C | m D 100 200 | m E${private_}`),
    announcement(C, "M A | o C"),
    announcement(D, "M A | m D"),
    announcement(E, "M A | m E | m D"),
  );

const OF_MAINTAINERS = "merge settings releases ci";
it.each([
  ["a maintainer", A, OF_MAINTAINERS, "merge"],
  ["who is only invited", B, "", ""],
  ["a moderator", C, "", ""],
  ["a maintainer whom only a colleague still lists", D, OF_MAINTAINERS, "merge"],
  ["nobody", undefined, "", ""],
])("gives %s these rights", (_, pubkey, expected, inPrivate) => {
  const given = (rights: Rights) =>
    Object.entries(rights).flatMap(([right, isGiven]) => (isGiven ? [right] : []));
  expect(given(rightsIn(team(""), pubkey)).join(" ")).toBe(expected);
  expect(given(rightsIn(team(" | private true"), pubkey)).join(" ")).toBe(inPrivate);
});
