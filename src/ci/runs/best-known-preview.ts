import type { RunsTrust } from "@/ci/trust/runs-trust";
import {
  type CiTrustResolution,
  ciTrustRank,
  combineCiTrustResolutions,
} from "@/ci/trust/trust-classification";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { findNsitePreview, type NsitePreview } from "@/events/ci/nsite-preview";

/**
 * The site to offer of all that the runs published: the newest one of the signer who is known best. Anybody can publish
 * a run with a site of their own, which must not take the place of the real one, not even until it is known whose it is.
 */
export function bestKnownPreview(
  runs: readonly CiRunGroup[],
  trust: RunsTrust | undefined,
): NsitePreview | undefined {
  const [newest, ...others] = runs.flatMap((run) => findNsitePreview([run]) ?? []);
  if (!trust || !newest || others.length === 0) return newest;
  const resolutionOf = ({ run }: NsitePreview) => trust.ofRun(run);
  const rankOf = (preview: NsitePreview) => {
    const resolution = resolutionOf(preview);
    // Whoever is being looked up may turn out to be better known than a stranger.
    return resolution.phase === "loading" ? STRANGER - 0.5 : ciTrustRank(resolution.classification);
  };
  const best = others.reduce((a, b) => (rankOf(b) < rankOf(a) ? b : a), newest);
  return resolutionOf(best).phase === "loading" ? undefined : best;
}

/**
 * How far a site can be trusted: as far as the lesser known of who built it and who says that it belongs here. Anybody can
 * have a good provider build anything, and claim that it was this.
 */
export function trustInPreview({ run, job }: NsitePreview, trust: RunsTrust): CiTrustResolution {
  return combineCiTrustResolutions([trust.ofRun(run), trust.ofJob(run, job)]);
}

const STRANGER = ciTrustRank("no-known-context");
