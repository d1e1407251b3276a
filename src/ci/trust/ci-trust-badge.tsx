/*
 * Draws the trust in a CI signer as a small badge that opens an explanation. A resolution is
 * either loading, which gives a placeholder, or settled, which gives a badge coloured by its tone.
 * Where just exceptions are wanted, loading and unremarkable signers leave a hidden element that
 * carries their state in data attributes. The badge shows the same explanation in a hover card and
 * in a popover, and takes its label from the same function as the explanation's heading, so the
 * two agree.
 */
import { CircleAlert, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { ActorList } from "@/identity/people/people-list";
import { mergeClassNames } from "@/ui/class-names";
import { badgeVariants } from "@/ui/controls/badge";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "@/ui/controls/hover-card";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { useIsMobile } from "@/ui/mobile-layout";
import {
  CI_TRUST_CLASSIFICATION_TEXT,
  type CiTrustEvidence,
  type CiTrustResolution,
  ciTrustResolutionTone,
  describeCiTrustResolution,
  type SettledCiTrustResolution,
} from "./trust-classification";

interface CiTrustBadgeProps {
  resolution: CiTrustResolution;
  /** Where many signers are listed, only those stand out that people should look at twice. */
  visibility?: "always" | "exceptions-only";
  /** Stands in place of the classification. */
  displayLabel?: string;
  /**
   * Reaches the loading placeholder and the badge, but not the hidden elements.
   */
  className?: string;
}

/** How far the signer of a CI event can be trusted; opens what that rests on. */
export function CiTrustBadge({
  resolution,
  visibility = "always",
  displayLabel,
  className,
}: CiTrustBadgeProps) {
  // Past this branch the resolution is known to be settled, which the tone and the badge below
  // require.
  if (resolution.phase === "loading") {
    if (visibility === "exceptions-only") return <span hidden data-ci-trust-phase="loading" />;
    // No skeleton: what waits for the page to be drawn must not wait for this.
    return (
      <span
        role="img"
        aria-label="Checking CI trust context"
        className={mergeClassNames("inline-block h-5 w-28 animate-pulse rounded-full bg-raised", className)}
      />
    );
  }
  // Decided by tone and not by classification, so what is hidden here is what the badge would draw
  // in its neutral colours.
  if (visibility === "exceptions-only" && !isException(resolution)) {
    const { classification, coverage } = resolution;
    return <span hidden data-ci-trust-classification={classification} data-ci-trust-coverage={coverage} />;
  }
  return <OpenableBadge resolution={resolution} displayLabel={displayLabel} className={className} />;
}

function isException(resolution: SettledCiTrustResolution): boolean {
  return ciTrustResolutionTone(resolution) !== undefined;
}

/**
 * The unclear entry also serves resolutions without a tone, and having no icon it shows the label
 * alone.
 */
const TONES = {
  caution: { className: "bg-warning-soft text-warning", Icon: CircleAlert },
  danger: { className: "bg-closed-soft text-danger", Icon: TriangleAlert },
  unclear: { className: "bg-raised text-muted", Icon: undefined },
} as const;

function OpenableBadge({
  resolution,
  displayLabel,
  className,
}: {
  resolution: SettledCiTrustResolution;
  displayLabel: string | undefined;
  className: string | undefined;
}) {
  const isMobile = useIsMobile();
  const [isOpen, setIsOpen] = useState(false);
  // Kept apart from isOpen, because the hover card shows just while the pointer rests on the
  // badge, the popover is closed and the layout isn't mobile. A click while hovering thus swaps
  // the card for the popover, and the content doesn't appear twice.
  const [isHovered, setIsHovered] = useState(false);
  const { label } = describeCiTrustResolution(resolution, displayLabel);
  // No tone means nothing to warn of, so the lookup falls back to the neutral look.
  const { Icon, className: toneClasses } = TONES[ciTrustResolutionTone(resolution) ?? "unclear"];
  const content = <CiTrustPopoverContent resolution={resolution} displayLabel={displayLabel} />;
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <HoverCard open={isHovered && !isOpen && !isMobile} onOpenChange={setIsHovered} openDelay={300}>
        <HoverCardTrigger asChild>
          <PopoverTrigger
            aria-label={`${label}. Open CI trust context`}
            className={badgeVariants({
              className: mergeClassNames("touch-target h-5 cursor-pointer", toneClasses, className),
            })}
          >
            {Icon && <Icon aria-hidden />}
            <span className="truncate">{label}</span>
          </PopoverTrigger>
        </HoverCardTrigger>
        <HoverCardContent side="top" className="w-80">
          {content}
        </HoverCardContent>
      </HoverCard>
      <PopoverContent align="end" sideOffset={6} className="w-80" aria-label="CI trust context">
        {content}
      </PopoverContent>
    </Popover>
  );
}

/** What is known of the signer, and what it rests on. */
export function CiTrustPopoverContent({
  resolution,
  displayLabel,
}: {
  /**
   * Unlike the badge's own use of it, which passes settled resolutions, this also accepts one that
   * is still loading and then shows a waiting text above the same closing note.
   */
  resolution: CiTrustResolution;
  displayLabel?: string | undefined;
}) {
  return (
    <div className="space-y-2 text-left text-xs whitespace-normal text-muted">
      {resolution.phase === "loading" ? (
        <>
          <p className="text-sm font-medium text-ink">Checking runner context</p>
          <p>The CI result is available while relationship evidence continues to load.</p>
        </>
      ) : (
        <SettledContext resolution={resolution} displayLabel={displayLabel} />
      )}
      <p className="border-t pt-2">
        Trust context describes evidence around the signer. It does not change or guarantee the CI outcome.
      </p>
    </div>
  );
}

function SettledContext({
  resolution,
  displayLabel,
}: {
  resolution: SettledCiTrustResolution;
  displayLabel: string | undefined;
}) {
  // Incomplete queries weigh differently with the evidence. Without positive evidence the text
  // says that nothing final can be concluded, and the description below goes unused. With it the
  // description stands, and a note adds that some queries failed.
  const { incomplete, hasPositiveEvidence, label } = describeCiTrustResolution(resolution, displayLabel);
  // There can be evidence about the coordinator that doesn't support this run. The plain text of
  // the classification would then seem to contradict the list below it, so another sentence takes
  // its place.
  const description =
    !hasPositiveEvidence && resolution.evidence.length > 0
      ? "What is known of this coordinator doesn't speak for this run."
      : CI_TRUST_CLASSIFICATION_TEXT[resolution.classification].description;
  return (
    <>
      <p className="text-sm font-medium text-ink">{label}</p>
      <p>
        {incomplete && !hasPositiveEvidence
          ? "Some relevant relay or identity queries could not be completed, so an absent evidence path is not treated as a final classification."
          : description}
      </p>
      {incomplete && hasPositiveEvidence && (
        <p className="rounded-md bg-raised px-2 py-1.5">
          Some additional relay or identity queries could not be completed. The signed evidence below still
          supports this classification.
        </p>
      )}
      {resolution.evidence.length > 0 && (
        <ul className="space-y-2">
          {resolution.evidence.map((evidence) => (
            <EvidenceItem key={`${evidence.kind} ${evidence.detail}`} evidence={evidence} />
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Evidence without authors leaves out the signature line instead of showing an empty list. The
 * list tells items apart by kind and detail together, so two pieces that share both would get the
 * same key.
 */
function EvidenceItem({ evidence: { summary, detail, authors = [] } }: { evidence: CiTrustEvidence }) {
  return (
    <li className="space-y-0.5 border-t pt-2 wrap-anywhere">
      <p className="font-medium text-ink">{summary}</p>
      <p>{detail}</p>
      {authors.length > 0 && (
        <p>
          Signed by <ActorList pubkeys={authors} />
        </p>
      )}
    </li>
  );
}
