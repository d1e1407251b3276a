import type { AnnouncementRoleAnalysis } from "./announcement-roles";

/** Announcements that exist and were not deleted, by author. */
export type RoleAnalyses = ReadonlyMap<string, AnnouncementRoleAnalysis>;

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

/** Whom an announcement names as the lead. */
export function leadTargets(analysis: AnnouncementRoleAnalysis | undefined): string[] {
  const leads = analysis?.activeRoles.filter(({ role }) => role === "M") ?? [];
  return [...new Set(leads.map(({ pubkey }) => pubkey))];
}

/** The maintainer from whom all others are confirmed: the start itself, or the self-declared lead it points to. */
export function followLeadChain(
  start: string,
  analyses: RoleAnalyses,
  barred: ReadonlySet<string>,
): string | undefined {
  const visited = new Set<string>();
  let current = start;
  while (!visited.has(current)) {
    visited.add(current);
    const [target, ...others] = leadTargets(analyses.get(current));
    if (others.length > 0) return undefined;
    const endsHere = target === undefined ? current === start : target === current;
    if (endsHere) return barred.has(current) ? undefined : current;
    if (target === undefined) return undefined;
    current = target;
  }
  return undefined;
}

/** The confirmed maintainer whom most confirmed maintainers list, where no announcement names a lead. */
function mostListedMaintainer(
  analyses: RoleAnalyses,
  confirmed: ReadonlySet<string>,
  voters: ReadonlySet<string> = confirmed,
): string | undefined {
  const scores = new Map<string, number>();
  for (const [author, analysis] of analyses) {
    if (!confirmed.has(author) || !voters.has(author)) continue;
    const listed = analysis.hasIndexedRoles
      ? leadTargets(analysis)
      : analysis.activeMaintainers.map(({ pubkey }) => pubkey);
    for (const pubkey of listed)
      if (pubkey !== author && confirmed.has(pubkey)) scores.set(pubkey, (scores.get(pubkey) ?? 0) + 1);
  }
  const best = Math.max(0, ...scores.values());
  const [lead, ...ties] = [...scores].filter(([, score]) => score === best);
  return ties.length === 0 ? lead?.[0] : undefined;
}

function leadWithoutRecord(
  selected: string,
  analysis: AnnouncementRoleAnalysis,
  analyses: RoleAnalyses,
  confirmed: ReadonlySet<string>,
): LeadResolution {
  const path = [selected];
  if (analysis.hasIndexedMaintainerRoles) return { source: "explicit_none", path };
  if (analysis.hasIndexedRoles) return { source: "none", path };
  if (!analysis.hasLegacyMaintainersTag && confirmed.size === 1 && confirmed.has(selected))
    return { source: "implicit_sole", leadMaintainer: selected, path };
  const lead = mostListedMaintainer(analyses, confirmed);
  if (lead === undefined) return { source: "none", path };
  const ownVoters = new Set([selected, ...analysis.activeMaintainers.map(({ pubkey }) => pubkey)]);
  return {
    source: "legacy_inferred",
    leadMaintainer: lead,
    isOwnChoice: mostListedMaintainer(analyses, confirmed, ownVoters) === lead,
    path: [...new Set([selected, lead])],
  };
}

export function resolveLeadMaintainer(
  selected: string,
  analyses: RoleAnalyses,
  confirmed: ReadonlySet<string>,
): LeadResolution {
  const first = analyses.get(selected);
  if (first && leadTargets(first).length === 0)
    return leadWithoutRecord(selected, first, analyses, confirmed);

  const path = [selected];
  let current = selected;
  while (true) {
    const [target, ...others] = leadTargets(analyses.get(current));
    if (target === undefined) return { source: "pending", path };
    if (others.length > 0) return { source: "conflict", path };
    if (target === current) {
      return confirmed.has(current)
        ? { source: "explicit", leadMaintainer: current, path }
        : { source: "pending", path };
    }
    const isCycle = path.includes(target);
    path.push(target);
    if (isCycle || analyses.get(target)?.authorCannotMaintain) return { source: "conflict", path };
    current = target;
  }
}
