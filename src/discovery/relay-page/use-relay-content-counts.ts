import type { Filter } from "applesauce-core/helpers/filter";
import { use$ } from "applesauce-react/hooks/use-$";
import { catchError, combineLatest, defaultIfEmpty, map, type Observable, of, timeout } from "rxjs";
import { ISSUE_KIND, PATCH_KIND, PR_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { relayPool } from "@/nostr/relay-pool";

/** Each number, or null when the relay didn't tell it. */
export interface RelayContentCounts {
  readonly repositories: number | null;
  readonly issues: number | null;
  readonly pullRequests: number | null;
}

const ANSWER_WAIT_MS = 10_000;

/** How many events a relay has for the filter; null when it can't or won't say. */
function countRelayEvents(relayUrl: string, filter: Filter): Observable<number | null> {
  const relay = relayPool.relay(relayUrl);
  relay.connectNow();
  return relay.count(filter).pipe(
    map(({ count }) => (Number.isSafeInteger(count) && count >= 0 ? count : null)),
    defaultIfEmpty(null),
    timeout(ANSWER_WAIT_MS), // it may be out of reach, or wait for somebody to sign in
    catchError(() => of(null)),
  );
}

/** Undefined until the relay has answered all of it. Another key asks again. */
export function useRelayContentCounts(relayUrl: string, retryKey: number): RelayContentCounts | undefined {
  return use$(
    () =>
      combineLatest({
        repositories: countRelayEvents(relayUrl, { kinds: [REPO_ANNOUNCEMENT_KIND] }),
        issues: countRelayEvents(relayUrl, { kinds: [ISSUE_KIND] }),
        pullRequests: countRelayEvents(relayUrl, { kinds: [PATCH_KIND, PR_KIND] }),
      }),
    [relayUrl, retryKey],
  );
}
