/*
 * Draws a round status icon for a CI verdict, with a coloured ring and dot when the trust in its
 * signers has a tone. The same props go either to a link, when there is somewhere to lead, or to
 * the trigger of a popover that tells the details in place. Both have the same tooltip, so the
 * short text is there either way.
 */
import type { ComponentProps } from "react";
import { Link } from "react-router";
import { CiTrustPopoverContent } from "@/ci/trust/ci-trust-badge";
import { ciTrustResolutionLabel, ciTrustResolutionTone } from "@/ci/trust/trust-classification";
import { ciStatusLabel, summarizeJobStatuses } from "@/events/ci/ci-status";
import { ActorList } from "@/identity/people/people-list";
import { unique } from "@/lib/sets";
import { mergeClassNames } from "@/ui/class-names";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { Separator } from "@/ui/controls/separator";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { CiStatusIcon } from "./ci-status-icon";
import type { CiVerdict } from "./ci-verdict";

/**
 * Keyed by the tones of ciTrustResolutionTone; a trust without a tone gets no ring and no dot.
 */
const RINGS = {
  caution: "bg-warning-soft ring-1 ring-warning",
  danger: "bg-closed-soft ring-1 ring-danger",
  unclear: "bg-raised ring-1 ring-muted",
} as const;
const MARKS = { caution: "bg-warning", danger: "bg-danger", unclear: "bg-muted" } as const;

/** How CI went for a commit or pull request in a list. It warns when little is known of who says so. */
export function CiStatusBadge({
  verdict: { status, summary, trust, others },
  to,
  align = "end",
}: {
  verdict: CiVerdict;
  /** Leads there; otherwise a press tells more in place. */
  to?: string;
  align?: ComponentProps<typeof PopoverContent>["align"];
}) {
  const trustLabel = trust && ciTrustResolutionLabel(trust);
  const tone = trust && ciTrustResolutionTone(trust);
  // The icon is decorative and the dot hidden from screen readers, so the label has to say it all:
  // a summary "Passed" with the trust label "No known context" reads "Passed. No known context.
  // Open CI details".
  const control = {
    "aria-label": `${trustLabel ? `${summary}. ${trustLabel}` : summary}. Open CI details`,
    className: mergeClassNames(
      "touch-target relative z-1 inline-flex size-6 shrink-0 items-center justify-center rounded-full hover:bg-pressed",
      tone && RINGS[tone],
    ),
    children: (
      <>
        <CiStatusIcon status={status} decorative />
        {tone && (
          <span
            aria-hidden
            className={mergeClassNames(
              "absolute -right-0.5 -bottom-0.5 size-2.5 rounded-full border-2 border-surface",
              MARKS[tone],
            )}
          />
        )}
      </>
    ),
  };
  const tip = <TooltipContent>{trustLabel ? `${summary} · ${trustLabel}` : summary}</TooltipContent>;
  // Compared with undefined rather than tested for truth, so an empty string still makes a link.
  if (to !== undefined) {
    return (
      <Tooltip>
        <TooltipTrigger asChild>
          <Link to={to} {...control} />
        </TooltipTrigger>
        {tip}
      </Tooltip>
    );
  }
  // Both triggers share one button: TooltipTrigger with asChild passes its props to
  // PopoverTrigger, which renders it. A button inside a button would be invalid.
  return (
    <Popover>
      <Tooltip>
        <TooltipTrigger asChild>
          <PopoverTrigger {...control} />
        </TooltipTrigger>
        {tip}
      </Tooltip>
      <PopoverContent align={align} sideOffset={6} className="w-80 space-y-2 text-sm">
        <p className="font-semibold">CI: {ciStatusLabel(status)}</p>
        <p className="text-muted">{summary}</p>
        {others.length > 0 && (
          <p className="text-xs text-muted">
            Not counted: {summarizeJobStatuses(others)}, reported by{" "}
            <ActorList pubkeys={unique(others.map(({ pubkey }) => pubkey))} />
          </p>
        )}
        {trust && (
          <>
            <Separator />
            <CiTrustPopoverContent resolution={trust} />
          </>
        )}
      </PopoverContent>
    </Popover>
  );
}
