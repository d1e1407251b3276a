import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { Filter } from "applesauce-core/helpers/filter";
import { combineLatest, distinctUntilChanged, from, map, type Observable, of, switchMap } from "rxjs";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { decodeRepoCoordinate, type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_RESULT_KINDS,
  CI_SERVICE_CONTROL_KIND,
  CI_SERVICE_REQUEST_KIND,
  PROFILE_KIND,
  RELAY_LIST_KIND,
} from "@/events/event-kinds";
import { tagValues } from "@/events/tag-values";
import { pageDrawn } from "@/lib/page-drawn";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { eventStore } from "@/nostr/event-store";
import { alsoWherePublished, MAILBOX_RELAYS_PER_GROUP, watchOutboxes } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import { observeRelayGroupUrls, RepoRelayGroupModel } from "@/nostr/repository-relay-group";
import type { AdditiveFilterChunk } from "@/nostr/subscriptions/filter-chunks";
import { readGrowingQuery } from "@/nostr/subscriptions/growing-subscription";
import { type ReadOptions, readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { type ChunkedQuery, getChunkedQuery, getSharedQuery } from "@/nostr/subscriptions/shared-query";
import { watchAnswers } from "@/nostr/watch-stored-events";
import { ciEventSink } from "./expired-ci-records";

// The questions that several CI screens ask relays, each asked once for all of them. The answers go into the event
// store; the streams tell how far the relays have been read.

type Relays = readonly string[];
type Coordinates = readonly RepoCoordinate[];
type Pubkeys = readonly string[];
type Reading$ = Observable<Reading>;

/** What tells who a CI service is and what it can do. */
const CI_IDENTITY_EVENT_KINDS = [
  PROFILE_KIND,
  RELAY_LIST_KIND,
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_REQUEST_READINESS_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
];
const SERVICE_CONTROL_KINDS = [CI_SERVICE_REQUEST_KIND, CI_SERVICE_CONTROL_KIND];

function listed(relays$: Observable<Iterable<string>>): Observable<Relays> {
  return relays$.pipe(map(sortedUnique), distinctUntilChanged(sameStringList));
}

export function watchIndexRelays(): Observable<Relays> {
  return listed(gitIndexRelaysSetting);
}

export function watchLookupAndIndexRelays(): Observable<Relays> {
  const both = combineLatest([lookupRelaysSetting, gitIndexRelaysSetting]);
  return listed(both.pipe(map((lists) => lists.flat())));
}

/** The relays that the repository's owner announces; none for what is no repository. */
function watchRepositoryRelays(coordinate: RepoCoordinate | undefined): Observable<Relays> {
  const repository = decodeRepoCoordinate(coordinate);
  if (!repository) return of([]);
  const group$ = eventStore.model(RepoRelayGroupModel, repository.pubkey, repository.identifier);
  return listed(group$.pipe(switchMap(observeRelayGroupUrls)));
}

const identityQueries = new Map<string, Reading$>();

/** Who a CI service says it is: profile, relays, advertisements. */
export function watchCiIdentityEvents(pubkey: string): Reading$ {
  return getSharedQuery(identityQueries, pubkey, () => {
    const initial = [chunk(pubkey, { kinds: CI_IDENTITY_EVENT_KINDS, authors: [pubkey] })];
    return readGrowingQuery(relayPool, watchLookupAndIndexRelays(), { initial }, ciEventSink);
  });
}

function chunk(key: string, ...filters: Filter[]): AdditiveFilterChunk {
  return { key, filters, deltaSafe: true };
}

const availabilityQueries = new Map<string, ChunkedQuery>();

/** Which coordinators there are, and which of them would serve these repositories or those of these people. */
export function loadCoordinatorAvailabilityEvents(coordinates: Coordinates, pubkeys: Pubkeys): Reading$ {
  const repositories = sortedUnique(coordinates);
  const readiness = { kinds: [CI_REQUEST_READINESS_KIND] };
  return getChunkedQuery(
    availabilityQueries,
    repositories[0] ?? "",
    watchIndexRelays,
    [
      chunk("advertisements", { kinds: [CI_COORDINATOR_ADVERTISEMENT_KIND] }),
      ...repositories.map((coordinate) => chunk(`a:${coordinate}`, { ...readiness, "#a": [coordinate] })),
      ...sortedUnique(pubkeys).map((pubkey) => chunk(`p:${pubkey}`, { ...readiness, "#p": [pubkey] })),
    ],
    ciEventSink,
  );
}

const statusQueries = new Map<string, ChunkedQuery>();

/** Which coordinators act for the repository, and what its maintainers asked of them. */
export function loadCoordinatorStatusAndControlEvents(
  coordinates: Coordinates,
  selectedCoordinate: RepoCoordinate | undefined,
  maintainers: Pubkeys,
): Reading$ {
  const repositories = sortedUnique(coordinates);
  const place = selectedCoordinate ?? repositories[0];
  const statuses = repositories.map((coordinate) =>
    chunk(`status:${coordinate}`, { kinds: [CI_REPOSITORY_STATUS_KIND], "#a": [coordinate] }),
  );
  const controls = sortedUnique(maintainers).map((maintainer) => ({
    ...chunk(`control:${maintainer} ${repositories}`, serviceControlsOf(repositories, [maintainer])),
    allPages: true, // a request from long ago may still hold
  }));
  const here$ = getChunkedQuery(
    statusQueries,
    place ?? "",
    () => watchRepositoryRelays(place),
    [...statuses, ...controls],
    ciEventSink,
  );
  return alsoFromPublishers(here$, repositories, maintainers);
}

const publisherQueries = new Map<string, Reading$>();

function alsoFromPublishers(here$: Reading$, coordinates: Coordinates, maintainers: Pubkeys): Reading$ {
  if (coordinates.some(isPrivateCoordinate)) return here$;
  const owners = repositoryOwners(coordinates);
  const filters = [serviceControlsOf(coordinates, maintainers)];
  const elsewhere$ = getSharedQuery(publisherQueries, keyOf(coordinates, maintainers), () =>
    readFromRelays(relayPool, watchOutboxes(owners, MAILBOX_RELAYS_PER_GROUP), filters, ciEventSink, {
      paginate: true,
    }),
  );
  return alsoWherePublished(here$, elsewhere$, owners);
}

function serviceControlsOf(coordinates: Coordinates, maintainers: Pubkeys): Filter {
  return { kinds: SERVICE_CONTROL_KINDS, authors: [...maintainers], "#a": [...coordinates] };
}

const outcomeQueries = new Map<string, ChunkedQuery>();

/**
 * The repository's runs, their jobs and results. Relays give the newest only, which any stranger may fill: what the given
 * services ran is asked for besides.
 */
export function loadRepositoryCiEvents(
  coordinates: Coordinates,
  selectedCoordinate: RepoCoordinate | undefined,
  services: Pubkeys = [],
): Reading$ {
  const repositories = sortedUnique(coordinates);
  const place = selectedCoordinate ?? repositories[0];
  // A filter for each kind: relays cut long answers short, and jobs would leave no room for the runs.
  const outcomes = repositories.map((coordinate) =>
    chunk(`a:${coordinate}`, ...CI_RESULT_KINDS.map((kind) => ({ kinds: [kind], "#a": [coordinate] }))),
  );
  const ofServices = sortedUnique(services).flatMap((service) =>
    repositories.map((coordinate) =>
      chunk(
        `by:${service} ${coordinate}`,
        ...CI_RESULT_KINDS.map((kind) => ({ kinds: [kind], authors: [service], "#a": [coordinate] })),
      ),
    ),
  );
  return getChunkedQuery(
    outcomeQueries,
    place ?? "",
    () => watchRepositoryRelays(place),
    [...outcomes, ...ofServices],
    ciEventSink,
  );
}

/** Lists of a thousand people are too long to be kept as keys. */
function keyOf(...lists: (readonly string[])[]): string {
  return bytesToHex(sha256(utf8ToBytes(JSON.stringify(lists.map(sortedUnique)))));
}

const controlQueries = new Map<string, Reading$>();

/** Whom the maintainers asked to run CI for their repository, on all relays it names. */
export function loadServiceControls(
  coordinates: Coordinates,
  maintainers: Pubkeys,
  relays: Relays,
): Reading$ {
  const filters = [serviceControlsOf(coordinates, maintainers)];
  const here$ = getSharedQuery(controlQueries, keyOf(coordinates, maintainers, relays), () =>
    readFromRelays(relayPool, relays, filters, ciEventSink, { paginate: true }),
  );
  return alsoFromPublishers(here$, coordinates, maintainers);
}

/** Relays refuse requests that are too long; so many pubkeys or coordinates make some 40 KB. */
const LONGEST_LIST = 500;

/** Asks with a list that may be too long for one request. Nothing is asked for an empty list. */
export function queryWithLongList(
  relays: Relays,
  list: readonly string[],
  filterOf: (part: string[]) => Filter,
  options: ReadOptions = { paginate: true },
): Reading$ {
  if (list.length === 0) return of("read");
  const queries = slicesOf(sortedUnique(list), LONGEST_LIST).map((part) =>
    readFromRelays(relayPool, relays, [filterOf(part)], ciEventSink, options),
  );
  return combineLatest(queries).pipe(map(combineReadings));
}

/**
 * Every signer who joins makes another question about all of them. Relays take some twenty on a connection: the one
 * before must not stay open for long, or a stranger with many keys has them refuse the next.
 */
const SIGNER_QUERY_KEPT_MS = 1_000;

const networkQueries = new Map<string, Reading$>();

/**
 * Which of the maintainers asked CI services for something, and what these have done for the repositories. Anybody may sign
 * thousands of results for any repository: only those of services that somebody asked are read, and the newest are enough.
 */
export function loadIdentityNetwork(
  identities: Pubkeys,
  maintainers: Pubkeys,
  coordinates: Coordinates,
  relays: Relays,
): Reading$ {
  const signers = new Set(maintainers);
  const readAbout = (services: string[]) => {
    // Whoever reads the requests looks for the repositories themselves: another long list would make many queries.
    const requests = { kinds: [CI_REQUEST_KIND, ...SERVICE_CONTROL_KINDS], "#p": services };
    const reading$ = queryWithLongList(relays, maintainers, (part) => ({ ...requests, authors: part }));
    return watchAnswers(eventStore, [requests], reading$).pipe(
      map(({ events, reading }) => {
        const asked = events.flatMap((event) => (signers.has(event.pubkey) ? tagValues(event, "p") : []));
        return { reading, asked: reading === "loading" ? [] : sortedUnique(asked) };
      }),
      distinctUntilChanged((a, b) => a.reading === b.reading && sameStringList(a.asked, b.asked)),
      switchMap(({ reading, asked }) =>
        asked.length === 0
          ? of(reading)
          : readResults(asked).pipe(map((results) => combineReadings([reading, results]))),
      ),
    );
  };
  const readResults = (authors: string[]) =>
    queryWithLongList(relays, coordinates, (part) => ({ kinds: CI_RESULT_KINDS, authors, "#a": part }), {
      paginate: false,
    });
  const readNetwork = () =>
    combineLatest(slicesOf(sortedUnique(identities), LONGEST_LIST).map(readAbout)).pipe(map(combineReadings));
  const key = keyOf(identities, maintainers, coordinates, relays);
  return getSharedQuery(networkQueries, key, readNetwork, SIGNER_QUERY_KEPT_MS);
}

const profileQueries = new Map<string, Reading$>();

/** What the signers of a page say of themselves; asked for once the page stands. */
export function loadSignerProfiles(pubkeys: Pubkeys): Reading$ {
  const readProfiles = () =>
    from(pageDrawn()).pipe(
      switchMap(() => watchLookupAndIndexRelays()),
      switchMap((relays) =>
        queryWithLongList(relays, pubkeys, (authors) => ({ kinds: [PROFILE_KIND], authors })),
      ),
    );
  return getSharedQuery(profileQueries, keyOf(pubkeys), readProfiles, SIGNER_QUERY_KEPT_MS);
}
