/*
 * Holds the messages about how patches fitted their base: one for a diff shown against the default
 * branch instead, a collapsible warning, and the explanation for each failure reason. The
 * components only turn props into text; the outcome itself is worked out elsewhere.
 */
import { ChevronRight, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import type { PatchApplyFailureReason } from "./patch-application";

/**
 * The wording is fixed and says that the patch applied cleanly, so it holds only where the
 * fallback succeeded.
 */
export function HeadFallbackNotice() {
  return (
    <p
      role="status"
      className="flex gap-2 rounded-lg border border-accent/30 bg-accent-soft px-4 py-2.5 text-sm"
    >
      <Info className="mt-0.5 size-4 shrink-0 text-accent" aria-hidden />
      The exact base commit could not be fetched from the git server. Diff shown against the tip of the
      default branch — the patch applied cleanly.
    </p>
  );
}

/** Says in a line that patches don't fit, and why when it is opened. */
export function PatchFailureWarning({ summary, children }: { summary: string; children: ReactNode }) {
  // The named group lets the chevron inside turn with the open state of this element, whatever
  // other groups surround it.
  return (
    <Collapsible className="group/warning rounded-lg border border-warning/30 bg-warning-soft text-sm">
      <CollapsibleTrigger className="flex min-h-9 w-full items-center gap-2 rounded-lg px-4 py-2 text-left font-medium max-md:min-h-11">
        <TriangleAlert className="size-4 shrink-0 text-warning" aria-hidden />
        <span className="min-w-0 flex-1">{summary}</span>
        <ChevronRight
          className="size-4 shrink-0 text-muted transition-transform group-data-[state=open]/warning:rotate-90"
          aria-hidden
        />
      </CollapsibleTrigger>
      <CollapsibleContent className="flex flex-col gap-1.5 px-4 pb-3 pl-10">{children}</CollapsibleContent>
    </Collapsible>
  );
}

export const NO_CLEAN_FIT = "Couldn't cleanly apply patch";
/**
 * Starts with a space and a dash so that it can follow another text: after `NO_CLEAN_FIT` it gives
 * "Couldn't cleanly apply patch — unknown merge base".
 */
export const UNKNOWN_MERGE_BASE = " — unknown merge base";

export function FailureReasonText({
  reason,
  isBaseGuessed,
}: {
  reason: PatchApplyFailureReason | undefined;
  /**
   * Matters only for the last case below; the other two reasons read the same either way.
   */
  isBaseGuessed: boolean;
}) {
  switch (reason) {
    case "no-base":
      return (
        <p>
          No <code className="font-mono">parent-commit</code> tag on this patch and no base commit could be
          determined.
        </p>
      );
    case "fetch-failed":
      return (
        <p>
          The base file content could not be fetched from the git server — the patch may reference a commit
          not yet pushed.
        </p>
      );
    // Also takes an undefined reason, which therefore reads like a patch that didn't fit.
    default:
      return (
        <p>
          {isBaseGuessed
            ? "Tried the tip of the default branch and a timestamp-approximated base — neither applied cleanly."
            : "The patch did not apply cleanly against the base commit."}
        </p>
      );
  }
}
