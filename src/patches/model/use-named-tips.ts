import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import { findNamedTips, type NamedTip } from "@/events/threads/pull-request-stacks";
import { eventStore } from "@/nostr/event-store";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";

export interface NamedTips {
  readonly tips: readonly NamedTip[];
  /** All pull requests of the repository, by their ids. */
  readonly prs: ReadonlyMap<string, PatchPrSummary>;
}

/** Which pull requests of the open repository end, or once ended, with one of the commits; undefined until it is known. */
export function useNamedTips(commitIds: readonly string[] | undefined): NamedTips | undefined {
  const { repo } = useRepoContext();
  const prs = knownItems(useRepoItems().prs);
  const events = use$(
    () => commitIds && eventStore.timeline({ kinds: [PR_KIND, PR_UPDATE_KIND], "#c": [...commitIds] }),
    [commitIds],
  );
  return useMemo(() => {
    if (!commitIds || !events || !prs) return undefined;
    const byId = new Map(prs.map((pr) => [pr.id, pr]));
    const roots = new Map(prs.map(({ id, event }) => [id, event]));
    return { tips: findNamedTips(events, roots, judgeOfCode(repo)), prs: byId };
  }, [commitIds, events, prs, repo]);
}
