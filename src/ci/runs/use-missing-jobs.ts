import { useEffect } from "react";
import { catchError, EMPTY, merge } from "rxjs";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import { isHex64 } from "@/lib/identifier-patterns";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { eventLoader } from "@/nostr/loaders/event-loaders";
import { useRepoContext } from "@/repo/repo-context";

/**
 * Relays tell of the newest jobs only. Those of an older run are looked up once somebody opens it: on the repository's
 * own relays, since a stranger's run may name hundreds of others.
 */
export function useMissingJobs(run: CiRunGroup): void {
  const { repo } = useRepoContext();
  const references = outcomeOf(run)?.jobRefs;
  useEffect(() => {
    const ids = (references ?? []).map(({ eventId }) => eventId.toLowerCase());
    const missing = ids.filter((id) => isHex64(id) && !eventStore.hasEvent(id));
    const relays = uniqueWebSocketRelayUrls(repo.relays);
    const loading = merge(
      ...missing.map((id) => eventLoader({ id, relays }).pipe(catchError(() => EMPTY))),
    ).subscribe();
    return () => loading.unsubscribe();
  }, [references, repo.relays]);
}
