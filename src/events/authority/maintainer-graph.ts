import type { NostrEvent } from "nostr-tools/pure";
import { groupBy } from "@/lib/group-by";
import { sortedUnique, unique } from "@/lib/sets";
import type {
  AnnouncementRoleAnalysis,
  MaintainerEdge,
  MembershipEdge,
  ModeratorEdge,
  RepositoryHealthWarning,
} from "./announcement-roles";
import { confirmModerators, type Team } from "./confirmed-members";
import { leadsOwnAgain } from "./role-spans";
import { announcementsOf, type Roster, rolesIn, withEverybodyNamed, withNamed } from "./roster";

/** Who belongs to a repository, and whom these name. What others list who don't belong to it is left out. */
export interface MaintainerGraph {
  readonly selectedMaintainer: string;
  readonly identifier: string;
  /** The lead first, if there is one. */
  readonly confirmedMaintainers: readonly string[];
  readonly confirmedModerators: readonly string[];
  readonly confirmedMembers: readonly string[];
  readonly invitedMaintainers: readonly string[];
  readonly invitedModerators: readonly string[];
  readonly departedMaintainers: readonly string[];
  readonly departedModerators: readonly string[];
  /** The selected maintainer, the members, and whom they list. */
  readonly discoveryPubkeys: readonly string[];
  readonly discoveredAnnouncements: readonly NostrEvent[];
  /** Everybody whose records may say who held a role in the past. */
  readonly historyPubkeys: readonly string[];
  readonly historicalAnnouncements: readonly NostrEvent[];
  readonly confirmedAnnouncements: readonly NostrEvent[];
  readonly maintainerEdges: readonly MaintainerEdge[];
  readonly moderatorEdges: readonly ModeratorEdge[];
  readonly repositoryHealth: readonly RepositoryHealthWarning[];
  readonly deletedAnnouncementTimestamps: ReadonlyMap<string, number>;
}

type KnownAnnouncements = Pick<MaintainerGraph, "discoveredAnnouncements" | "historicalAnnouncements">;

/** The announcements of all who belong to a repository, ever did, or are named there. */
export function knownAnnouncements({
  discoveredAnnouncements,
  historicalAnnouncements,
}: KnownAnnouncements): NostrEvent[] {
  return unique([...discoveredAnnouncements, ...historicalAnnouncements]);
}

/** Those whose authors haven't deleted them. */
export function standingAnnouncements(
  graph: KnownAnnouncements & Pick<MaintainerGraph, "deletedAnnouncementTimestamps">,
): NostrEvent[] {
  return knownAnnouncements(graph).filter(({ pubkey }) => !graph.deletedAnnouncementTimestamps.has(pubkey));
}

function warningKey(warning: RepositoryHealthWarning): string {
  const { code, author, message } = warning;
  const tag = code === "inconsistent-maintainers-projection" ? undefined : warning;
  const start = code === "invalid-self-defer" ? warning.selfDefer.lastValidStart : undefined;
  return JSON.stringify([code, author, tag?.role, tag?.subject, message, start]);
}

/** How others list these people. */
function listingsOf<Edge extends MembershipEdge>(
  pubkeys: readonly string[],
  lists: readonly ReadonlyMap<string, Edge>[],
): Edge[] {
  const edges: Edge[] = [];
  for (const list of lists) {
    for (const pubkey of pubkeys) {
      const edge = list.get(pubkey);
      if (edge && edge.from !== pubkey) edges.push(edge);
    }
  }
  return edges;
}

/** Whether somebody says that they don't maintain the repository any more: their role has ended, or they lead their own again. */
export function hasLeftMaintainers(
  { event: { pubkey }, roleRecords, authorDeclinesMaintainership }: AnnouncementRoleAnalysis,
  isPresent: (pubkey: string) => boolean,
): boolean {
  return (
    authorDeclinesMaintainership || (!isPresent(pubkey) && leadsOwnAgain(pubkey, roleRecords, isPresent))
  );
}

/** The repository of a team, as one maintainer's copy shows it. */
export function buildMaintainerGraph(
  roster: Roster,
  selectedMaintainer: string,
  { maintainers, moderators }: Team,
): MaintainerGraph {
  const { identifier, people, deletedAt } = roster;
  const rolesOf = rolesIn(roster);
  const rolesOfAll = (pubkeys: readonly string[]) => pubkeys.flatMap((pubkey) => rolesOf(pubkey) ?? []);
  const confirmedMembers = unique([...maintainers, ...moderators]);
  const speakers = unique([selectedMaintainer, ...confirmedMembers]);
  const discoveryPubkeys = withNamed(roster, speakers, ({ listedMembers }) => listedMembers);
  const historyPubkeys = withEverybodyNamed(roster, speakers);
  const discovered = rolesOfAll(discoveryPubkeys);

  const speaking = rolesOfAll(speakers);
  const maintainerEdges = listingsOf(
    discoveryPubkeys,
    speaking.map((analysis) => analysis.listedMaintainers),
  );
  const moderatorEdges = listingsOf(
    discoveryPubkeys,
    speaking.map((analysis) => analysis.listedModerators),
  );

  // Every reader asks for the branches of these: a crowd that only somebody gone names would slow them down.
  const deleted = withNamed(roster, speakers, ({ subjects }) => subjects).filter((each) =>
    deletedAt.has(each),
  );
  const departed = (declines: (analysis: AnnouncementRoleAnalysis) => boolean) =>
    unique([...discovered.filter(declines).map(({ event }) => event.pubkey), ...deleted]);
  const isPresent = (pubkey: string) => maintainers.has(pubkey);
  const departedMaintainers = departed((analysis) => hasLeftMaintainers(analysis, isPresent));
  const departedModerators = departed((analysis) => analysis.authorDeclinesModeratorship);
  const endsOwnRoleAt = (pubkey: string) => {
    const own = rolesOf(pubkey)?.roleRecords.filter(({ subject }) => subject === pubkey) ?? [];
    const ends = own.map(({ boundaries }) => Number(boundaries.at(-1) ?? 0));
    return Math.max(deletedAt.get(pubkey) ?? 0, ...ends);
  };
  const startsAt = ({ from, to, role }: MembershipEdge) => {
    const record = rolesOf(from)?.roleRecords.find((each) => each.subject === to && each.role === role);
    return Number(record?.boundaries.at(-1) ?? 0);
  };
  /** Whom maintainers list who doesn't hold the role. Somebody who left is invited again only by a later role. */
  const invited = (
    edges: readonly MembershipEdge[],
    holders: ReadonlySet<string>,
    left: readonly string[],
  ) => {
    const others = new Set(discoveryPubkeys.filter((pubkey) => !holders.has(pubkey)));
    const isOfferedAgain = (edge: MembershipEdge) =>
      edge.requiresFreshAcceptance && startsAt(edge) > endsOwnRoleAt(edge.to);
    const invitations = edges.filter(
      (edge) =>
        others.has(edge.to) &&
        maintainers.has(edge.from) &&
        (!left.includes(edge.to) || isOfferedAgain(edge)),
    );
    return sortedUnique(invitations.map(({ to }) => to));
  };
  // Who moderates another repository instead has answered, too.
  const answering = new Set([...maintainers, ...confirmModerators(maintainers, people, rolesOf)]);

  const health = new Map(
    discovered.flatMap((analysis) => analysis.health.map((warning) => [warningKey(warning), warning])),
  );
  return {
    selectedMaintainer,
    identifier,
    confirmedMaintainers: [...maintainers],
    confirmedModerators: [...moderators],
    confirmedMembers,
    invitedMaintainers: invited(maintainerEdges, maintainers, departedMaintainers),
    invitedModerators: invited(moderatorEdges, answering, departedModerators),
    departedMaintainers,
    departedModerators,
    discoveryPubkeys,
    discoveredAnnouncements: announcementsOf(roster, discoveryPubkeys),
    historyPubkeys,
    historicalAnnouncements: announcementsOf(roster, historyPubkeys),
    confirmedAnnouncements: announcementsOf(roster, confirmedMembers),
    maintainerEdges,
    moderatorEdges,
    repositoryHealth: [...health.keys()].sort().flatMap((key) => health.get(key) ?? []),
    deletedAnnouncementTimestamps: deletedAt,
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
  const edgesTo = groupBy(edges, (edge) => edge.to);
  return new Map(
    targets.map((target) => {
      const from = new Set(edgesTo.get(target)?.map((edge) => edge.from));
      return [target, listers.filter((lister) => lister !== target && from.has(lister))];
    }),
  );
}
