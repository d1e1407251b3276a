import type { AnnouncementRoleAnalysis } from "./announcement-roles";
import { followLeadChain, type RolesOf } from "./lead-maintainer";

/** The people who may act for a repository. */
export interface Team {
  readonly maintainers: ReadonlySet<string>;
  readonly moderators: ReadonlySet<string>;
}

type People = ReadonlySet<string>;

/**
 * Beginning at one person, everybody who is listed by somebody found before and lists one of these back. Each is given
 * before it matters whom they list: `people` may grow until then. Who has no list can't take part.
 */
export function* confirmMutually(
  seed: string,
  people: People,
  listOf: (pubkey: string) => Pick<People, "has"> | undefined,
  /** Whom somebody names in answer, where that isn't the same list. */
  answerOf = listOf,
): Generator<string> {
  // Sets are walked in the order of insertion, additions made on the way included.
  const confirmed = new Set([seed]);
  const named = new Set([seed]);
  const open = new Map<string, Pick<People, "has">>();
  const listsSomebodyConfirmed = (own: Pick<People, "has">) => {
    for (const pubkey of confirmed) if (own.has(pubkey)) return true;
    return false;
  };
  for (const member of confirmed) {
    yield member;
    const list = listOf(member);
    for (const person of people) {
      if (named.has(person) || !list?.has(person)) continue;
      named.add(person);
      const own = answerOf(person);
      if (own) open.set(person, own);
    }
    for (const [person, own] of open) {
      if (!listsSomebodyConfirmed(own)) continue;
      open.delete(person);
      confirmed.add(person);
    }
  }
}

/**
 * Whether a listed person takes the role up. A maintainer does by having an announcement that doesn't bar them, a
 * moderator only by claiming the role there.
 */
function acceptsListedRole(analysis: AnnouncementRoleAnalysis | undefined, role: "m" | "o"): boolean {
  if (!analysis) return false;
  if (role === "m") return !analysis.authorCannotMaintain;
  return analysis.listedModerators.has(analysis.event.pubkey) && !analysis.authorCannotModerate;
}

/** The maintainers confirmed from a lead. */
export function confirmMaintainers(lead: string, people: People, rolesOf: RolesOf): Generator<string> {
  return confirmMutually(lead, people, (pubkey) => {
    const analysis = rolesOf(pubkey);
    return acceptsListedRole(analysis, "m") ? analysis?.listedMaintainers : undefined;
  });
}

/** Whom a maintainer lists as a moderator, and who claims the role and names another member in turn. */
export function confirmModerators(maintainers: People, people: People, rolesOf: RolesOf): Set<string> {
  const open = new Set<string>();
  for (const maintainer of maintainers)
    for (const pubkey of rolesOf(maintainer)?.listedModerators.keys() ?? [])
      if (people.has(pubkey) && !maintainers.has(pubkey) && acceptsListedRole(rolesOf(pubkey), "o"))
        open.add(pubkey);

  const confirmed = new Set<string>();
  const isMember = (pubkey: string) => maintainers.has(pubkey) || confirmed.has(pubkey);
  let before: number;
  // Confirming one can be what another one waits for.
  do {
    before = confirmed.size;
    for (const person of open) {
      if (!rolesOf(person)?.listedMembers.some((pubkey) => pubkey !== person && isMember(pubkey))) continue;
      open.delete(person);
      confirmed.add(person);
    }
  } while (confirmed.size > before);
  return confirmed;
}

/** From whom everybody is confirmed who belongs to the repository of somebody's copy. */
export function findRoot(start: string, rolesOf: RolesOf): string | undefined {
  const lead = followLeadChain(start, rolesOf);
  const own = rolesOf(start);
  if (lead !== undefined || !own) return lead;
  // A copy that leads to nobody may still belong to somebody whom it lists and who confirms it.
  for (const other of own.listedMembers) {
    const roles = rolesOf(other);
    const maintains = own.listedMaintainers.has(other) && roles?.listedMaintainers.has(start);
    const isConfirmed =
      (maintains && acceptsListedRole(own, "m")) ||
      (roles?.listedModerators.has(start) && acceptsListedRole(own, "o"));
    const root = other !== start && isConfirmed ? followLeadChain(other, rolesOf) : undefined;
    if (root !== undefined) return root;
  }
  return undefined;
}

/** Who belongs to a repository, beginning at its root. A moderator belongs to one only: that of their own copy. */
export function confirmTeam(root: string, people: People, rolesOf: RolesOf): Team {
  const maintainers = new Set(confirmMaintainers(root, people, rolesOf));
  const moderators = [...confirmModerators(maintainers, people, rolesOf)].filter((pubkey) =>
    maintainers.has(findRoot(pubkey, rolesOf) ?? ""),
  );
  return { maintainers, moderators: new Set(moderators) };
}
