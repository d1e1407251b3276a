import type { NostrEvent } from "applesauce-core/helpers/event";
import { concatMap, filter, firstValueFrom, type Observable, takeUntil, timer } from "rxjs";
import {
  publicationPendingRefusal,
  RepositoryMembershipMutationRefusal,
  refuseMembershipMutation,
} from "@/events/authority/membership-refusal";
import type { PlacedRef } from "@/events/repository/state-event";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { shortRefName } from "@/lib/ref-name";
import { unique } from "@/lib/sets";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { queryRelaysUntilDeadline } from "./relay-view";

const COMMIT_PROBE_LIMIT_MS = 15_000;

/** Refuses a change after which some signed branch or tag could be fetched from nowhere. */
export async function probeStateCommitsAvailable(
  state: { readonly refs: readonly PlacedRef[] } | undefined,
  cloneUrls: readonly string[],
  openServers: OpenServers,
  /** Somebody takes git servers off the list, which still have all of it. */
  isMove = false,
): Promise<void> {
  if (!state?.refs.length) return;
  const signal = AbortSignal.timeout(COMMIT_PROBE_LIMIT_MS);
  let problem: string | undefined;
  let pool: GitServerPool | undefined;
  try {
    pool = await openServers(cloneUrls, signal);
    if (!pool)
      refuseMembershipMutation(
        "unavailable_git_object",
        "The repository would have branches, but no git server that holds them, so nothing was changed. Add a git server in the settings first.",
      );
    const ids = unique(state.refs.map(({ commitId }) => commitId));
    const found = await pool.probeOnNetwork(ids, signal);
    const missing = state.refs.find(({ commitId }) => !found.has(commitId.toLowerCase()));
    if (missing)
      problem = signal.aborted
        ? "the servers took too long"
        : `commit ${missing.commitId} of ${shortRefName(missing.name)} is unavailable`;
  } catch (error) {
    if (error instanceof RepositoryMembershipMutationRefusal) throw error;
    problem = error instanceof Error ? error.message : String(error);
  } finally {
    pool?.dispose();
  }
  if (problem)
    refuseMembershipMutation(
      "unavailable_git_object",
      isMove
        ? `The git servers that would be left don’t have all branches and tags (${problem}), so nothing was changed. Keep the old servers on the list, save, and push. Once the new ones have everything, take the old ones off.`
        : `Not all signed branches can be fetched from the git servers (${problem}), so nothing was changed. Try again when the servers answer. If they don’t have it, a maintainer has to push it there, or to delete it with git.`,
    );
}

/** The event as one of the relays that take it gives it back: an acknowledgement alone proves little. */
export async function readBackPublishedAnnouncement(
  event: NostrEvent,
  taking$: Observable<string>,
  deadline: number,
): Promise<NostrEvent> {
  const filters = [{ ids: [event.id], authors: [event.pubkey], kinds: [event.kind] }];
  const readBack$ = taking$.pipe(
    concatMap(async (relayUrl) => {
      const limit = Math.min(deadline, Date.now() + PATIENCE_MS);
      const events = await queryRelaysUntilDeadline([relayUrl], filters, limit).catch(() => []);
      return events.find(({ id }) => id === event.id);
    }),
    filter((found) => found !== undefined),
    takeUntil(timer(new Date(deadline))),
  );
  const found = await firstValueFrom(readBack$, { defaultValue: undefined });
  if (found) return found;
  throw publicationPendingRefusal();
}
