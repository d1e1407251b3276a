import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  publicationPendingRefusal,
  RepositoryMembershipMutationRefusal,
  refuseMembershipMutation,
} from "@/events/authority/membership-refusal";
import type { RepositoryState } from "@/events/repository/state-event";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { unique } from "@/lib/sets";
import { queryRelaysUntilDeadline } from "./relay-view";

const COMMIT_PROBE_LIMIT_MS = 15_000;
const READ_BACK_LIMIT_MS = 5000;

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
      if (problem || found.has(id.toLowerCase()) || (await pool.getTaggedCommit(id))) continue;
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

/** The event as one of the relays that took it gives it back: an acknowledgement alone proves little. */
export async function readBackPublishedAnnouncement(
  event: NostrEvent,
  relays: readonly string[],
  deadline: number,
): Promise<{ readonly event: NostrEvent; readonly relayUrl: string }> {
  const filter = { ids: [event.id], authors: [event.pubkey], kinds: [event.kind] };
  for (const relayUrl of relays) {
    if (Date.now() >= deadline) break;
    const limit = Math.min(deadline, Date.now() + READ_BACK_LIMIT_MS);
    const answer = await queryRelaysUntilDeadline(
      [relayUrl],
      [filter],
      limit,
      "Published replacement verification",
    ).catch(() => undefined);
    const found = answer?.events.find(({ id }) => id === event.id);
    if (found) return { event: found, relayUrl };
  }
  throw publicationPendingRefusal(
    "No acknowledged repository or index relay returned the exact replacement before the verification deadline.",
  );
}
