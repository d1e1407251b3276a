import type { NostrEvent } from "nostr-tools/pure";
import { type AnnouncementRoleAnalysis, analyzeAnnouncementRoles } from "./announcement-roles";
import { leadTargets } from "./lead-maintainer";

/** More have no say in one repository. Announcements may name hundreds, who may name each other. */
export const MOST_PEOPLE = 64;

const namedPeople = new WeakMap<AnnouncementRoleAnalysis, ReadonlySet<string>>();

function peopleNamedBy(analysis: AnnouncementRoleAnalysis): ReadonlySet<string> {
  const known = namedPeople.get(analysis);
  if (known) return known;
  const { activeMaintainers, activeModerators } = analysis;
  const named = new Set([...activeMaintainers.map(({ pubkey }) => pubkey), ...activeModerators]);
  namedPeople.set(analysis, named);
  return named;
}

/**
 * Whose announcements can matter for somebody's copy of a repository: the leads it points to, the members, and whom
 * these name. What somebody lists who never accepted a role confirms nobody, so it leads no further.
 */
export function peopleOfRepository(
  start: string,
  announcementOf: (pubkey: string) => NostrEvent | undefined,
): ReadonlySet<string> {
  const analysisOf = (pubkey: string) => {
    const announcement = announcementOf(pubkey);
    return announcement && analyzeAnnouncementRoles(announcement);
  };
  // Sets are walked in the order of insertion, additions made on the way included.
  const chain = new Set([start]);
  for (const person of chain) {
    const [lead, ...others] = leadTargets(analysisOf(person));
    if (lead !== undefined && others.length === 0 && chain.size < MOST_PEOPLE) chain.add(lead);
  }
  const hasLead = leadTargets(analysisOf([...chain].at(-1) ?? start)).length > 0;

  // The lead comes first, so that of too many people the same are left out in everybody's copy.
  const members = new Set([...chain].reverse());
  const people = new Set(members);
  const add = (pubkeys: Iterable<string>) => {
    for (const pubkey of pubkeys) {
      if (people.size < MOST_PEOPLE) people.add(pubkey);
      else if (!people.has(pubkey)) return false;
    }
    return true;
  };
  for (const member of members) {
    const analysis = analysisOf(member);
    // A crowd without a lead is no repository: each of its copies stands by itself.
    if (analysis && !add(peopleNamedBy(analysis)) && !hasLead) return new Set([start]);
    for (const person of people) {
      if (members.has(person)) continue;
      const own = analysisOf(person);
      const named = own && peopleNamedBy(own);
      if (named && [...members].some((pubkey) => pubkey !== person && named.has(pubkey))) members.add(person);
    }
  }
  for (const member of members) add(analysisOf(member)?.roleRecords.map(({ subject }) => subject) ?? []);
  return people;
}
