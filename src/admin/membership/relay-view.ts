/*
 * Gathers from relays everything needed to judge a change of members, and refuses the change when
 * the needed answers don’t come in time. Starting from the people the page knows, it looks up
 * whoever is missing, then follows their announcements to more people until nobody new turns up.
 * The lookups hand over no events: they put them into the shared eventStore, from which the next
 * round and the final result read, so they have to be awaited first. At the end the repository is
 * resolved afresh from what the store holds.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { firstValueFrom, toArray } from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { knownAnnouncements } from "@/events/authority/maintainer-graph";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import {
  DELETION_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
  REPO_STATE_KIND,
} from "@/events/event-kinds";
import { getRepoRelays } from "@/events/repository/announcement";
import { listedTagValues } from "@/events/tag-values";
import { isDoneWithin } from "@/lib/done-within";
import { isWebSocketUrl, normalizeRelayUrlList } from "@/lib/relay-url";
import { sortedUnique } from "@/lib/sets";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { addressLoader } from "@/nostr/loaders/address-loaders";
import { outboxRelaysOf } from "@/nostr/loaders/find-mailboxes";
import { askRelays } from "@/nostr/read-before-write/ask-relays";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import type { MembershipIntent } from "./membership-intent";
import type { MembershipSituation } from "./membership-replacement";
import { rosterChangeOf } from "./roster-role-tags";

const QUERY_DEADLINE_MS = 20_000;
/**
 * Above this the actor’s and the repository’s own relays lead to a refusal, while relays that come
 * from others are just left out.
 */
const MOST_RELAYS = 64;
const MOST_RELAYS_OF_NAMED = 4;
const NO_ANSWER =
  "The relays that know who belongs to this repository don’t answer now, so nothing was changed. Try again in a moment.";

/** What the relays say of everybody whom a change could concern. */
export interface MembershipRelayView extends MembershipSituation {
  /** Where the changed announcement has to arrive. */
  readonly relayUrls: readonly string[];
  /**
   * Empty for a private repository.
   */
  readonly indexRelayUrls: readonly string[];
}

function refuseIncomplete(reason: string): never {
  return refuseMembershipMutation("incomplete_relay_view", reason);
}

/** Asks until enough relays have told all they have. */
export async function queryRelaysUntilDeadline(
  relays: readonly string[],
  filters: Filter[],
  deadline: number,
  required = relays.length,
): Promise<readonly NostrEvent[]> {
  // Earlier rounds spend from the same deadline, so it may have passed before this query begins.
  if (Date.now() >= deadline) refuseIncomplete(NO_ANSWER);
  const { events, problem } = await askRelays(relays, filters, {
    deadline,
    retryCount: 0,
    // By default each of the relays has to finish; lookUp passes 1, so there a single one is
    // enough.
    isEnough: ({ size }) => size >= required,
  });
  // Events that did arrive are dropped here, since a partial answer could hide a member or a
  // deletion.
  if (problem !== undefined) refuseIncomplete(NO_ANSWER);
  return events;
}

/** Brings everybody's latest relay list into the store. */
async function loadMailboxRelayLists(pubkeys: readonly string[], deadline: number): Promise<void> {
  // toArray emits once, when the loader completes. So the wait lasts until the end, and somebody
  // without a relay list gives an empty array, where firstValueFrom alone would reject.
  const requests = pubkeys.map((pubkey) =>
    firstValueFrom(addressLoader({ kind: RELAY_LIST_KIND, pubkey, cache: false }).pipe(toArray())),
  );
  // A request that fails counts like one that is late, and the time left never goes below zero.
  const isDone = await isDoneWithin(Math.max(0, deadline - Date.now()), Promise.all(requests)).catch(
    () => false,
  );
  if (!isDone) refuseIncomplete(NO_ANSWER);
}

/**
 * For a private repository only repositoryRelays and absentAuthors are used; the other two lists
 * could reveal it.
 */
interface RelayViewOptions {
  /** Where the page already reads the repository. */
  readonly pageRelays: readonly string[];
  /** Known to have no announcement. */
  readonly absentAuthors: readonly string[];
  readonly focusedOutboxRelays: readonly string[];
  /** The only relays that may hear of a private repository. */
  readonly repositoryRelays: readonly string[];
}

/** Reads from relays, within a fixed time, all that decides what a change of the members would mean. */
export async function loadMembershipRelayView(
  view: RepositoryView,
  actor: string,
  intent: MembershipIntent,
  options: RelayViewOptions,
): Promise<MembershipRelayView> {
  const { identifier, isPrivate, selectedMaintainer } = view;
  // Set once and shared by all rounds below, so a long chain of people can’t extend the wait.
  const deadline = Date.now() + QUERY_DEADLINE_MS;
  const roster = rosterChangeOf(intent);
  // The actor counts as joining whatever the intent is, so if their announcement has to be looked
  // up, a failure refuses the change.
  const joining = new Set([actor, ...(roster?.addPubkeys ?? [])]);
  const removed = roster?.removePubkeys ?? [];
  // Of these the page holds the latest.
  const followed = new Set([
    actor,
    ...view.discoveryPubkeys,
    ...view.historyPubkeys,
    ...view.confirmedMaintainers,
  ]);
  const authors = new Set([...followed, ...joining, ...removed]);
  const indexRelayUrls = isPrivate ? [] : sortedUnique(normalizeRelayUrlList(gitIndexRelaysSetting.value));
  // These aren’t the relays asked below: the set grows into relayUrls, where the result is to be
  // published.
  const relays = new Set(
    normalizeRelayUrlList(
      isPrivate
        ? options.repositoryRelays
        : [...view.relays, ...options.focusedOutboxRelays, ...indexRelayUrls, ...extraRelaysSetting.value],
    ),
  );
  // Checked before anybody else’s relays are added, so that only relays which the actor can do
  // something about cause the refusal: 64 pass, 65 don’t.
  if (relays.size > MOST_RELAYS)
    refuseIncomplete(
      `The repository and you publish to more than ${MOST_RELAYS} relays. Remove some of them in its settings or yours first.`,
    );
  // However many relays somebody else publishes to, the change goes on.
  const addOthersRelays = (urls: readonly string[]) => {
    for (const url of normalizeRelayUrlList(urls)) if (relays.size < MOST_RELAYS) relays.add(url);
  };
  if (!isPrivate) addOthersRelays(options.pageRelays);
  if (relays.size === 0)
    refuseIncomplete("No relay is known for this repository. Add one in its settings first.");

  // Whoever is in here isn’t asked again; those known to have no announcement start out in it.
  const lookedUp = new Set(options.absentAuthors);
  // Reads the store at each call, so that a later round sees what a lookup has just added.
  const announcementOf = (pubkey: string) =>
    eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  const own = intent.type === "accept" && !isPrivate ? announcementOf(actor) : undefined;
  if (own) {
    // Where somebody signed the branches of their own copy, only its relays may tell: on another device, no page has asked them.
    const patience = Math.min(deadline, Date.now() + PATIENCE_MS);
    // Only an extra look, with less time than the rest: when it fails, the change goes on with
    // what the store has.
    await lookUp([actor], identifier, getRepoRelays(own), patience).catch(() => {});
  }
  // Say peopleOfRepository first yields B, and C only once B’s announcement is in the store. One
  // round adds B, the next looks B up, the one after adds C, and so on. It ends because nobody is
  // looked up twice and a round that adds nobody breaks out.
  for (;;) {
    // Of who joins, the page knows neither what branches they signed nor whether their copy is still there.
    const isKnown = (pubkey: string) =>
      followed.has(pubkey) && !roster?.addPubkeys.includes(pubkey) && announcementOf(pubkey) !== undefined;
    // Somebody followed can still be missing, namely when the store has no announcement of theirs.
    const missing = sortedUnique(authors).filter((pubkey) => !lookedUp.has(pubkey) && !isKnown(pubkey));
    if (missing.length > 0) {
      // A private repository is looked up on its own relays alone, never at the people’s outboxes,
      // and a failure there refuses the change whomever it concerns.
      if (isPrivate) await lookUp(missing, identifier, options.repositoryRelays, deadline);
      else addOthersRelays(await lookUpAuthors(missing, identifier, joining, deadline));
      // Also those of whom nothing was found; otherwise they would stay missing and the loop would
      // not end.
      for (const pubkey of missing) lookedUp.add(pubkey);
      continue;
    }
    // Whoever belongs to the repository, or to that of somebody who joins, has a say in what the change means.
    const { size } = authors;
    for (const start of [selectedMaintainer, ...joining])
      for (const pubkey of peopleOfRepository(start, announcementOf)) authors.add(pubkey);
    // People are only ever added, so an equal size means that nobody new was found.
    if (authors.size === size) break;
  }

  const { announcements, states, deletions } = storedEvents([...authors], view);
  // The resolver gets these next to their deletions, though the store has dropped them. They stay
  // out of the announcements returned below.
  const deletedEarlier = knownAnnouncements(view).filter((event) => isDeletedByAuthor(event, deletions));
  const resolved = resolveRepositoryView(
    [...announcements, ...deletedEarlier, ...deletions],
    selectedMaintainer,
    identifier,
  );
  if (!resolved)
    return refuseMembershipMutation(
      "concurrent_change",
      "The repository has been deleted or changed meanwhile, so nothing was changed. Reload the page to see how it is now.",
    );
  // Waits until here because only now is it clear who is confirmed. Of these relays no more are
  // added than the limit leaves room for.
  if (!isPrivate)
    addOthersRelays([
      ...resolved.relays,
      ...mailboxRelaysOf([...joining, ...removed, ...resolved.confirmedMembers]),
    ]);
  return {
    view: resolved,
    announcements,
    states,
    deletions,
    relayUrls: sortedUnique(relays),
    indexRelayUrls,
  };
}

/** Brings into the store what these people announced for the repository. */
async function lookUp(
  pubkeys: readonly string[],
  identifier: string,
  relays: readonly string[],
  deadline: number,
): Promise<void> {
  // One query brings announcements, states and the deletions of both. The ids come from what the
  // store holds before asking, so a newly fetched event is covered by its address only.
  const filters = [
    filterForHeld(pubkeys, identifier),
    ...filtersForDeletions(pubkeys, identifier, heldEvents(pubkeys, identifier)),
  ];
  const events = await queryRelaysUntilDeadline(relays, filters, deadline, 1);
  for (const event of events) eventStore.add(event);
}

/** Asks where each of them publishes; returns the relays of those who join. */
async function lookUpAuthors(
  pubkeys: readonly string[],
  identifier: string,
  joining: ReadonlySet<string>,
  deadline: number,
): Promise<readonly string[]> {
  const named = pubkeys.filter((pubkey) => !joining.has(pubkey));
  // Both run at once. A failure for those who join rejects the whole; one for those merely named
  // is swallowed, and they count as looked up.
  const [asked] = await Promise.all([
    askAboutJoining(
      pubkeys.filter((pubkey) => joining.has(pubkey)),
      identifier,
      deadline,
    ),
    // Any maintainer can name a crowd, or keys that nobody holds, which must not keep others from changing the members.
    askAboutNamed(named, identifier, Math.min(deadline, Date.now() + 2 * PATIENCE_MS)).catch(() => {}),
  ]);
  return asked;
}

async function askAboutJoining(
  pubkeys: readonly string[],
  identifier: string,
  deadline: number,
): Promise<readonly string[]> {
  await loadMailboxRelayLists(pubkeys, deadline);
  const relays = await Promise.all(
    pubkeys.map(async (pubkey) => {
      // Read after the relay lists are there, and only as a fallback: the relays in somebody’s
      // announcement count when their relay list gives none.
      const announcement = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
      const listed = normalizeRelayUrlList(outboxRelaysOf(pubkey));
      const outboxes =
        listed.length > 0 || !announcement ? listed : normalizeRelayUrlList(getRepoRelays(announcement));
      if (outboxes.length === 0)
        refuseIncomplete(
          `${pubkey} has not published where they can be reached, so nobody can tell whether they have a copy of this repository. Ask them to save their relays in the settings here first.`,
        );
      // For each person one of their relays has to answer in full. If that fails for a single
      // person, the change is refused.
      await lookUp([pubkey], identifier, outboxes, deadline);
      return outboxes;
    }),
  );
  // The same relay may come up several times; the caller’s set takes care of that.
  return relays.flat();
}

async function askAboutNamed(
  pubkeys: readonly string[],
  identifier: string,
  deadline: number,
): Promise<void> {
  // Stops early so that the announcements still get a share: the caller allows twice PATIENCE_MS,
  // half for the relay lists and half for the queries after them.
  await loadMailboxRelayLists(pubkeys, deadline - PATIENCE_MS);
  // Grouped by relay, so that two people on the same relay cost one query instead of two.
  const authorsAt = new Map<string, string[]>();
  for (const pubkey of pubkeys)
    for (const url of normalizeRelayUrlList(outboxRelaysOf(pubkey)).slice(0, MOST_RELAYS_OF_NAMED)) {
      const authors = authorsAt.get(url);
      // A relay already in the map still takes on more people once the map is full; only new
      // relays are turned away.
      if (authors) authors.push(pubkey);
      else if (authorsAt.size < MOST_RELAYS) authorsAt.set(url, [pubkey]);
    }
  // Each relay is asked by itself, so one that fails doesn’t lose the answers of the others.
  await Promise.allSettled(
    Array.from(authorsAt, ([url, authors]) => lookUp(authors, identifier, [url], deadline)),
  );
}

/**
 * Two addresses for each person, as deletions name them in their "a" tags: kind, author and
 * identifier joined by colons.
 */
function addressesOf(pubkeys: readonly string[], identifier: string): string[] {
  return pubkeys.flatMap((pubkey) =>
    [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND].map((kind) => `${kind}:${pubkey}:${identifier}`),
  );
}

function filterForHeld(authors: readonly string[], identifier: string): Filter {
  return { kinds: [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND], authors: [...authors], "#d": [identifier] };
}

function heldEvents(authors: readonly string[], identifier: string): readonly NostrEvent[] {
  return [...eventStore.getByFilters(filterForHeld(authors, identifier))];
}

/** A state that is dated ahead is deleted by its id alone. */
function filtersForDeletions(
  authors: readonly string[],
  identifier: string,
  held: readonly NostrEvent[],
): Filter[] {
  const deletions = { kinds: [DELETION_KIND], authors: [...authors] };
  // With nothing held there are no ids to ask for, so the second filter is left out rather than
  // sent with an empty list.
  return [
    { ...deletions, "#a": addressesOf(authors, identifier) },
    ...(held.length > 0 ? [{ ...deletions, "#e": held.map(({ id }) => id) }] : []),
  ];
}

/** The store drops what was deleted, and only the page still knows the ids. */
function storedEvents(authors: readonly string[], view: RepositoryView) {
  const { identifier } = view;
  const held = heldEvents(authors, identifier);
  // Needed for the ids: a deletion that names only an id isn’t found through the store once the
  // event is gone from it.
  const known = [...held, ...knownAnnouncements(view)];
  const deletions = deletionTombstones.find(filtersForDeletions(authors, identifier, known));
  const current = held.filter((event) => !isDeletedByAuthor(event, deletions));
  return {
    deletions,
    announcements: current.filter(({ kind }) => kind === REPO_ANNOUNCEMENT_KIND),
    states: current.filter(({ kind }) => kind === REPO_STATE_KIND),
  };
}

function mailboxRelaysOf(pubkeys: readonly string[]): string[] {
  return pubkeys.flatMap((pubkey) => {
    // Asks no relay: somebody whose relay list isn’t in the store adds nothing.
    const relayList = eventStore.getReplaceable(RELAY_LIST_KIND, pubkey);
    return relayList ? listedTagValues(relayList, "r").filter(isWebSocketUrl) : [];
  });
}
