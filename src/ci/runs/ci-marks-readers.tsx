import { type ReactNode, useCallback, useEffect, useMemo } from "react";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { groupBy } from "@/lib/group-by";
import { commitUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { bestKnownPreview } from "./best-known-preview";
import { checksOf } from "./ci-checks";
import type { CiMarks, CiMarksReaderProps } from "./ci-marks";
import { CiStatusBadge } from "./ci-status-badge";
import { verdictOf } from "./ci-verdict";
import { JudgedPreviewLink } from "./nsite-preview-links";
import {
  type RunsBySubject,
  useCommitsCiRuns,
  usePullRequestCiRuns,
  usePullRequestsCiRuns,
} from "./use-ci-runs";
import { useOwnPullRequests } from "./use-own-pull-requests";
import { useRunsTrust } from "./use-runs-trust";
import { useTipCommits } from "./use-tip-commits";

/** Marks of commits lead to the checks on their pages. */
export function CommitMarksReader({ ids, onMarks }: CiMarksReaderProps) {
  const { repo, basePath } = useRepoContext();
  const ownPullRequests = useOwnPullRequests();
  const draw: DrawMark = useCallback(
    (commitId, runs, trust) => {
      const verdict = verdictOf(runs, repo, trust, ownPullRequests);
      return verdict && <CiStatusBadge verdict={verdict} to={`${commitUrl(basePath, commitId)}#checks`} />;
    },
    [repo, basePath, ownPullRequests],
  );
  useMarks(useCommitsCiRuns(ids), onMarks, draw);
  return null;
}

/** Marks of pull requests tell in place how their newest commits did. */
export function PullRequestMarksReader({ ids, onMarks }: CiMarksReaderProps) {
  const { repo } = useRepoContext();
  const runs = usePullRequestsCiRuns(ids);
  const tips = useTipCommits(useMemo(() => [...(runs?.keys() ?? [])].flatMap((id) => id ?? []), [runs]));
  const currentRuns = useMemo(
    () =>
      runs && new Map(Array.from(runs, ([id, all]) => [id, checksOf(all, tips.get(id ?? "")).currentRuns])),
    [runs, tips],
  );
  const draw: DrawMark = useCallback(
    (_, runs, trust) => {
      const verdict = verdictOf(runs, repo, trust);
      return verdict && <CiStatusBadge verdict={verdict} align="start" />;
    },
    [repo],
  );
  useMarks(currentRuns, onMarks, draw);
  return null;
}

/** Marks of the commits that a pull request's versions end with lead to what CI built from them. */
export function SiteMarksReader({ ids: [rootId], onMarks }: CiMarksReaderProps) {
  const runs = usePullRequestCiRuns(rootId)?.runs;
  const runsOfCommits = useMemo(() => runs && groupBy(runs, ({ commitId }) => commitId), [runs]);
  useMarks(runsOfCommits, onMarks, drawSite);
  return null;
}

const drawSite: DrawMark = (_, runs, trust) => {
  const preview = bestKnownPreview(runs, trust);
  return preview && <JudgedPreviewLink preview={preview} trust={trust} />;
};

type DrawMark = (id: string, runs: readonly CiRunGroup[], trust: RunsTrust | undefined) => ReactNode;

/** Makes a mark for each subject that has runs, anew with each change of them or of what is known about their signers. */
function useMarks(
  runs: RunsBySubject | undefined,
  onMarks: (marks: CiMarks) => void,
  /** The same function as long as it draws the same. */
  draw: DrawMark,
): void {
  const all = useMemo(() => runs && [...runs.values()].flat(), [runs]);
  const trust = useRunsTrust(all);
  useEffect(() => {
    if (!runs) return;
    const marks = Array.from(
      runs,
      ([id, ofSubject]) => [id ?? "", draw(id ?? "", ofSubject, trust)] as const,
    );
    onMarks(new Map(marks));
  }, [runs, trust, draw, onMarks]);
}
