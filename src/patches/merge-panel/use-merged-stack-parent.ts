import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { judgeOf } from "@/events/authority/who-may-change-items";
import { STATUS_RESOLVED_KIND } from "@/events/event-kinds";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import type { StackItem } from "@/events/threads/pull-request-stacks";
import { eventStore } from "@/nostr/event-store";
import { useRepoContext } from "@/repo/repo-context";
import { type NamedTips, useNamedTips } from "../model/use-named-tips";

/** The merged pull request whose last commit was asked for; null when there is none, or several. */
function findMergedPr({ tips, prs }: NamedTips, { id }: { id: string }): PatchPrSummary | null {
  const found = new Set(tips.flatMap(({ pr }) => prs.get(pr.id) ?? []));
  const [parent, ...others] = [...found].filter((pr) => pr.id !== id && pr.status === "resolved");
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
  const named = useNamedTips(useMemo(() => (mergeBase ? [mergeBase] : undefined), [mergeBase]));
  const parent = mergeBase ? named && findMergedPr(named, pr) : null;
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
