// Anybody can sign a CI result. What is known of a signer says how much it is worth; it never changes the result.

/** The strongest first. */
const CLASSIFICATIONS = [
  "maintainer-directed",
  "operationally-associated",
  "seen-in-your-network",
  "no-known-context",
] as const;

export type CiTrustClassification = (typeof CLASSIFICATIONS)[number];

/** The lower, the stronger. */
export function ciTrustRank(classification: CiTrustClassification): number {
  return CLASSIFICATIONS.indexOf(classification);
}

export const CI_TRUST_CLASSIFICATION_TEXT: Readonly<
  Record<CiTrustClassification, { label: string; description: string }>
> = {
  "maintainer-directed": {
    label: "Maintainer-directed",
    description:
      "A confirmed repository maintainer requested this coordinator service or this particular run.",
  },
  "operationally-associated": {
    label: "Operationally associated",
    description:
      "Signed or independently verified evidence connects this identity to repository-listed infrastructure or a recognized coordinator.",
  },
  "seen-in-your-network": {
    label: "Seen in your network",
    description:
      "Someone you follow requested this CI identity for a repository they maintain, or CI activity was observed there. They are not necessarily a maintainer of this repository, and this is not an endorsement.",
  },
  "no-known-context": {
    label: "No known context",
    description:
      "No maintainer, repository-infrastructure, coordinator, or viewer-relative network evidence was found.",
  },
};

export type CiTrustEvidenceKind =
  | "maintainer-request"
  | "historical-maintainer-request"
  | "repository-domain"
  | "repository-subdomain"
  | "coordinator-delegation"
  | "contact-request"
  | "network-activity";

/** One thing that speaks for a signer. */
export interface CiTrustEvidence {
  readonly kind: CiTrustEvidenceKind;
  readonly classification: CiTrustClassification;
  readonly summary: string;
  readonly detail: string;
  /** Whose signed events carry it. */
  readonly authors?: readonly string[];
  /** About one run or job, true now, or true at some time. */
  readonly scope: "run" | "current" | "historical";
}

/** "partial": some relay or name server didn't answer, so that "nothing found" is not the last word. */
export type CiTrustCoverage = "complete" | "partial";

export interface SettledCiTrustResolution {
  readonly phase: "settled";
  readonly classification: CiTrustClassification;
  /** In the order in which it is shown. */
  readonly evidence: readonly CiTrustEvidence[];
  readonly coverage: CiTrustCoverage;
}

/** What is known of one signer. */
export type CiTrustResolution = { readonly phase: "loading" } | SettledCiTrustResolution;

const LOADING: CiTrustResolution = { phase: "loading" };

/** The same for all signers of a page. */
export interface CiTrustResolutionSet {
  readonly phase: "loading" | "settled";
  readonly coverage: CiTrustCoverage;
  /** By pubkey; empty while loading. */
  readonly resolutions: ReadonlyMap<string, CiTrustResolution>;
}

/** The strongest evidence decides. */
export function settleCiTrustResolution(
  evidence: readonly CiTrustEvidence[],
  coverage: CiTrustCoverage,
): SettledCiTrustResolution {
  const classification = CLASSIFICATIONS.find((known) =>
    evidence.some((item) => item.classification === known),
  );
  return { phase: "settled", classification: classification ?? "no-known-context", evidence, coverage };
}

export function lookupCiTrustResolution(
  set: CiTrustResolutionSet | undefined,
  pubkey: string,
): CiTrustResolution {
  if (!set || set.phase === "loading") return LOADING;
  return set.resolutions.get(pubkey) ?? settleCiTrustResolution([], set.coverage);
}

/**
 * One resolution for what several have signed: the weakest of them decides. An unknown one does so before the others are
 * known: a stranger who signs with one new key after another would else never be warned of.
 */
export function combineCiTrustResolutions(resolutions: readonly CiTrustResolution[]): CiTrustResolution {
  const settled = resolutions.filter((resolution) => resolution.phase === "settled");
  if (settled.length < resolutions.length)
    return settled.find(({ classification }) => classification === "no-known-context") ?? LOADING;
  const [first, ...others] = settled;
  if (!first) return settleCiTrustResolution([], "complete");
  const weakest = others.reduce(
    (a, b) => (ciTrustRank(b.classification) > ciTrustRank(a.classification) ? b : a),
    first,
  );
  return { ...weakest, coverage: combineCoverage(settled) };
}

export function combineCoverage(parts: readonly { readonly coverage: CiTrustCoverage }[]): CiTrustCoverage {
  return parts.some(({ coverage }) => coverage === "partial") ? "partial" : "complete";
}

export function describeCiTrustResolution(
  { classification, coverage }: SettledCiTrustResolution,
  displayLabel?: string,
): { incomplete: boolean; hasPositiveEvidence: boolean; label: string } {
  const incomplete = coverage === "partial";
  const hasPositiveEvidence = classification !== "no-known-context";
  const label =
    incomplete && !hasPositiveEvidence
      ? "Context incomplete"
      : (displayLabel ?? CI_TRUST_CLASSIFICATION_TEXT[classification].label);
  return { incomplete, hasPositiveEvidence, label };
}

export function ciTrustResolutionLabel(resolution: CiTrustResolution): string {
  return resolution.phase === "loading"
    ? "Checking runner context"
    : describeCiTrustResolution(resolution).label;
}

/** Whether the project itself has to do with the signer: its maintainers asked for it, or it belongs to their git service. */
export function isKnownToProject(resolution: CiTrustResolution): boolean {
  return (
    resolution.phase === "settled" &&
    ciTrustRank(resolution.classification) <= ciTrustRank("operationally-associated")
  );
}

/** How a mark stands out: "unclear" where somebody who might know of the signer didn't answer. */
type CiTrustTone = "caution" | "danger" | "unclear";

/** Nothing for those who can be trusted, and for what is still being read. */
export function ciTrustResolutionTone(resolution: CiTrustResolution): CiTrustTone | undefined {
  if (resolution.phase === "loading" || isKnownToProject(resolution)) return undefined;
  if (resolution.classification === "seen-in-your-network") return "caution";
  return resolution.coverage === "complete" ? "danger" : "unclear";
}
