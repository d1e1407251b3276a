import type { AnnouncementRoleAnalysis } from "./announcement-roles";

/** What somebody's announcement says about roles; nothing where there is none, or it was deleted. */
export type RolesOf = (pubkey: string) => AnnouncementRoleAnalysis | undefined;

/**
 * Whose copy of a repository visitors are sent to, and how that was found. `path` holds the people followed from
 * the one asked about.
 */
export type LeadResolution = { readonly path: readonly string[] } & (
  | { readonly source: "explicit" | "implicit_sole"; readonly leadMaintainer: string }
  | {
      readonly source: "legacy_inferred";
      readonly leadMaintainer: string;
      /** So say also the person asked about and those whom their own announcement lists, without anybody else. */
      readonly isOwnChoice: boolean;
    }
  | {
      readonly source: "pending" | "explicit_none" | "none" | "conflict";
      readonly leadMaintainer?: undefined;
    }
);

/**
 * Who leads for certain: visitors are sent to their copy, and they decide on the roster. A lead that only a majority
 * makes is not enough, since anybody confirmed can bring in keys of their own.
 */
export function certainLead(resolution: LeadResolution): string | undefined {
  return resolution.source === "legacy_inferred" && !resolution.isOwnChoice
    ? undefined
    : resolution.leadMaintainer;
}

/**
 * Who speaks for the repository in somebody's copy: the certain lead, where their own announcement says so too. A copy
 * that leads to nobody has the one whom it lists.
 */
export function declaredLead(
  selected: string,
  resolution: LeadResolution,
  rolesOf: RolesOf,
  maintainers: ReadonlySet<string>,
): string | undefined {
  const declaresItself = (pubkey: string) =>
    maintainers.has(pubkey) && leadTargets(rolesOf(pubkey)).includes(pubkey);
  const certain = certainLead(resolution);
  if (certain !== undefined) return declaresItself(certain) ? certain : undefined;
  const [lead, ...others] = (rolesOf(selected)?.listedMembers ?? []).filter(declaresItself);
  return others.length === 0 ? lead : undefined;
}

/** Whom an announcement names as the lead. */
function leadTargets(analysis: AnnouncementRoleAnalysis | undefined): string[] {
  const leads = analysis?.listedRoles.filter(({ role }) => role === "M") ?? [];
  return [...new Set(leads.map(({ pubkey }) => pubkey))];
}

/** More people have no say in one repository: announcements may name hundreds, who may name each other. */
export const MOST_PEOPLE = 64;

interface LeadChain {
  /** From the start to the last one met, each naming the next one as the lead. */
  readonly path: readonly string[];
  readonly last: string;
  /** Whom the last one names: itself, nobody, several people, or somebody from whom it would go on and on. */
  readonly targets: readonly string[];
  /** Where this leads to: the last one, who names itself, or the start, where that names nobody. */
  readonly lead: string | undefined;
}

/** The people met by going from each to the one whom it names as the lead. */
export function followLeads(start: string, targetsOf: (pubkey: string) => readonly string[]): LeadChain {
  const path = new Set([start]);
  for (let last = start; ; ) {
    const targets = targetsOf(last);
    const [target = start, ...others] = targets;
    if (targets.length !== 1 || path.has(target) || path.size === MOST_PEOPLE) {
      const isEnd = others.length === 0 && target === last;
      return { path: [...path], last, targets, lead: isEnd ? last : undefined };
    }
    path.add(target);
    last = target;
  }
}

export const followLeadsIn = (start: string, rolesOf: RolesOf) =>
  followLeads(start, (pubkey) => leadTargets(rolesOf(pubkey)));

/** The maintainer from whom all others are confirmed: the start itself, or the self-declared lead it points to. */
export function followLeadChain(start: string, rolesOf: RolesOf): string | undefined {
  const { lead } = followLeadsIn(start, rolesOf);
  return lead !== undefined && rolesOf(lead)?.authorCannotMaintain === false ? lead : undefined;
}

/** The confirmed maintainer whom most of the voters list, where no announcement names a lead. */
function mostListedMaintainer(
  rolesOf: RolesOf,
  confirmed: ReadonlySet<string>,
  voters: Iterable<string>,
): string | undefined {
  const votes = Array.from(voters).flatMap((voter) => {
    const analysis = confirmed.has(voter) ? rolesOf(voter) : undefined;
    if (!analysis) return [];
    return {
      voter,
      listed: analysis.hasIndexedRoles ? new Set(leadTargets(analysis)) : analysis.listedMaintainers,
    };
  });
  const scores = Array.from(confirmed, (pubkey) => ({
    pubkey,
    score: votes.filter(({ voter, listed }) => voter !== pubkey && listed.has(pubkey)).length,
  })).sort((a, b) => b.score - a.score);
  const [first, second] = scores;
  if (!first || first.score <= (second?.score ?? 0)) return undefined;
  // Not everybody may have followed yet to whom they have handed over the lead since.
  const lead = followLeadChain(first.pubkey, rolesOf);
  return lead !== undefined && confirmed.has(lead) ? lead : first.pubkey;
}

function leadWithoutRecord(
  selected: string,
  analysis: AnnouncementRoleAnalysis,
  rolesOf: RolesOf,
  confirmed: ReadonlySet<string>,
): LeadResolution {
  const path = [selected];
  if (analysis.hasIndexedMaintainerRoles) return { source: "explicit_none", path };
  if (analysis.hasIndexedRoles) return { source: "none", path };
  if (!analysis.hasLegacyMaintainersTag && confirmed.size === 1 && confirmed.has(selected))
    return { source: "implicit_sole", leadMaintainer: selected, path };
  const lead = mostListedMaintainer(rolesOf, confirmed, confirmed);
  if (lead === undefined) return { source: "none", path };
  return {
    source: "legacy_inferred",
    leadMaintainer: lead,
    isOwnChoice: mostListedMaintainer(rolesOf, confirmed, analysis.listedMaintainers.keys()) === lead,
    path: [...new Set([selected, lead])],
  };
}

/** `confirmed` are the maintainers confirmed from the selected one. */
export function resolveLeadMaintainer(
  selected: string,
  rolesOf: RolesOf,
  confirmed: ReadonlySet<string>,
): LeadResolution {
  const { path, last, targets } = followLeadsIn(selected, rolesOf);
  const first = rolesOf(selected);
  if (first && last === selected && targets.length === 0)
    return leadWithoutRecord(selected, first, rolesOf, confirmed);

  const [target, ...others] = targets;
  if (target === undefined) return { source: "pending", path };
  if (others.length > 0) return { source: "conflict", path };
  if (target !== last) return { source: "conflict", path: [...path, target] };
  return confirmed.has(last)
    ? { source: "explicit", leadMaintainer: last, path }
    : { source: "pending", path };
}
