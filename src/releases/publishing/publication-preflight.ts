import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  map,
  merge,
  Observable,
  startWith,
} from "rxjs";
import { ZAPSTORE_RELAY } from "@/device/built-in-services";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { DELETION_KIND, SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/current-replaceable";
import { watchOutboxRelays } from "@/nostr/loaders/find-mailboxes";
import { followIntoStore } from "@/nostr/read-before-write/follow-into-store";
import { identityCoverage } from "@/nostr/read-before-write/own-lists-read-progress";
import { mailboxDiscoveryStatus } from "@/nostr/read-before-write/relay-readiness";
import { type LiveRelayGroup, observeRelayGroupUrls } from "@/nostr/repository-relay-group";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import {
  assessSoftwarePublicationCoverage,
  type SoftwarePublicationScope,
  waitForPublicationReadiness,
} from "./publication-readiness";

/** What must be known of somebody's software before more of it is published: a new event may replace an old one. */
export interface SoftwarePublicationPreflight {
  readonly pubkey: string;
  readonly scope$: BehaviorSubject<SoftwarePublicationScope>;
  readonly progress: RelayProgress;
  /**
   * Writes an application, or what rests on it, once its latest version is known and is the one that the person saw;
   * null when there was none. The write is given that version.
   */
  readonly executeApplication: <Result>(
    appId: string,
    expectedEventId: string | null,
    write: (current: NostrEvent | undefined) => Promise<Result>,
  ) => Promise<Result>;
}

const UNKNOWN_SCOPE: SoftwarePublicationScope = {
  outboxes: [],
  fallbacks: [],
  distributionRelays: [],
  relays: [],
  mailboxDiscovery: "checking",
};

function watchScope(pubkey: string, repositoryRelays: LiveRelayGroup | undefined) {
  return combineLatest([
    watchOutboxRelays(eventStore, pubkey),
    extraRelaysSetting,
    lookupRelaysSetting,
    observeRelayGroupUrls(repositoryRelays),
    identityCoverage.changes$.pipe(startWith(undefined)),
  ]).pipe(
    map(([relayList, fallbackRelays, lookupRelays, groupRelays]): SoftwarePublicationScope => {
      const outboxes = sortedRelayUrlSet(relayList ?? []);
      const others = (relays: readonly string[]) =>
        sortedRelayUrlSet(relays).filter((relay) => !outboxes.includes(relay));
      const distributionRelays = others([...fallbackRelays, ...groupRelays, ZAPSTORE_RELAY]);
      return {
        outboxes,
        fallbacks: others(fallbackRelays),
        distributionRelays,
        relays: sortedRelayUrlSet([...outboxes, ...distributionRelays]),
        mailboxDiscovery: mailboxDiscoveryStatus(
          identityCoverage.get(pubkey),
          lookupRelays,
          relayList !== undefined,
        ),
      };
    }),
    distinctUntilChanged(
      (a, b) =>
        a.mailboxDiscovery === b.mailboxDiscovery &&
        sameStringList(a.outboxes, b.outboxes) &&
        sameStringList(a.fallbacks, b.fallbacks) &&
        sameStringList(a.distributionRelays, b.distributionRelays),
    ),
  );
}

/** Keeps somebody's applications current for as long as it is subscribed. */
export function watchPublicationPreflight(
  pubkey: string,
  repositoryRelays: LiveRelayGroup | undefined,
): Observable<SoftwarePublicationPreflight> {
  return new Observable((subscriber) => {
    const scope$ = new BehaviorSubject(UNKNOWN_SCOPE);
    subscriber.add(watchScope(pubkey, repositoryRelays).subscribe(scope$));
    const progress = new RelayProgress();
    subscriber.add(() => progress.end());
    subscriber.add(
      followIntoStore(
        scope$.pipe(map(({ relays }) => relays)),
        [SOFTWARE_APPLICATION_KIND, DELETION_KIND].map((kind) => ({ kinds: [kind], authors: [pubkey] })),
        progress,
        (error) => console.error("[releases] no longer following the applications:", error),
      ),
    );
    subscriber.next({
      pubkey,
      scope$,
      progress,
      async executeApplication(appId, expectedEventId, write) {
        await waitForPublicationReadiness(scope$, progress);
        await fetchReplaceableIfMissing(SOFTWARE_APPLICATION_KIND, pubkey, appId);
        const current = eventStore.getReplaceable(SOFTWARE_APPLICATION_KIND, pubkey, appId);
        if ((current?.id ?? null) === expectedEventId) return write(current);
        throw new Error(
          expectedEventId === null
            ? "This account already has a software application with that ID."
            : "This software application changed after you began editing. Review the latest version and try again.",
        );
      },
    });
  });
}

/** Whether it is known what somebody has published, or at least that more won't be known. */
export function watchPreflightSettled({
  scope$,
  progress,
}: SoftwarePublicationPreflight): Observable<boolean> {
  return merge(scope$, progress.changes$).pipe(
    map(() => {
      const { met, possible } = assessSoftwarePublicationCoverage(scope$.value, progress);
      return met || !possible;
    }),
    distinctUntilChanged(),
  );
}
