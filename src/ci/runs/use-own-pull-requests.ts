import { useMemo } from "react";
import { type Authority, hadSay } from "@/ci/trust/maintainer-requests";
import { STATUS_RESOLVED_KIND } from "@/events/event-kinds";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import { eventStore } from "@/nostr/event-store";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";

/**
 * The pull requests by which the project gets its commits: a maintainer opened or merged them. Undefined for a private
 * repository, where nobody else could open any.
 */
export function useOwnPullRequests(): ReadonlySet<string> | undefined {
  const { repo } = useRepoContext();
  const { prs } = useRepoItems();
  const ids = useMemo(
    () => (knownItems(prs) ?? []).filter((item) => isOwn(item, repo)).map(({ id }) => id),
    [prs, repo],
  ).join();
  return useMemo(() => (repo.isPrivate ? undefined : new Set(ids.split(","))), [repo.isPrivate, ids]);
}

function isOwn({ event, validStatusEventIds }: PatchPrSummary, repo: Authority): boolean {
  const statuses = validStatusEventIds.flatMap((id) => eventStore.getEvent(id) ?? []);
  const merges = statuses.filter(({ kind }) => kind === STATUS_RESOLVED_KIND);
  return [event, ...merges].some(({ pubkey, created_at }) => hadSay(repo, pubkey, created_at));
}
