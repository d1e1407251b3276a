import type { NostrEvent } from "applesauce-core/helpers/event";
import { concatMap, filter, firstValueFrom, type Observable, takeUntil, timer } from "rxjs";
import {
  publicationPendingRefusal,
  RepositoryMembershipMutationRefusal,
  refuseMembershipMutation,
} from "@/events/authority/membership-refusal";
import type { RepositoryState } from "@/events/repository/state-event";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { unique } from "@/lib/sets";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { queryRelaysUntilDeadline } from "./relay-view";

const COMMIT_PROBE_LIMIT_MS = 15_000;

/** Refuses a change after which some signed branch or tag could be fetched from nowhere. */
export async function probeStateCommitsAvailable(
  state: RepositoryState | null | undefined,
  openServers: (signal: AbortSignal) => Promise<GitServerPool | undefined>,
): Promise<void> {
  if (!state?.hasRefs) return;
  const signal = AbortSignal.timeout(COMMIT_PROBE_LIMIT_MS);
  let problem: string | undefined;
  let pool: GitServerPool | undefined;
  try {
    pool = await openServers(signal);
    if (!pool)
      refuseMembershipMutation(
        "unavailable_git_object",
        `Repository state ${state.event.id} has refs but no announced clone URL can supply them. Add or repair a clone URL before retrying. No repository update was published.`,
      );
    const ids = unique(state.refs.map(({ commitId }) => commitId));
    const found = await pool.probeCommitsOnNetwork(ids, signal);
    for (const id of ids) {
      // Some states name the tag itself.
      if (problem || found.has(id.toLowerCase()) || (await pool.getTaggedObject(id))) continue;
      problem = signal.aborted ? "the servers took too long" : `commit ${id} is unavailable`;
    }
  } catch (error) {
    if (error instanceof RepositoryMembershipMutationRefusal) throw error;
    problem = error instanceof Error ? error.message : String(error);
  } finally {
    pool?.dispose();
  }
  if (problem)
    refuseMembershipMutation(
      "unavailable_git_object",
      `Repository state objects could not be fetched (${problem}). Ensure an announced Git server has every signed state commit, then retry. No repository update was published.`,
    );
}

/** The event as one of the relays that take it gives it back: an acknowledgement alone proves little. */
export async function readBackPublishedAnnouncement(
  event: NostrEvent,
  taking$: Observable<string>,
  deadline: number,
): Promise<NostrEvent> {
  const filters = [{ ids: [event.id], authors: [event.pubkey], kinds: [event.kind] }];
  let isAcknowledged = false;
  const readBack$ = taking$.pipe(
    concatMap(async (relayUrl) => {
      isAcknowledged = true;
      const limit = Math.min(deadline, Date.now() + PATIENCE_MS);
      const label = "Published replacement verification";
      const events = await queryRelaysUntilDeadline([relayUrl], filters, limit, label).catch(() => []);
      return events.find(({ id }) => id === event.id);
    }),
    filter((found) => found !== undefined),
    takeUntil(timer(new Date(deadline))),
  );
  const found = await firstValueFrom(readBack$, { defaultValue: undefined });
  if (found) return found;
  throw publicationPendingRefusal(
    isAcknowledged
      ? "No acknowledged repository or index relay returned the exact replacement before the verification deadline."
      : "No designated repository or index relay acknowledged the signed replacement before the publication deadline.",
  );
}
