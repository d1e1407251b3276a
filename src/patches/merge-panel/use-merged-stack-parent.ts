import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { coordinatesBelongToRepo, repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { judgeOf, judgeOfCode } from "@/events/authority/who-may-change-items";
import { STATUS_RESOLVED_KIND } from "@/events/event-kinds";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import {
  findPrsWithTip,
  prUpdatesByMergeBaseFilter,
  type StackItem,
} from "@/events/threads/pull-request-stacks";
import { eventStore } from "@/nostr/event-store";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";

/** The merged pull request whose last commit this is; null when there is none, or several. */
function findMergedPrAt(
  commitId: string,
  tipEvents: readonly NostrEvent[],
  { id }: { id: string },
  prs: readonly PatchPrSummary[],
  repo: RepositoryView,
): PatchPrSummary | null {
  const events = prs.map(({ event }) => event);
  const found = findPrsWithTip(events, tipEvents, repoQueryCoordinates(repo), commitId, judgeOfCode(repo));
  const ids = new Set(found.map((pr) => pr.id));
  const [parent, ...others] = prs.filter(
    (pr) =>
      ids.has(pr.id) &&
      pr.id !== id &&
      pr.status === "resolved" &&
      coordinatesBelongToRepo(pr.repoCoords, repo),
  );
  return parent && others.length === 0 ? parent : null;
}

/**
 * The pull request that this one was stacked on when it was opened, and that has been merged since: then its recorded
 * merge base is no mistake. Null when there is none, undefined while loading.
 */
export function useMergedStackParent(
  mergeBase: string | undefined,
  pr: { id: string; createdAt: number },
): StackItem | null | undefined {
  const { repo } = useRepoContext();
  const prs = knownItems(useRepoItems().prs);
  const tipEvents = use$(() => {
    const filter = mergeBase && prUpdatesByMergeBaseFilter(repoQueryCoordinates(repo), [mergeBase]);
    return filter ? eventStore.timeline(filter) : undefined;
  }, [mergeBase, repo]);
  const parent = useMemo(() => {
    if (!mergeBase) return null;
    return prs && tipEvents && findMergedPrAt(mergeBase, tipEvents, pr, prs, repo);
  }, [mergeBase, tipEvents, pr, prs, repo]);
  const parentId = parent?.id;
  const statuses = use$(
    () =>
      parentId === undefined
        ? undefined
        : eventStore.timeline({ kinds: [STATUS_RESOLVED_KIND], "#e": [parentId] }),
    [parentId],
  );
  if (!parent) return parent;
  if (!statuses) return undefined;
  const judge = judgeOf(repo);
  const mergedAt = statuses
    .filter((status) => judge(status, parent.event))
    .map(({ created_at }) => created_at);
  if (pr.createdAt >= Math.max(...mergedAt)) return null;
  return { rootId: parent.id, subject: parent.currentSubject || parent.originalSubject };
}
