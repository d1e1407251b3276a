import type { NostrEvent } from "applesauce-core/helpers/event";
import { BehaviorSubject, combineLatest, distinctUntilChanged, map, merge, Observable } from "rxjs";
import { DELETION_KIND, SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import { followIntoStore } from "@/nostr/read-before-write/follow-into-store";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";
import { watchWriterRelays, writerRelaysOf } from "@/nostr/read-before-write/writer-relays";
import { type LiveRelayGroup, observeRelayGroupUrls } from "@/nostr/repository-relay-group";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import {
  assessPublicationRelays,
  type SoftwarePublicationScope,
  softwarePublicationScope,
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

function watchScope(
  pubkey: string,
  repositoryRelays: LiveRelayGroup | undefined,
): Observable<SoftwarePublicationScope> {
  return combineLatest([watchWriterRelays(pubkey), observeRelayGroupUrls(repositoryRelays)]).pipe(
    map(([writer, groupRelays]) => softwarePublicationScope(writer, groupRelays)),
  );
}

/** Keeps somebody's applications current for as long as it is subscribed. */
export function watchPublicationPreflight(
  pubkey: string,
  repositoryRelays: LiveRelayGroup | undefined,
): Observable<SoftwarePublicationPreflight> {
  return new Observable((subscriber) => {
    const scope$ = new BehaviorSubject(softwarePublicationScope(writerRelaysOf(pubkey), []));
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
      executeApplication: (appId, expectedEventId, write) =>
        replaceEvent({
          address: { kind: SOFTWARE_APPLICATION_KIND, pubkey, identifier: appId },
          expected: {
            id: expectedEventId,
            otherwise:
              expectedEventId === null
                ? "This account already has a software application with that ID."
                : "This software application changed after you began editing. Review the latest version and try again.",
          },
          enough: () => waitForPublicationReadiness(scope$, progress),
          make: write,
        }),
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
      const { met, possible } = assessPublicationRelays(scope$.value, progress);
      return met || !possible;
    }),
    distinctUntilChanged(),
  );
}
