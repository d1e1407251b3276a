/*
 * Gathers what a coordinator's own page shows from the CI record store and from three relay
 * queries that build on each other. The identity query comes first, then the coordinator's
 * outboxes are asked for its records, and the relays of the repositories it is ready for are asked
 * for its claims. The queries fill the stores, and the overview is computed from what is stored,
 * so it grows as answers arrive. Claims count only if they were seen on a fitting relay, and are
 * split into active and historical by expiration.
 */
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { useMemo } from "react";
import { combineLatest, filter, interval, map, merge, type Observable, of, startWith } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  type CiCoordinatorAdvertisement,
  type CiRepositoryStatus,
  type CiRequestReadinessList,
  readCoordinatorAdvertisements,
  readRepositoryStatuses,
  readRequestReadinessLists,
} from "@/events/ci/coordinator-records";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_REPOSITORY_STATUS_KIND,
  CI_REQUEST_READINESS_KIND,
  RELAY_LIST_KIND,
} from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { calmly } from "@/lib/calmly";
import { compareEventsByTime, unixNow } from "@/lib/newest-first";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sortedSetKey, unique } from "@/lib/sets";
import { watchOutboxes } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import { queryWithLongList, watchCiIdentityEvents } from "../ci-relay-queries";
import { ciEventSink, ciRecordStore } from "../expired-ci-records";
import { mostNamedRelays } from "../most-named-relays";
import { useStreamOf } from "../use-stream-of";
import { useReadinessTargetRepositories } from "./readiness-targets";
import { watchLastRecord } from "./use-advertisement";
import { COORDINATOR_REFRESH_INTERVAL_MS } from "./use-coordinator-state";

/** A coordinator as its own page shows it. */
export interface CoordinatorOverview {
  /** Its last word, though it may have expired. */
  readonly advertisement: CiCoordinatorAdvertisement | undefined;
  readonly readiness: CiRequestReadinessList | undefined;
  /** The repositories that it is acting for now, newest first. */
  readonly activeStatuses: readonly CiRepositoryStatus[];
  /** Those that it was acting for. */
  readonly historicalStatuses: readonly CiRepositoryStatus[];
  /**
   * Empty both for a relay list without outboxes and for a missing one; `hasRelayList` tells the
   * two apart.
   */
  readonly outboxes: readonly string[];
  readonly inboxes: readonly string[];
  readonly hasRelayList: boolean;
  /** What its readiness list stands for; undefined when that is nothing, or isn't known yet. */
  readonly targetedRepositories: readonly RepositoryView[] | undefined;
  /**
   * Covers the identity, outbox and repository queries together, so the lists above may still grow
   * until it has settled.
   */
  readonly reading: Reading;
}

/**
 * One shared array, because `outboxes` is a dependency of the memo below: a new empty array in
 * each render would have the overview computed anew each time.
 */
const NO_NAMES: readonly never[] = [];

export function useCoordinatorOverview(pubkey: string | undefined): CoordinatorOverview | undefined {
  const records = useStreamOf(pubkey, () => watchOwnRecords(pubkey ?? ""));
  const { advertisement, readiness } = records ?? {};
  const identity = useStreamOf(pubkey, () => watchCiIdentityEvents(pubkey ?? "")) ?? "loading";

  const relayList = useReplaceableEvent(RELAY_LIST_KIND, pubkey);
  const mailboxes = useMemo(() => relayList && readMailboxes(relayList), [relayList]);
  const outboxes = mailboxes?.outboxes ?? NO_NAMES;
  // Waits for the identity query, as the relay list may still be on its way. If the outboxes
  // change later, the key changes with them and the query starts over.
  const outbox = useReading(pubkey, identity !== "loading" && outboxes, () =>
    readFromRelays(
      relayPool,
      watchOutboxes([pubkey ?? ""]),
      [{ kinds: OWN_KINDS, authors: [pubkey ?? ""] }],
      ciEventSink,
      {
        paginate: true,
      },
    ),
  );

  const targetedPubkeys = readiness?.repositoryPubkeys ?? NO_NAMES;
  const targetedCoordinates = readiness?.repositoryCoordinates ?? NO_NAMES;
  const targets = useReadinessTargetRepositories(targetedPubkeys, targetedCoordinates);
  // Needed because undefined targets have two meanings: the list names nobody, or its repositories
  // are still being looked for.
  const namesTargets = targetedPubkeys.length + targetedCoordinates.length > 0;
  const { relays, coordinates } = useMemo(
    () => ({
      relays: mostNamedRelays(targets ?? []),
      coordinates: unique((targets ?? []).flatMap((target) => target.confirmedMaintainerCoordinates)),
    }),
    [targets],
  );
  // A coordinator that names no targets counts as known, too. Relays and coordinates are then
  // empty, and the reading is "read" at once instead of staying at "loading".
  const areTargetsKnown = identity !== "loading" && (!namesTargets || targets !== undefined);
  const status = useReading(pubkey, areTargetsKnown && [...relays, ...coordinates], () =>
    queryWithLongList(relays, coordinates, (part) => ({
      kinds: [CI_REPOSITORY_STATUS_KIND],
      authors: [pubkey ?? ""],
      "#a": part,
    })),
  );

  // Each tick brings a new object, even within the same second, and that is what makes the memo
  // below read the store again.
  const looked = useStreamOf(pubkey, () => watchStatuses(pubkey ?? ""));
  return useMemo(() => {
    // Undefined until the streams for advertisement and readiness have both emitted; after that,
    // missing records no longer hold the overview back.
    if (pubkey === undefined || !records || !looked) return undefined;
    // Read here, so that what the relays sent is there once they have told all.
    const statuses = storedStatuses(pubkey).filter(standingInPlace(outboxes, targets ?? []));
    // A record that expires at the very second of the look counts as expired.
    const isLive = ({ expiration }: { expiration: number }) => expiration > looked.at;
    // Both have to hold: a claim good for another 200 seconds is still history if the
    // advertisement ended before. Since the second list takes whatever fails this test, each claim
    // is in exactly one of them.
    const isActive = (record: CiRepositoryStatus) =>
      advertisement !== undefined && isLive(advertisement) && isLive(record);
    return {
      advertisement,
      readiness,
      activeStatuses: statuses.filter(isActive),
      historicalStatuses: statuses.filter((record) => !isActive(record)),
      outboxes,
      inboxes: mailboxes?.inboxes ?? NO_NAMES,
      hasRelayList: mailboxes !== undefined,
      targetedRepositories: targets,
      reading: combineReadings([identity, outbox, status]),
    };
  }, [
    pubkey,
    records,
    advertisement,
    readiness,
    looked,
    outboxes,
    mailboxes,
    targets,
    identity,
    outbox,
    status,
  ]);
}

/**
 * Repository statuses are asked for here as well, so claims on the coordinator's own relays are
 * found even if it has no readiness list.
 */
const OWN_KINDS = [CI_COORDINATOR_ADVERTISEMENT_KIND, CI_REQUEST_READINESS_KIND, CI_REPOSITORY_STATUS_KIND];

/** How far a query about somebody has been read. It begins anew when what it rests on changes. */
function useReading(
  pubkey: string | undefined,
  basis: readonly string[] | false,
  ask: () => Observable<Reading>,
): Reading {
  // False as a basis means that it isn't known yet whom to ask, so there is no key and the result
  // stays "loading". Sorting makes the key independent of the order of the basis.
  const key = pubkey !== undefined && basis ? `${pubkey} ${sortedSetKey(basis)}` : undefined;
  // An empty basis is known and leaves nobody to ask, so it counts as read without a query.
  const reading = useStreamOf(key, () => (basis && basis.length > 0 ? ask() : of<Reading>("read")));
  return reading ?? "loading";
}

function watchOwnRecords(pubkey: string) {
  return combineLatest({
    advertisement: watchLastRecord(pubkey, CI_COORDINATOR_ADVERTISEMENT_KIND, readCoordinatorAdvertisements),
    readiness: watchLastRecord(pubkey, CI_REQUEST_READINESS_KIND, readRequestReadinessLists),
  });
}

/** All it ever claimed to act for, newest first. */
function storedStatuses(pubkey: string): CiRepositoryStatus[] {
  // Expired claims are wanted as well, since they make up the history.
  const events = ciRecordStore.getByFilters({ kinds: [CI_REPOSITORY_STATUS_KIND], authors: [pubkey] });
  return readRepositoryStatuses(events).sort((a, b) => compareEventsByTime(b.event, a.event));
}

/** When to look at the claims: as they come, when another relay has them, too, and as they expire. */
function watchStatuses(pubkey: string): Observable<{ at: number }> {
  const changes$ = merge(ciRecordStore.insert$, ciRecordStore.update$, ciRecordStore.remove$).pipe(
    filter((event) => event.pubkey === pubkey && event.kind === CI_REPOSITORY_STATUS_KIND),
    calmly(100),
  );
  // No store event marks the moment at which a claim expires, so the interval moves the time on.
  // The start value gives the first look at once; without it the page would stay empty until a
  // change or the first tick.
  return merge(changes$, interval(COORDINATOR_REFRESH_INTERVAL_MS)).pipe(
    startWith(undefined),
    map(() => ({ at: unixNow() })),
  );
}

/** Tells the claims that stand where they belong: on the coordinator's own relays, or on those of the repository. */
function standingInPlace(
  outboxes: readonly string[],
  targets: readonly RepositoryView[],
): (status: CiRepositoryStatus) => boolean {
  // Relay addresses are normalized on both sides, because they are compared as plain strings.
  const own = new Set(normalizeRelayUrlList(outboxes));
  // Leads from any maintainer's coordinate to its repository, so a claim is matched whichever of
  // them it names.
  const targetOf = new Map(
    targets.flatMap((target) =>
      target.confirmedMaintainerCoordinates.map((coordinate) => [coordinate, target] as const),
    ),
  );
  return ({ event, repositoryCoordinates }) => {
    // A claim with no recorded relay gives an empty list here and passes neither test.
    const seenOn = normalizeRelayUrlList(getSeenRelays(event) ?? []);
    if (seenOn.some((relay) => own.has(relay))) return true;
    // One fitting coordinate is enough. A coordinate outside the targets has no relays to compare
    // with, so such a claim counts only if it was seen on the coordinator's own relays.
    return repositoryCoordinates.some((coordinate) => {
      const relays = normalizeRelayUrlList(targetOf.get(coordinate)?.relays ?? []);
      return seenOn.some((relay) => relays.includes(relay));
    });
  };
}
