import { useEffect, useEffectEvent } from "react";
import { auditTime, filter, merge, timer } from "rxjs";
import { ISSUE_KIND, PATCH_PR_KINDS } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { mayHoldIssueShorthand, rewriteIssueShorthands } from "../mentions/issue-shorthands";
import type { Replacement } from "./text-edits";

const ITEM_KINDS = [ISSUE_KIND, ...PATCH_PR_KINDS];
const ARRIVALS_GATHERED_MS = 100;
const TYPING_PAUSE_MS = 500;

/**
 * Finds references for the shorthands in the text: at once, when nobody has typed for a moment, and when the items they
 * stand for arrive later.
 */
export function useIssueShorthands(
  text: string,
  enabled: boolean,
  onFound: (references: Replacement[], isResting: boolean) => void,
): void {
  const rewrite = useEffectEvent((isResting: boolean) => {
    const references = rewriteIssueShorthands(text, eventStore.getByFilters({ kinds: ITEM_KINDS }));
    if (references.length > 0) onFound(references, isResting);
  });
  const isWaiting = enabled && mayHoldIssueShorthand(text);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new text is looked through
  useEffect(() => {
    if (!isWaiting) return;
    // In the middle of an update, React would take back what is written into the field.
    queueMicrotask(() => rewrite(false));
    const arrivals = eventStore.insert$.pipe(
      filter(({ kind }) => ITEM_KINDS.includes(kind)),
      auditTime(ARRIVALS_GATHERED_MS),
    );
    const subscription = merge(timer(TYPING_PAUSE_MS), arrivals).subscribe(() => rewrite(true));
    return () => subscription.unsubscribe();
  }, [isWaiting, text]);
}
