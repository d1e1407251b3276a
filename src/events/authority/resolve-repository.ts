import type { NostrEvent } from "nostr-tools/pure";
import { latestAnnouncementsByIdentifier } from "./announcement-roles";
import { collectAnnouncementDeletions } from "./author-deletions";
import { confirmTeam, findRoot, type Team } from "./confirmed-members";
import { certainLead, declaredLead, type LeadResolution, resolveLeadMaintainer } from "./lead-maintainer";
import { buildMaintainerGraph, knownAnnouncements, standingAnnouncements } from "./maintainer-graph";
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

/** The newest announcements of all copies of one name, and when people deleted theirs. */
interface KnownCopies {
  readonly announcements: ReadonlyMap<string, NostrEvent>;
  readonly deletedAt: ReadonlyMap<string, number>;
}

/** What the people of a repository, those who matter for one copy of it, announced and deleted. */
function rosterFor(known: KnownCopies, pubkey: string, identifier: string): Roster {
  const people = peopleOfRepository(pubkey, (person) =>
    // What the copy's own author deleted still tells of its past.
    person !== pubkey && known.deletedAt.has(person) ? undefined : known.announcements.get(person),
  );
  const ofPeople = <Value>(values: ReadonlyMap<string, Value>) =>
    new Map(
      [...people].flatMap((person): [string, Value][] => {
        const value = values.get(person);
        return value === undefined ? [] : [[person, value]];
      }),
    );
  return {
    identifier,
    people,
    announcements: ofPeople(known.announcements),
    deletedAt: ofPeople(known.deletedAt),
  };
}

function sameEntries<Key, Value>(a: ReadonlyMap<Key, Value>, b: ReadonlyMap<Key, Value>): boolean {
  return a.size === b.size && [...a].every(([key, value]) => b.get(key) === value);
}

/** By the announcement of the copy asked for. Compared by object: events that only simulate a change share an id. */
const lastResolved = new WeakMap<NostrEvent, { readonly roster: Roster; readonly view: RepositoryView }>();

/** As long as nothing that concerns the repository changed, the answer is the same object. */
function resolveFrom(known: KnownCopies, pubkey: string, identifier: string): RepositoryView | undefined {
  const own = known.announcements.get(pubkey);
  if (!own) return undefined;
  const roster = rosterFor(known, pubkey, identifier);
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

/**
 * The repository that somebody's copy belongs to, from announcements and deletion requests in any order. Nothing
 * only when the events hold no announcement of it.
 */
export function resolveRepositoryView(
  events: readonly NostrEvent[],
  pubkey: string,
  identifier: string,
): RepositoryView | undefined {
  const announcements = latestAnnouncementsByIdentifier(events).get(identifier);
  if (!announcements) return undefined;
  const deletedAt = collectAnnouncementDeletions(events, identifier, announcements);
  return resolveFrom({ announcements, deletedAt }, pubkey, identifier);
}

/** The same repository as somebody's copy shows it; nothing when that person has none. */
export function resolveCopyOf(view: RepositoryView, pubkey: string): RepositoryView | undefined {
  const own = standingAnnouncements(view).find((announcement) => announcement.pubkey === pubkey);
  if (!own) return undefined;
  return view.selectedMaintainer === pubkey ? view : resolveOwnCopy(view, own);
}

/** The copy of somebody whom nobody there may name yet. Who deleted theirs matters to it as well: they may have pushed. */
export function resolveOwnCopy(view: RepositoryView, own: NostrEvent): RepositoryView | undefined {
  const known = [...knownAnnouncements(view), own].map((event) => [event.pubkey, event] as const);
  const deletedAt = new Map(view.deletedAnnouncementTimestamps);
  deletedAt.delete(own.pubkey); // that was their former copy
  return resolveFrom({ announcements: new Map(known), deletedAt }, own.pubkey, view.identifier);
}
