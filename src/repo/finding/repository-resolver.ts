/*
 * A probe for a private repository decides first which way is taken, and its answer goes into each
 * resolution. On the public way, requests put events into the event store, the models there build
 * the repository from them, and the relays it declares or its people use go into two relay groups.
 * Those groups widen what is read next, so the knowledge grows in a circle until nothing new turns
 * up. Streams that only feed the store or the groups emit nothing themselves, but are merged in so
 * that they end with the subscription.
 */
import {
  combineLatest,
  defer,
  distinctUntilChanged,
  filter,
  from,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  ReplaySubject,
  share,
  startWith,
  switchMap,
  tap,
} from "rxjs";
import { markPrivateCoordinate } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { listedMemberPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { RELAY_LIST_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { pageDrawn } from "@/lib/page-drawn";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringList, unique, without } from "@/lib/sets";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { relayLiveness, relayPool } from "@/nostr/relay-pool";
import {
  addRelayUrlsToGroup,
  createRelayGroup,
  type LiveRelayGroup,
  RepoRelayGroupModel,
} from "@/nostr/repository-relay-group";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { loadCachedEvents } from "@/nostr/subscriptions/read-from-relays";
import type { EventSearch } from "../event-search/event-search-state";
import { type RelaySearchGroup, searchForEvent } from "../event-search/find-event";
import { type AnnouncementReading, discoverRepositoryAnnouncements } from "./announcement-discovery";
import { filtersForOtherStates, followReplaceables } from "./follow-announcements-and-states";
import { addMailboxCoverageRelays } from "./members-relays";
import { probePrivateRepository } from "./private-repository-probe";
import { RepositoryModel } from "./repository-model";
import type {
  PrivateRepositoryProbe,
  RepositoryResolution,
  ResolvedRepository,
} from "./repository-resolution";
import { storedStatesShown } from "./stored-states";

/** What the address of a repository page names. */
export interface RepositoryAddress {
  readonly pubkey: string;
  readonly identifier: string;
  /** The relays named in the address itself. */
  readonly relayHints: readonly string[];
  /** Those that the owner's name record gives. */
  readonly nip05Relays: readonly string[];
}

/**
 * The defaults fit a stage where only the probe has spoken. A closed or unavailable repository
 * also has announcements "loading", so privateProbe has to be looked at first.
 */
function resolutionOf(
  privateProbe: PrivateRepositoryProbe,
  announcements: AnnouncementReading = "loading",
  resolved?: ResolvedRepository,
  repoSearch?: EventSearch,
): RepositoryResolution {
  return { privateProbe, resolved, repoSearch, announcements };
}

/** As long as nothing is known. */
export const RESOLVING = resolutionOf({ status: "loading" });

/**
 * Finds a repository and keeps it current for as long as anybody listens. Public relays hear its name only when it is
 * no private one.
 */
export function resolveRepository(address: RepositoryAddress): Observable<RepositoryResolution> {
  const { pubkey, identifier, relayHints, nip05Relays } = address;
  return defer(() => {
    // The probe is subscribed both below and inside resolvePrivate. Replaying the last value gives
    // the inner subscriber the very "found" that opened it, without probing a second time.
    const probe$ = probePrivateRepository(pubkey, identifier, [...nip05Relays, ...relayHints]).pipe(
      share({ connector: () => new ReplaySubject(1) }),
    );
    return probe$.pipe(
      // What is open stays open while its probe only changes in the details.
      distinctUntilChanged((a, b) => a.status === b.status && a.status !== "unavailable"),
      switchMap((probe) => {
        if (probe.status === "absent") return resolvePublic(address, probe);
        // Loading, closed and unavailable end here, before any public relay is asked.
        if (probe.status !== "found") return of(resolutionOf(probe));
        // The inner stream goes on hearing the probe itself, so new relays or a changed repo get
        // through although the comparison above holds them back.
        return resolvePrivate(identifier, probe$.pipe(filter(isFound)));
      }),
    );
  });
}

type FoundPrivateRepository = Extract<PrivateRepositoryProbe, { status: "found" }>;

function isFound(probe: PrivateRepositoryProbe): probe is FoundPrivateRepository {
  return probe.status === "found";
}

function resolvePrivate(
  identifier: string,
  found$: Observable<FoundPrivateRepository>,
): Observable<RepositoryResolution> {
  const repoRelayGroup = createRelayGroup();
  // Nothing in this function adds to this group: for a private repository it stays empty.
  const extraRelaysForMaintainerMailboxCoverage = createRelayGroup();
  const probe$ = found$.pipe(
    tap(({ relayUrls }) => {
      // The list is replaced and not extended, so a relay that no longer holds the repository
      // drops out. An unchanged list isn't sent again, as the group's listeners would take it for
      // news.
      if (!sameStringList(relayUrls, repoRelayGroup.value)) repoRelayGroup.next(relayUrls);
    }),
  );
  const repo$ = found$.pipe(map(({ repo }) => repo));
  // The order matters: subscribing to probe$ first fills the relay group before followReplaceables
  // starts to read from it.
  return combineLatest([probe$, followReplaceables(identifier, repo$, repoRelayGroup)]).pipe(
    map(([probe, progress]) => {
      const { repo } = probe;
      const resolved = { repo, repoRelayGroup, extraRelaysForMaintainerMailboxCoverage, ...progress };
      return resolutionOf(probe, "read", resolved);
    }),
  );
}

function resolvePublic(
  address: RepositoryAddress,
  probe: PrivateRepositoryProbe,
): Observable<RepositoryResolution> {
  const { pubkey, identifier, relayHints, nip05Relays } = address;
  const repo$ = eventStore.model(RepositoryModel, pubkey, identifier, deletionEvidenceStream).pipe(
    tap((repo) => {
      // An announcement that came by the public way can still say that it is private. Its
      // coordinates are then registered, the selected one and those of the confirmed members.
      if (!repo?.isPrivate) return;
      for (const coordinate of [repo.selectedCoordinate, ...repo.confirmedMemberCoordinates])
        markPrivateCoordinate(coordinate);
    }),
  );
  const resolved$ = eventStore.model(RepoRelayGroupModel, pubkey, identifier).pipe(
    distinctUntilChanged(),
    switchMap((repoRelayGroup) => {
      // The hints go in at once, so there are relays to read from before any announcement has
      // declared its own.
      addRelayUrlsToGroup(repoRelayGroup, relayHints);
      const mailboxGroup = createRelayGroup();
      // A relay that is in both groups is followed once, and an emission that leaves the joined
      // list the same restarts nothing.
      const relays$ = combineLatest([repoRelayGroup, mailboxGroup]).pipe(
        map((groups) => unique(groups.flat())),
        distinctUntilChanged(sameStringList),
      );
      // While there is no repository the result is undefined, whatever the progress says.
      const resolved = combineLatest([repo$, followReplaceables(identifier, repo$, relays$)]).pipe(
        map(
          ([repo, progress]) =>
            repo && {
              repo,
              repoRelayGroup,
              extraRelaysForMaintainerMailboxCoverage: mailboxGroup,
              ...progress,
            },
        ),
      );
      // The groups' feeder is subscribed first, so what an already known repository declares can
      // be in its group when the reading begins.
      return merge(followRelaysOfPeople(repo$, repoRelayGroup, mailboxGroup), resolved);
    }),
    startWith(undefined),
  );
  // Only the step between unknown and known counts here: a new version of a known repository
  // starts no search, and a repository that disappears starts one again.
  const search$ = repo$.pipe(
    map((repo) => repo !== undefined),
    distinctUntilChanged(),
    switchMap((isKnown) =>
      isKnown
        ? of(undefined)
        : searchForEvent(
            { type: "address", kind: REPO_ANNOUNCEMENT_KIND, pubkey, identifier },
            searchGroups(address),
          ),
    ),
    startWith(undefined),
  );
  // These settings are read once, when the probe has said "absent". The search groups get them as
  // streams instead.
  const announcements$ = discoverRepositoryAnnouncements({
    pool: relayPool,
    store: eventStore,
    pubkey,
    identifier,
    primaryRelays: [...nip05Relays, ...relayHints, ...gitIndexRelaysSetting.value],
    deferredRelays: extraRelaysSetting.value,
  });
  // Nothing comes out until all three have a value; that is why the first two start with undefined
  // and don't wait for a repository or a search.
  const resolution$ = combineLatest([resolved$, search$, announcements$]).pipe(
    map(([resolved, search, announcements]) => resolutionOf(probe, announcements, resolved, search)),
  );
  return merge(resolution$, askIndexForState(pubkey, identifier));
}

/** The repository's own relays have the state for certain, but are known only once its announcement is. */
function askIndexForState(pubkey: string, identifier: string): Observable<never> {
  const filters = () => filtersForOtherStates(identifier, [pubkey]);
  // The request waits for the stored states, and its filters are passed as a function, so they are
  // worked out after that wait and not before it.
  return from(storedStatesShown(identifier, [pubkey])).pipe(
    switchMap(() => resilientRequest(relayPool, gitIndexRelaysSetting.value, filters)),
    tap((event) => eventStore.add(event)),
    ignoreElements(),
  );
}

/**
 * A relay is listed under the first label that fits: one given by both the name record and the
 * address counts as a NIP-05 relay only. The first two groups are left out when empty, but the
 * index stays, since its setting may fill later.
 */
function searchGroups({ relayHints, nip05Relays }: RepositoryAddress): RelaySearchGroup[] {
  const named = normalizeRelayUrlList(nip05Relays);
  const hinted = without(normalizeRelayUrlList(relayHints), named);
  const indexRelays$ = gitIndexRelaysSetting.pipe(
    map((urls) => normalizeRelayUrlList(urls).filter((url) => !named.includes(url) && !hinted.includes(url))),
  );
  return [
    ...(named.length > 0 ? [{ label: "NIP-05 relays", relays$: of(named) }] : []),
    ...(hinted.length > 0 ? [{ label: "relay hints", relays$: of(hinted) }] : []),
    { label: "git index", relays$: indexRelays$ },
    { label: "fallback relays", relays$: extraRelaysSetting, deferred: true },
  ];
}

/**
 * The confirmed members and whom they name: where these publish, their acceptance may be waiting. Whom others name is
 * left out, or a removed person could send every visitor's browser to hundreds of relays.
 */
function peopleToReach({ confirmedMembers, discoveredAnnouncements }: RepositoryView): string[] {
  // If Ada is confirmed and names Dan, both are reached. If Cleo was removed, her announcement is
  // dropped here, with everybody it names.
  const own = discoveredAnnouncements.filter(({ pubkey }) => confirmedMembers.includes(pubkey));
  return unique([...confirmedMembers, ...own.flatMap(listedMemberPubkeys)]);
}

/** Brings into the groups what the repository declares, and where its people publish and read. */
function followRelaysOfPeople(
  repo$: Observable<RepositoryView | undefined>,
  repoRelayGroup: LiveRelayGroup,
  mailboxGroup: LiveRelayGroup,
): Observable<never> {
  const known$ = repo$.pipe(filter((repo) => repo !== undefined));
  const declared = known$.pipe(
    tap(({ relays }) => {
      // The repository's group has to grow first: the comparison that follows then finds relays
      // just declared and takes them out of the mailbox group.
      addRelayUrlsToGroup(repoRelayGroup, relays);
      const elsewhere = without(mailboxGroup.value, repoRelayGroup.value);
      // Removing is all that can have happened, so comparing the lengths is enough to see whether
      // there is anything to tell.
      if (elsewhere.length < mailboxGroup.value.length) mailboxGroup.next(elsewhere);
    }),
  );
  // Most changes of a repository leave its people as they are; without the comparison each would
  // load the relay lists again.
  const people$ = known$.pipe(map(peopleToReach), distinctUntilChanged(sameStringList));
  const loading = people$.pipe(
    switchMap(async (authors) => {
      // Relay lists can wait until the page is drawn. If the people change meanwhile, switchMap
      // drops the older list of authors.
      await pageDrawn();
      return authors;
    }),
    switchMap((authors) => {
      const relayLists = [{ kinds: [RELAY_LIST_KIND], authors: [...authors] }];
      const relays = [...lookupRelaysSetting.value, ...extraRelaysSetting.value];
      // Cache and relays are read side by side, and both deliver into the event store, where the
      // mailbox step below picks the lists up.
      return merge(
        loadCachedEvents(relayLists, eventStore),
        resilientRequest(relayPool, relays, relayLists).pipe(tap((event) => eventStore.add(event))),
      );
    }),
  );
  const mailboxes = people$.pipe(
    switchMap((pubkeys) => {
      // The store takes in relay lists for other reasons too, so only those of the people
      // concerned count.
      const relayListChanges = eventStore.insert$.pipe(
        filter((event) => event.kind === RELAY_LIST_KIND && pubkeys.includes(event.pubkey)),
      );
      const healthChanges = relayLiveness.unhealthy$.pipe(distinctUntilChanged(sameStringList));
      return merge(relayListChanges, healthChanges).pipe(
        tap(() => {
          // Each run starts over from the store and the present health of the relays, so it
          // doesn't matter which of the two changed.
          const unhealthy = new Set(relayLiveness.unhealthy);
          const lists = pubkeys.flatMap((pubkey) => {
            const relayList = eventStore.getReplaceable(RELAY_LIST_KIND, pubkey);
            // Somebody without a relay list adds nothing, and gets a turn when the list arrives.
            return relayList ? readMailboxes(relayList) : [];
          });
          // Where people publish is dealt with before where they read; the second round works on
          // the groups as the first left them.
          for (const use of ["outboxes", "inboxes"] as const) {
            // The relays stay separate for each person, so that coverage can be judged person by
            // person.
            const relaysOfEach = lists.map((mailboxes) =>
              mailboxes[use].filter((url) => !unhealthy.has(url)),
            );
            addMailboxCoverageRelays(relaysOfEach, mailboxGroup, repoRelayGroup);
          }
        }),
      );
    }),
  );
  // The three work only through the store and the groups. Their values are dropped, but an error
  // still reaches the subscriber.
  return merge(declared, loading, mailboxes).pipe(ignoreElements());
}
