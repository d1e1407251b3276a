import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles } from "./announcement-roles";
import { confirmMaintainers, confirmModerators, findRoot } from "./confirmed-members";
import { followLeadsIn, MOST_PEOPLE } from "./lead-maintainer";

/**
 * Whose announcements can matter for somebody's copy of a repository, at most 64: the leads it points to, the members,
 * whom these name, and whom those brought in who took a role up. What others list leads no further.
 */
export function peopleOfRepository(
  start: string,
  /** None where it was deleted. */
  announcementOf: (pubkey: string) => NostrEvent | undefined,
): ReadonlySet<string> {
  const rolesOf = (pubkey: string) => {
    const announcement = announcementOf(pubkey);
    return announcement && analyzeAnnouncementRoles(announcement);
  };
  const people = new Set<string>();
  const meet = (pubkeys: readonly string[] = []) => {
    for (const pubkey of pubkeys) if (people.size < MOST_PEOPLE) people.add(pubkey);
  };

  const { path } = followLeadsIn(start, rolesOf);
  meet(path);
  const root = findRoot(start, rolesOf);
  const maintainers = new Set<string>();
  if (root !== undefined) {
    meet([root]);
    for (const maintainer of confirmMaintainers(root, people, rolesOf)) {
      maintainers.add(maintainer);
      meet(rolesOf(maintainer)?.listedMembers);
    }
  }
  // Who held a role in the past still counts for that time. Moderators confirm nobody, so whom they name comes last.
  const moderators = confirmModerators(maintainers, people, rolesOf);
  for (const member of [...path, ...maintainers, ...moderators]) {
    meet(rolesOf(member)?.listedMembers);
    meet(rolesOf(member)?.subjects);
  }
  // Whom somebody had brought in who has gone since. Who never answered names nobody from here. Each has a turn: whoever names
  // a crowd would take the others' places.
  const namedByFormer = [...people]
    .map((former) => ({ former, subjects: rolesOf(former)?.subjects ?? [] }))
    .filter(({ former, subjects }) => subjects.some((pubkey) => pubkey !== former && people.has(pubkey)))
    .map(({ subjects }) => subjects.filter((pubkey) => !people.has(pubkey)));
  for (let turn = 0; turn < MOST_PEOPLE; turn++)
    meet(namedByFormer.flatMap((subjects) => subjects[turn] ?? []));
  return people;
}
