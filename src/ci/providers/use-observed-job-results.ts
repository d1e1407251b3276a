/*
 * Follows the CI job results that one pubkey has signed and hands them to a component along with
 * how far the reading has come. The relay query fills the event store, while the list comes from a
 * timeline of that store, so results put there by other code count too. A change of mailboxes or
 * of the index relay setting moves the query to the new relays without touching the timeline.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { combineLatest, distinctUntilChanged, map, type Observable, startWith, switchMap } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import { CiJobResult } from "@/events/ci/workflow-records";
import { CI_JOB_RESULT_KIND } from "@/events/event-kinds";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList, sortedSetKey } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchOutboxes } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { combineReadings, type Reading } from "@/nostr/subscriptions/relay-progress";
import { watchCiIdentityEvents } from "../ci-relay-queries";

const JOB_HISTORY_LIMIT = 100;

export interface ObservedJobResults {
  /** Newest first. */
  jobs: readonly CiJobResult[];
  reading: Reading;
}

const NOTHING_YET: ObservedJobResults = { jobs: [], reading: "loading" };

/** The jobs that a key has signed results of, as far as the hinted relays, its own and the index relays know. */
export function useObservedJobResults(pubkey: string, relayHints: readonly string[]): ObservedJobResults {
  return use$(() => watchJobResults(pubkey, relayHints), [pubkey, sortedSetKey(relayHints)]) ?? NOTHING_YET;
}

/** Where there may be something about the provider's jobs. */
export function watchProviderRelays(
  pubkey: string,
  relayHints: readonly string[],
): Observable<readonly string[]> {
  // An equal list must not pass, or switchMap in watchJobResults would drop a running query and
  // begin it again.
  return combineLatest([watchOutboxes([pubkey]), gitIndexRelaysSetting]).pipe(
    map(([outboxes, indexRelays]) => uniqueWebSocketRelayUrls([...relayHints, ...outboxes, ...indexRelays])),
    distinctUntilChanged(sameStringList),
  );
}

function watchJobResults(pubkey: string, relayHints: readonly string[]): Observable<ObservedJobResults> {
  const query$ = watchProviderRelays(pubkey, relayHints).pipe(
    switchMap((relays) => {
      const filter = { kinds: [CI_JOB_RESULT_KIND], authors: [pubkey], limit: JOB_HISTORY_LIMIT };
      return readFromRelays(relayPool, relays, [filter], eventStore);
    }),
  );
  // The limit in the filter holds per relay, so two relays may bring 200 different results; the
  // slice cuts the merged timeline to its first 100.
  const jobs$ = eventStore
    .timeline({ kinds: [CI_JOB_RESULT_KIND], authors: [pubkey] })
    .pipe(map((events) => events.slice(0, JOB_HISTORY_LIMIT).map((event) => new CiJobResult(event))));
  // combineLatest gives nothing until all its sources have, so the query begins with "loading":
  // stored jobs needn't wait for the relay list.
  return combineLatest([
    jobs$,
    watchCiIdentityEvents(pubkey),
    query$.pipe(startWith<Reading>("loading")),
  ]).pipe(map(([jobs, ...readings]) => ({ jobs, reading: combineReadings(readings) })));
}
