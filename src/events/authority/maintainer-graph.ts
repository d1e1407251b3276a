import type { NostrEvent } from "nostr-tools/pure";
import { groupBy } from "@/lib/group-by";
import { unique } from "@/lib/sets";
import {
  type AnnouncementRoleAnalysis,
  analyzeAnnouncementRoles,
  type RepositoryHealthWarning,
} from "./announcement-roles";
import {
  followLeadChain,
  type LeadResolution,
  type RoleAnalyses,
  resolveLeadMaintainer,
} from "./lead-maintainer";
import type { RoleRecord } from "./role-record";

/** One announcement's author listing one person. */
interface MembershipEdge {
  readonly from: string;
  readonly to: string;
  /** The role was ended before and given again. */
  readonly requiresFreshAcceptance: boolean;
}

export interface MaintainerEdge extends MembershipEdge {
  readonly role: "M" | "m";
  readonly source: "indexed" | "legacy";
}

export interface ModeratorEdge extends MembershipEdge {
  readonly role: "o";
  readonly source: "indexed";
}

/** Who belongs to a repository, seen from one of its announcements. */
export interface MaintainerGraph {
  readonly selectedMaintainer: string;
  readonly dTag: string;
  readonly confirmedMaintainers: readonly string[];
  readonly confirmedModerators: readonly string[];
  readonly confirmedMembers: readonly string[];
  readonly invitedMaintainers: readonly string[];
  readonly invitedModerators: readonly string[];
  readonly departedMaintainers: readonly string[];
  readonly departedModerators: readonly string[];
  /** Everybody reached by following active roles. */
  readonly discoveryPubkeys: readonly string[];
  readonly discoveredAnnouncements: readonly NostrEvent[];
  /** Everybody whose records may say who held a role in the past. */
  readonly historyPubkeys: readonly string[];
  readonly historicalAnnouncements: readonly NostrEvent[];
  readonly confirmedAnnouncements: readonly NostrEvent[];
  readonly maintainerEdges: readonly MaintainerEdge[];
  readonly moderatorEdges: readonly ModeratorEdge[];
  readonly repositoryHealth: readonly RepositoryHealthWarning[];
  readonly leadResolution: LeadResolution;
  readonly deletedAnnouncementTimestamps: ReadonlyMap<string, number>;
}

/** The newest announcement of one repository identifier by each author. */
export type AnnouncementsByAuthor = ReadonlyMap<string, NostrEvent>;

export function announcementsOf(
  pubkeys: Iterable<string>,
  announcements: AnnouncementsByAuthor,
): NostrEvent[] {
  return [...pubkeys].flatMap((pubkey) => announcements.get(pubkey) ?? []);
}

/**
 * Whether a listed person takes the role up. A maintainer does by having an announcement that doesn't bar them, a
 * moderator only by claiming the role there.
 */
export function acceptsListedRole(
  analysis: AnnouncementRoleAnalysis | undefined,
  edge: MaintainerEdge | ModeratorEdge,
): boolean {
  if (!analysis) return false;
  if (edge.role !== "o") return !analysis.authorCannotMaintain;
  const author = analysis.event.pubkey;
  const claimsRole = analysis.activeRoles.some(({ role, pubkey }) => role === "o" && pubkey === author);
  return claimsRole && !analysis.authorCannotModerate;
}

interface MembershipEdges {
  readonly maintainerEdges: readonly MaintainerEdge[];
  readonly moderatorEdges: readonly ModeratorEdge[];
}

/** Every graph of a repository needs them, and there is one for each maintainer. */
const edgesCache = new WeakMap<AnnouncementRoleAnalysis, MembershipEdges>();

/** Whom one announcement lists. */
export function membershipEdgesOf(analysis: AnnouncementRoleAnalysis): MembershipEdges {
  const known = edgesCache.get(analysis);
  if (known) return known;
  const from = analysis.event.pubkey;
  const firstRecords = new Map<string, RoleRecord>();
  for (const record of analysis.roleRecords)
    if (record.role === "o" && record.active && !firstRecords.has(record.subject))
      firstRecords.set(record.subject, record);
  const edges: MembershipEdges = {
    maintainerEdges: analysis.activeMaintainers
      .filter(({ pubkey }) => pubkey !== from)
      .map(({ pubkey: to, ...listing }) => ({ from, to, ...listing })),
    moderatorEdges: Array.from(firstRecords, ([to, { boundaries }]) => {
      return { from, to, role: "o", source: "indexed", requiresFreshAcceptance: boundaries.length >= 3 };
    }),
  };
  edgesCache.set(analysis, edges);
  return edges;
}

interface Walk {
  readonly reached: ReadonlySet<string>;
  /** In the order analysed; deleted announcements are not. */
  readonly analyses: RoleAnalyses;
}

/** Follows active roles from announcement to announcement, breadth first. */
function walkAnnouncements(
  start: string,
  announcements: AnnouncementsByAuthor,
  deletedAt: ReadonlyMap<string, number>,
): Walk {
  // A set is walked in the order of insertion, additions made on the way included.
  const reached = new Set([start]);
  const analyses = new Map<string, AnnouncementRoleAnalysis>();
  for (const author of reached) {
    const announcement = announcements.get(author);
    if (!announcement || deletedAt.has(author)) continue;
    const analysis = analyzeAnnouncementRoles(announcement);
    analyses.set(author, analysis);
    for (const { pubkey } of analysis.activeMaintainers) reached.add(pubkey);
    for (const pubkey of analysis.activeModerators) reached.add(pubkey);
  }
  return { reached, analyses };
}

/** Confirming one candidate can be what another one waits for, so this goes on until a pass confirms nobody. */
export function confirmUntilStable(
  candidates: Iterable<string>,
  confirmed: Set<string>,
  isConfirmed: (candidate: string) => boolean,
): void {
  const open = new Set(candidates);
  let before: number;
  do {
    before = confirmed.size;
    for (const candidate of open) {
      if (!isConfirmed(candidate)) continue;
      confirmed.add(candidate);
      open.delete(candidate);
    }
  } while (confirmed.size > before);
}

type EdgesTo<Edge> = (listed: string) => readonly Edge[];

function edgesByListed<Edge extends MembershipEdge>(edges: readonly Edge[]): EdgesTo<Edge> {
  const groups = groupBy(edges, (edge) => edge.to);
  return (listed) => groups.get(listed) ?? [];
}

/** Somebody who left is invited again only by a role given after the one they left. */
function isInvited(
  edges: readonly MembershipEdge[],
  confirmed: ReadonlySet<string>,
  hasLeft: boolean,
): boolean {
  return edges.some((edge) => confirmed.has(edge.from) && (!hasLeft || edge.requiresFreshAcceptance));
}

function confirmMaintainers(
  seed: string | undefined,
  candidates: readonly string[],
  analyses: RoleAnalyses,
  edgesTo: EdgesTo<MaintainerEdge>,
): Set<string> {
  const confirmed = new Set(seed === undefined ? [] : [seed]);
  confirmUntilStable(candidates, confirmed, (candidate) => {
    const own = analyses.get(candidate);
    if (!edgesTo(candidate).some((edge) => confirmed.has(edge.from) && acceptsListedRole(own, edge)))
      return false;
    return Boolean(
      own?.activeMaintainers.some(({ pubkey }) => pubkey !== candidate && confirmed.has(pubkey)),
    );
  });
  return confirmed;
}

function confirmModerators(
  candidates: readonly string[],
  maintainers: ReadonlySet<string>,
  analyses: RoleAnalyses,
  edgesTo: EdgesTo<ModeratorEdge>,
): Set<string> {
  const confirmed = new Set<string>();
  confirmUntilStable(candidates, confirmed, (candidate) => {
    const own = analyses.get(candidate);
    if (!edgesTo(candidate).some((edge) => maintainers.has(edge.from) && acceptsListedRole(own, edge)))
      return false;
    const isMember = (pubkey: string) => maintainers.has(pubkey) || confirmed.has(pubkey);
    return Boolean(own?.activeRoles.some(({ pubkey }) => pubkey !== candidate && isMember(pubkey)));
  });
  return confirmed;
}

/**
 * Who really belongs to the repository. A role counts only where both sides say so: beginning at the lead, a
 * confirmed maintainer lists the person and the person lists a confirmed maintainer back.
 */
export function buildMaintainerGraph(
  announcements: AnnouncementsByAuthor,
  selectedMaintainer: string,
  dTag: string,
  deletedAt: ReadonlyMap<string, number> = new Map(),
): MaintainerGraph | undefined {
  if (!announcements.has(selectedMaintainer)) return undefined;
  const { reached, analyses } = walkAnnouncements(selectedMaintainer, announcements, deletedAt);
  const analysed = [...analyses.values()];
  const maintainerEdges = analysed.flatMap((analysis) => membershipEdgesOf(analysis).maintainerEdges);
  const moderatorEdges = analysed.flatMap((analysis) => membershipEdgesOf(analysis).moderatorEdges);
  const authorsWho = (says: (analysis: AnnouncementRoleAnalysis) => boolean) =>
    analysed.filter(says).map(({ event }) => event.pubkey);

  const isNamed = (pubkey: string) =>
    reached.has(pubkey) || analysed.some((a) => a.roleRecords.some(({ subject }) => subject === pubkey));
  const deleted = new Map([...deletedAt].filter(([pubkey]) => isNamed(pubkey)));

  const barred = new Set([...authorsWho((a) => a.authorCannotMaintain), ...deleted.keys()]);
  const seed = followLeadChain(selectedMaintainer, analyses, barred);
  const maintainerCandidates = unique(
    analysed.flatMap((a) => a.activeMaintainers.map(({ pubkey }) => pubkey)),
  );
  const edgesToMaintainer = edgesByListed(maintainerEdges);
  const maintainers = confirmMaintainers(seed, maintainerCandidates, analyses, edgesToMaintainer);
  const confirmedMaintainers = maintainerCandidates.filter((pubkey) => maintainers.has(pubkey));
  if (seed !== undefined && !confirmedMaintainers.includes(seed)) confirmedMaintainers.unshift(seed);

  const moderatorCandidates = unique(
    confirmedMaintainers.flatMap((pubkey) => analyses.get(pubkey)?.activeModerators ?? []),
  );
  const edgesToModerator = edgesByListed(moderatorEdges);
  const moderators = confirmModerators(moderatorCandidates, maintainers, analyses, edgesToModerator);
  const confirmedModerators = moderatorCandidates.filter((pubkey) => moderators.has(pubkey));
  const confirmedMembers = unique([...confirmedMaintainers, ...confirmedModerators]);

  const departedMaintainers = unique([
    ...authorsWho((a) => a.authorDeclinesMaintainership),
    ...deleted.keys(),
  ]);
  const departedModerators = unique([...authorsWho((a) => a.authorDeclinesModeratorship), ...deleted.keys()]);
  const discoveryPubkeys = [...reached];
  const historyPubkeys = new Set<string>();
  for (const pubkey of [selectedMaintainer, ...confirmedMembers]) {
    historyPubkeys.add(pubkey);
    const announcement = announcements.get(pubkey);
    if (!announcement) continue;
    for (const { subject } of analyzeAnnouncementRoles(announcement).roleRecords) historyPubkeys.add(subject);
  }
  return {
    selectedMaintainer,
    dTag,
    confirmedMaintainers,
    confirmedModerators,
    confirmedMembers,
    invitedMaintainers: maintainerCandidates.filter(
      (pubkey) =>
        !maintainers.has(pubkey) &&
        isInvited(edgesToMaintainer(pubkey), maintainers, departedMaintainers.includes(pubkey)),
    ),
    invitedModerators: moderatorCandidates.filter(
      (pubkey) =>
        !moderators.has(pubkey) &&
        isInvited(edgesToModerator(pubkey), maintainers, departedModerators.includes(pubkey)),
    ),
    departedMaintainers,
    departedModerators,
    discoveryPubkeys,
    discoveredAnnouncements: announcementsOf(discoveryPubkeys, announcements),
    historyPubkeys: [...historyPubkeys],
    historicalAnnouncements: announcementsOf(historyPubkeys, announcements),
    confirmedAnnouncements: announcementsOf(confirmedMembers, announcements),
    maintainerEdges,
    moderatorEdges,
    repositoryHealth: analysed.flatMap(({ health }) => health),
    leadResolution: resolveLeadMaintainer(selectedMaintainer, analyses, maintainers),
    deletedAnnouncementTimestamps: deleted,
  };
}

/** Whom each maintainer lists, in the order of `maintainers`. */
export function orderMaintainerEdges(
  maintainers: readonly string[],
  edges: readonly MaintainerEdge[],
): Map<string, string[]> {
  const listedBy = listedByMap(maintainers, maintainers, edges);
  return new Map(
    maintainers.map((lister) => [
      lister,
      maintainers.filter((maintainer) => listedBy.get(maintainer)?.includes(lister)),
    ]),
  );
}

/** By whom each target is listed, in the order of `listers`. */
export function listedByMap(
  targets: readonly string[],
  listers: readonly string[],
  edges: readonly MembershipEdge[],
): Map<string, string[]> {
  const edgesTo = edgesByListed(edges);
  return new Map(
    targets.map((target) => {
      const from = new Set(edgesTo(target).map((edge) => edge.from));
      return [target, listers.filter((lister) => lister !== target && from.has(lister))];
    }),
  );
}
