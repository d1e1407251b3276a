/*
 * Sorts a list of pubkeys into one count per known context, using trust resolutions that were
 * settled elsewhere. The result is all or nothing: while the set or one listed pubkey is loading,
 * the caller gets undefined instead of partial counts. An empty list with a settled set gives
 * zeros throughout.
 */
import {
  type CiTrustResolutionSet,
  lookupCiTrustResolution,
  type SettledCiTrustResolution,
} from "../trust/trust-classification";

/** How many of a repository's coordinators are known from where. */
export interface CoordinatorTrustSummary {
  requested: number;
  repositoryInfrastructure: number;
  previouslyRequested: number;
  operational: number;
  network: number;
  noKnownContext: number;
}

/** Nothing while one of them is still being looked into. */
export function summarizeCoordinatorTrust(
  trust: CiTrustResolutionSet | undefined,
  pubkeys: readonly string[],
): CoordinatorTrustSummary | undefined {
  const summary: CoordinatorTrustSummary = {
    requested: 0,
    repositoryInfrastructure: 0,
    previouslyRequested: 0,
    operational: 0,
    network: 0,
    noKnownContext: 0,
  };
  if (!trust || trust.phase === "loading") return undefined;
  for (const pubkey of pubkeys) {
    const resolution = lookupCiTrustResolution(trust, pubkey);
    if (resolution.phase === "loading") return undefined;
    const category = categoryOf(resolution);
    // A pubkey without a category is left out, so the counts may add up to less than the number of
    // pubkeys.
    if (category) summary[category] += 1;
  }
  return summary;
}

function categoryOf({
  classification,
  evidence,
  coverage,
}: SettledCiTrustResolution): keyof CoordinatorTrustSummary | undefined {
  switch (classification) {
    case "maintainer-directed":
      return "requested";
    case "operationally-associated": {
      const kinds = new Set(evidence.map(({ kind }) => kind));
      // The order decides, as each pubkey counts once: evidence of both "repository-domain" and
      // "historical-maintainer-request" adds to repositoryInfrastructure, not to
      // previouslyRequested.
      if (kinds.has("repository-domain") || kinds.has("repository-subdomain"))
        return "repositoryInfrastructure";
      return kinds.has("historical-maintainer-request") ? "previouslyRequested" : "operational";
    }
    case "seen-in-your-network":
      return "network";
    case "no-known-context":
      // Where somebody could not be asked, that nothing was found says nothing.
      return coverage === "complete" ? "noKnownContext" : undefined;
  }
}
