/*
 * Connects the CI hooks with the cards on commits and pull requests. Each component fetches runs,
 * has the trust in them worked out, and derives a verdict or a preview from both; without runs it
 * renders no card. For a pull request, trust covers all its runs, while verdict and preview heed
 * just the current ones.
 */
import type { ReactNode } from "react";
import { useLocation } from "react-router";
import { useRepoContext } from "@/repo/repo-context";
import { bestKnownPreview } from "./best-known-preview";
import { ChecksCard } from "./checks-card";
import type { PullRequestCiProps } from "./ci-cards";
import { checksOf } from "./ci-checks";
import { verdictOf } from "./ci-verdict";
import { NsitePreviewCard } from "./nsite-preview-links";
import { useCommitsCiRuns, usePullRequestCiRuns } from "./use-ci-runs";
import { useOwnPullRequests } from "./use-own-pull-requests";
import { useRunsTrust } from "./use-runs-trust";

export function CommitChecks({ commitId }: { commitId: string }) {
  // The key changes with each navigation, even to the same address. Used as the card's key it
  // mounts a new card, which reads the hash afresh.
  const { key: visit, hash } = useLocation();
  const runs = useCommitsCiRuns([commitId])?.get(commitId);
  const trust = useRunsTrust(runs);
  const { repo } = useRepoContext();
  const ownPullRequests = useOwnPullRequests();
  // A commit that was only proposed so far has no other checks than those of its pull request.
  const verdict = verdictOf(runs ?? [], repo, trust, ownPullRequests) ?? verdictOf(runs ?? [], repo, trust);
  // Whoever follows a link to the checks again finds them open again.
  return (
    runs && (
      <ChecksCard
        key={visit}
        checks={checksOf(runs, commitId)}
        verdict={verdict}
        trust={trust}
        expandOnArrival={hash === "#checks"}
      />
    )
  );
}

export function PullRequestChecks({
  rootId,
  tipCommitId,
  notice,
}: PullRequestCiProps & { notice?: ReactNode }) {
  const { repo } = useRepoContext();
  const checks = usePullRequestCiRuns(rootId, tipCommitId);
  const trust = useRunsTrust(checks?.runs);
  // This has to stay below the hooks: React needs the same hooks in the same order on each render,
  // also while `checks` is undefined.
  if (!checks || checks.runs.length === 0) return null;
  const verdict = verdictOf(checks.currentRuns, repo, trust);
  return <ChecksCard checks={checks} verdict={verdict} trust={trust} notice={notice} />;
}

export function PullRequestPreview({ rootId, tipCommitId }: PullRequestCiProps) {
  const checks = usePullRequestCiRuns(rootId, tipCommitId);
  const trust = useRunsTrust(checks?.runs);
  const preview = checks && bestKnownPreview(checks.currentRuns, trust);
  return preview && <NsitePreviewCard preview={preview} trust={trust} />;
}
