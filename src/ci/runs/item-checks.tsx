import type { ReactNode } from "react";
import { useLocation } from "react-router";
import { bestKnownPreview } from "./best-known-preview";
import { ChecksCard } from "./checks-card";
import type { PullRequestCiProps } from "./ci-cards";
import { checksOf } from "./ci-checks";
import { NsitePreviewCard } from "./nsite-preview-links";
import { useCommitsCiRuns, usePullRequestCiRuns } from "./use-ci-runs";
import { useRunsTrust } from "./use-runs-trust";

export function CommitChecks({ commitId }: { commitId: string }) {
  const { key: visit, hash } = useLocation();
  const runs = useCommitsCiRuns([commitId])?.get(commitId);
  const trust = useRunsTrust(runs);
  // Whoever follows a link to the checks again finds them open again.
  return (
    runs && (
      <ChecksCard
        key={visit}
        checks={checksOf(runs, commitId)}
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
  const checks = usePullRequestCiRuns(rootId, tipCommitId);
  const trust = useRunsTrust(checks?.runs);
  return checks && checks.runs.length > 0 && <ChecksCard checks={checks} trust={trust} notice={notice} />;
}

export function PullRequestPreview({ rootId, tipCommitId }: PullRequestCiProps) {
  const checks = usePullRequestCiRuns(rootId, tipCommitId);
  const trust = useRunsTrust(checks?.runs);
  const preview = checks && bestKnownPreview(checks.currentRuns, trust);
  return preview && <NsitePreviewCard preview={preview} trust={trust} />;
}
