import type { NostrEvent } from "nostr-tools/pure";
import { DELETION_KIND } from "@/events/event-kinds";
import { latestAnnouncementsByIdentifier } from "./announcement-roles";
import { collectAnnouncementDeletions } from "./author-deletions";
import { confirmTeam, findRoot, type Team } from "./confirmed-members";
import { certainLead, declaredLead, type LeadResolution, resolveLeadMaintainer } from "./lead-maintainer";
import { buildMaintainerGraph, standingAnnouncements } from "./maintainer-graph";
import { peopleOfRepository } from "./people-of-repository";
import { buildRepositoryView, type RepositoryView } from "./repository-view";
import { buildRoleHistory } from "./role-history";
import { type Roster, rolesIn } from "./roster";

/** Who maintains and moderates the repository that somebody's copy belongs to. */
function teamOf(roster: Roster, pubkey: string): Team {
  const rolesOf = rolesIn(roster);
  const root = findRoot(pubkey, rolesOf);
  if (root === undefined) return { maintainers: new Set(), moderators: new Set() };
  return confirmTeam(root, roster.people, rolesOf);
}

/** To which repository and lead somebody's announcement leads. */
export function readCopy(
  roster: Roster,
  pubkey: string,
): { readonly team: Team; readonly leadResolution: LeadResolution } {
  const team = teamOf(roster, pubkey);
  return { team, leadResolution: resolveLeadMaintainer(pubkey, rolesIn(roster), team.maintainers) };
}

/** The repository that an author's copy belongs to, or the copy by itself when it belongs to none. */
function selectRepositoryView(roster: Roster, pubkey: string): RepositoryView {
  const { team, leadResolution } = readCopy(roster, pubkey);
  const lead = declaredLead(pubkey, leadResolution, rolesIn(roster), team.maintainers);
  const first = lead ?? certainLead(leadResolution);
  const sorted = [...team.maintainers].sort();
  const maintainers = new Set([...sorted.filter((maintainer) => maintainer === first), ...sorted]);
  // Each copy keeps a history of its own, but what holds must not depend on which of them names an item.
  const authority = lead ?? pubkey;
  return buildRepositoryView({
    graph: buildMaintainerGraph(roster, pubkey, { ...team, maintainers }),
    leadResolution,
    lead,
    roleHistory: buildRoleHistory(roster, authority, lead === undefined ? team : teamOf(roster, lead)),
  });
}

/** What the people of a repository, those who matter for one copy of it, announced and deleted. */
function rosterFor(events: readonly NostrEvent[], pubkey: string, identifier: string): Roster | undefined {
  const sameIdentifier = latestAnnouncementsByIdentifier(events).get(identifier);
  if (!sameIdentifier?.has(pubkey)) return undefined;
  const deletions = events.filter((event) => event.kind === DELETION_KIND);
  const deleted = collectAnnouncementDeletions(deletions, identifier, sameIdentifier);
  const people = peopleOfRepository(pubkey, (person) =>
    // What the copy's own author deleted still tells of its past.
    person !== pubkey && deleted.has(person) ? undefined : sameIdentifier.get(person),
  );
  const announcements = new Map<string, NostrEvent>();
  const deletedAt = new Map<string, number>();
  for (const person of people) {
    const announcement = sameIdentifier.get(person);
    const time = deleted.get(person);
    if (announcement) announcements.set(person, announcement);
    if (time !== undefined) deletedAt.set(person, time);
  }
  return { identifier, people, announcements, deletedAt };
}

function sameEntries<Key, Value>(a: ReadonlyMap<Key, Value>, b: ReadonlyMap<Key, Value>): boolean {
  return a.size === b.size && [...a].every(([key, value]) => b.get(key) === value);
}

/** By the announcement of the copy asked for. Compared by object: events that only simulate a change share an id. */
const lastResolved = new WeakMap<NostrEvent, { readonly roster: Roster; readonly view: RepositoryView }>();

/**
 * The repository that somebody's copy belongs to, from announcements and deletion requests in any order. Nothing
 * only when the events hold no announcement of it. As long as nothing that concerns the repository changed, the
 * answer is the same object.
 */
export function resolveRepositoryView(
  events: readonly NostrEvent[],
  pubkey: string,
  identifier: string,
): RepositoryView | undefined {
  const roster = rosterFor(events, pubkey, identifier);
  const own = roster?.announcements.get(pubkey);
  if (!roster || !own) return undefined;
  const last = lastResolved.get(own);
  const isSame =
    last &&
    sameEntries(last.roster.announcements, roster.announcements) &&
    sameEntries(last.roster.deletedAt, roster.deletedAt);
  if (isSame) return last.view;
  const view = selectRepositoryView(roster, pubkey);
  lastResolved.set(own, { roster, view });
  return view;
}

/** The same repository as somebody's copy shows it; nothing when that person has none. */
export function resolveCopyOf(view: RepositoryView, pubkey: string): RepositoryView | undefined {
  if (view.selectedMaintainer === pubkey && !view.deletedAnnouncementTimestamps.has(pubkey)) return view;
  return resolveRepositoryView(standingAnnouncements(view), pubkey, view.identifier);
}

/** The copy of somebody whom nobody there may name yet. */
export function resolveOwnCopy(view: RepositoryView, own: NostrEvent): RepositoryView | undefined {
  return resolveRepositoryView([...standingAnnouncements(view), own], own.pubkey, view.identifier);
}
