import type { NostrEvent } from "nostr-tools/pure";
import { DELETION_KIND } from "@/events/event-kinds";
import { sortedUnique, unique } from "@/lib/sets";
import {
  analyzeAnnouncementRoles,
  latestAnnouncementsByIdentifier,
  type RepositoryHealthWarning,
} from "./announcement-roles";
import { collectAnnouncementDeletions } from "./author-deletions";
import {
  type AnnouncementsByAuthor,
  announcementsOf,
  buildMaintainerGraph,
  type MaintainerEdge,
  type MaintainerGraph,
  type ModeratorEdge,
  membershipEdgesOf,
} from "./maintainer-graph";
import { peopleOfRepository } from "./people-of-repository";
import {
  buildRepositoryView,
  type RepositoryGroup,
  type RepositoryView,
  repoComponentKey,
} from "./repository-view";

/** All repositories of one identifier: unrelated people may use the same one. */
export interface RepositoryComponentIndex {
  /** The maintainers as each author's own announcement leads to them. */
  readonly graphs: ReadonlyMap<string, MaintainerGraph>;
  /** The repository that each author's copy belongs to; none for an author who confirms nobody. */
  readonly groups: ReadonlyMap<string, RepositoryGroup>;
}

/** A repository whose moderators are not settled yet. */
interface Component {
  readonly id: string;
  /** The anchor first: the lead, or whoever comes first in text order. */
  readonly maintainers: readonly string[];
  readonly graphs: readonly MaintainerGraph[];
  readonly explicitLead: MaintainerGraph | undefined;
  readonly deletedAnnouncementTimestamps: ReadonlyMap<string, number>;
}

/** Joins the lists that share somebody. */
function joinOverlapping(lists: Iterable<readonly string[]>): string[][] {
  const groupOf = new Map<string, Set<string>>();
  for (const list of lists) {
    const groups = new Set(list.flatMap((pubkey) => groupOf.get(pubkey) ?? []));
    const joined = new Set([list, ...groups].flatMap((group) => [...group]));
    for (const pubkey of joined) groupOf.set(pubkey, joined);
  }
  return [...new Set(groupOf.values())].map((group) => [...group].sort());
}

/** How sure a lead is, best first. */
const LEAD_RANKS = ["explicit", "legacy_inferred", "implicit_sole"];

function makeComponent(
  dTag: string,
  members: readonly string[],
  graphs: readonly MaintainerGraph[],
): Component {
  const [best] = graphs
    .flatMap((graph) => {
      const { leadMaintainer, source } = graph.leadResolution;
      if (leadMaintainer === undefined || !members.includes(leadMaintainer)) return [];
      const order = [LEAD_RANKS.indexOf(source), leadMaintainer, graph.selectedMaintainer].join(":");
      return { leadMaintainer, graph, order };
    })
    .sort((a, b) => (a.order < b.order ? -1 : 1));
  const maintainers = best ? unique([best.leadMaintainer, ...members]) : members;
  const anchor =
    graphs.find((graph) => graph.selectedMaintainer === maintainers[0]) ?? best?.graph ?? graphs[0];
  return {
    id: repoComponentKey(dTag, members),
    maintainers,
    graphs,
    explicitLead: graphs.find(
      ({ selectedMaintainer }) =>
        best?.graph.leadResolution.source === "explicit" && selectedMaintainer === best.leadMaintainer,
    ),
    deletedAnnouncementTimestamps: anchor?.deletedAnnouncementTimestamps ?? new Map(),
  };
}

function byListing(a: MaintainerEdge | ModeratorEdge, b: MaintainerEdge | ModeratorEdge): number {
  return a.from + a.to < b.from + b.to ? -1 : 1;
}

function warningKey(warning: RepositoryHealthWarning): string {
  const { code, author, message } = warning;
  const tag = code === "inconsistent-maintainers-projection" ? undefined : warning;
  const start = code === "invalid-self-defer" ? warning.selfDefer.lastValidStart : undefined;
  return JSON.stringify([code, author, tag?.role, tag?.subject, message, start]);
}

function combine(
  dTag: string,
  { maintainers, graphs, explicitLead, deletedAnnouncementTimestamps }: Component,
  moderators: readonly string[],
  announcements: AnnouncementsByAuthor,
  deletedAt: ReadonlyMap<string, number>,
): RepositoryGroup {
  const members = [...maintainers, ...moderators];
  const union = (listOf: (graph: MaintainerGraph) => readonly string[]) =>
    sortedUnique(graphs.flatMap(listOf));
  const discoveryPubkeys = sortedUnique([...members, ...graphs.flatMap((graph) => graph.discoveryPubkeys)]);
  const historyPubkeys = union((graph) => graph.historyPubkeys);
  const discoveredAnnouncements = announcementsOf(discoveryPubkeys, announcements);
  const analysed = discoveredAnnouncements
    .filter((e) => !deletedAt.has(e.pubkey))
    .map(analyzeAnnouncementRoles);
  const health = new Map(analysed.flatMap((analysis) => analysis.health.map((w) => [warningKey(w), w])));
  return {
    dTag,
    explicitLead,
    confirmedMaintainers: maintainers,
    confirmedModerators: moderators,
    confirmedMembers: members,
    invitedMaintainers: union((g) => g.invitedMaintainers).filter((pubkey) => !maintainers.includes(pubkey)),
    invitedModerators: union((g) => g.invitedModerators).filter((pubkey) => !members.includes(pubkey)),
    departedMaintainers: union((g) => g.departedMaintainers),
    departedModerators: union((g) => g.departedModerators),
    discoveryPubkeys,
    discoveredAnnouncements,
    historyPubkeys,
    historicalAnnouncements: announcementsOf(historyPubkeys, announcements),
    confirmedAnnouncements: announcementsOf(members, announcements),
    maintainerEdges: analysed.flatMap((a) => membershipEdgesOf(a).maintainerEdges).sort(byListing),
    moderatorEdges: analysed.flatMap((a) => membershipEdgesOf(a).moderatorEdges).sort(byListing),
    repositoryHealth: [...health.keys()].sort().flatMap((key) => health.get(key) ?? []),
    deletedAnnouncementTimestamps,
  };
}

export function groupRepositoryComponents(
  dTag: string,
  announcements: AnnouncementsByAuthor,
  deletedAt: ReadonlyMap<string, number> = new Map(),
): RepositoryComponentIndex {
  const graphs = new Map<string, MaintainerGraph>();
  for (const author of [...announcements.keys()].sort()) {
    const graph = buildMaintainerGraph(announcements, author, dTag, deletedAt);
    if (graph) graphs.set(author, graph);
  }
  const all = [...graphs.values()];
  const components = joinOverlapping(all.map((graph) => graph.confirmedMaintainers)).map((members) => {
    const overlapping = all.filter((graph) => members.includes(graph.confirmedMaintainers[0] ?? ""));
    return makeComponent(dTag, members, overlapping);
  });

  // A maintainer of one repository is no moderator of another, and a moderator belongs to one only.
  const componentOf = new Map(
    components.flatMap((component) => component.maintainers.map((m) => [m, component])),
  );
  const maintainers = new Set(componentOf.keys());
  for (const component of components.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
    for (const moderator of component.graphs.flatMap((graph) => graph.confirmedModerators))
      if (!componentOf.has(moderator)) componentOf.set(moderator, component);
  }

  const groups = new Map<string, RepositoryGroup>();
  for (const component of components) {
    const moderators = [...componentOf].filter(([m, owner]) => owner === component && !maintainers.has(m));
    const group = combine(
      dTag,
      component,
      moderators.map(([moderator]) => moderator).sort(),
      announcements,
      deletedAt,
    );
    for (const member of group.confirmedMembers) groups.set(member, group);
  }
  // The copy of somebody who isn't a member leads to the repository of those whom it confirms.
  for (const [author, { confirmedMaintainers }] of graphs) {
    const group = groups.get(confirmedMaintainers[0] ?? "");
    if (group && !groups.has(author)) groups.set(author, group);
  }
  return { graphs, groups };
}

/** The repository that an author's copy belongs to, or the copy by itself when it belongs to none. */
export function selectRepositoryView(
  { graphs, groups }: RepositoryComponentIndex,
  pubkey: string,
): RepositoryView | undefined {
  const rooted = graphs.get(pubkey);
  return rooted && buildRepositoryView(rooted, groups.get(pubkey));
}

function sameEntries<Key, Value>(a: ReadonlyMap<Key, Value>, b: ReadonlyMap<Key, Value>): boolean {
  return a.size === b.size && [...a].every(([key, value]) => b.get(key) === value);
}

interface Facts {
  readonly announcements: AnnouncementsByAuthor;
  readonly deletedAt: ReadonlyMap<string, number>;
}

function isSame(a: Facts, b: Facts): boolean {
  return sameEntries(a.announcements, b.announcements) && sameEntries(a.deletedAt, b.deletedAt);
}

/** Events that only simulate a change share an id with the real ones, so all of this goes by object. */
const lastResolved = new WeakMap<NostrEvent, Facts & { readonly view: RepositoryView | undefined }>();
/** By the announcement of whoever comes first: each maintainer's copy is asked for, and all need the same. */
const lastGrouped = new WeakMap<NostrEvent, Facts & { readonly index: RepositoryComponentIndex }>();

function groupOnce(dTag: string, facts: Facts): RepositoryComponentIndex {
  const { announcements, deletedAt } = facts;
  const [first = ""] = [...announcements.keys()].sort();
  const key = announcements.get(first);
  const last = key && lastGrouped.get(key);
  if (last && isSame(last, facts)) return last.index;
  const index = groupRepositoryComponents(dTag, announcements, deletedAt);
  if (key) lastGrouped.set(key, { ...facts, index });
  return index;
}

/**
 * The repository that somebody's copy belongs to, from announcements and deletion requests in any order. Nothing
 * only when the events hold no announcement of it. As long as nothing that concerns the repository changed, the
 * answer is the same object.
 */
export function resolveRepositoryView(
  events: readonly NostrEvent[],
  pubkey: string,
  dTag: string,
): RepositoryView | undefined {
  const sameIdentifier = latestAnnouncementsByIdentifier(events).get(dTag) ?? new Map<string, NostrEvent>();
  const own = sameIdentifier.get(pubkey);
  if (!own) return undefined;
  const people = peopleOfRepository(pubkey, (person) => sameIdentifier.get(person));
  const announcements = new Map([...sameIdentifier].filter(([author]) => people.has(author)));
  const deletions = events.filter((event) => event.kind === DELETION_KIND && people.has(event.pubkey));
  const deletedAt = collectAnnouncementDeletions(deletions, dTag, announcements);

  const facts = { announcements, deletedAt };
  const last = lastResolved.get(own);
  if (last && isSame(last, facts)) return last.view;
  const view = selectRepositoryView(groupOnce(dTag, facts), pubkey);
  lastResolved.set(own, { ...facts, view });
  return view;
}
