import { useEffect, useEffectEvent } from "react";
import { auditTime, filter, fromEvent, merge } from "rxjs";
import { ISSUE_KIND, PATCH_PR_KINDS } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { mayHoldIssueShorthand, rewriteIssueShorthands } from "../mentions/issue-shorthands";
import type { Replacement } from "./text-edits";

const ITEM_KINDS = [ISSUE_KIND, ...PATCH_PR_KINDS];
const ARRIVALS_GATHERED_MS = 100;

/**
 * Finds references for the shorthands in each new text, and when the items they stand for arrive later. The function it
 * returns looks once more, when nothing follows behind the caret for now. Only the window in front looks: others show
 * the same draft, and would change it under the hands of whoever is typing.
 */
export function useIssueShorthands(
  text: string,
  enabled: boolean,
  onFound: (references: Replacement[], isComplete: boolean) => void,
): () => void {
  const isWaiting = enabled && mayHoldIssueShorthand(text);
  function rewrite(isComplete: boolean): void {
    if (!isWaiting || !document.hasFocus()) return;
    const references = rewriteIssueShorthands(text, eventStore.getByFilters({ kinds: ITEM_KINDS }));
    if (references.length > 0) onFound(references, isComplete);
  }
  const rewriteArrived = useEffectEvent(rewrite);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new text is looked through
  useEffect(() => {
    if (!isWaiting) return;
    // In the middle of an update, React would take back what is written into the field.
    queueMicrotask(() => rewriteArrived(false));
    const arrivals = eventStore.insert$.pipe(
      filter(({ kind }) => ITEM_KINDS.includes(kind)),
      auditTime(ARRIVALS_GATHERED_MS),
    );
    const subscription = merge(arrivals, fromEvent(window, "focus")).subscribe(() => rewriteArrived(false));
    return () => subscription.unsubscribe();
  }, [isWaiting, text]);
  return () => rewrite(true);
}
