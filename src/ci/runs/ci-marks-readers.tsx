import { type ReactNode, useEffect, useMemo } from "react";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { nsitePreviewsByCommit } from "@/events/ci/nsite-preview";
import { PR_UPDATE_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { compareEventsByTime } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { useRepoContext } from "@/repo/repo-context";
import { checksOf, firstCommitWithRuns } from "./ci-checks";
import type { CiMarks, CiMarksReaderProps } from "./ci-marks";
import { CiStatusBadge } from "./ci-status-badge";
import { NsitePreviewLink } from "./nsite-preview-links";
import type { RunsTrust } from "./runs-trust";
import {
  type RunsBySubject,
  useCommitsCiRuns,
  usePullRequestCiRuns,
  usePullRequestsCiRuns,
} from "./use-ci-runs";
import { useRunsTrust } from "./use-runs-trust";

/** Marks of commits lead to the checks on their pages. */
export function CommitMarksReader({ ids, onMarks }: CiMarksReaderProps) {
  const { basePath, itemRelays } = useRepoContext();
  const runs = useCommitsCiRuns(ids, itemRelays.isPrivate ? undefined : itemRelays.repoRelayGroup);
  useMarks(runs, onMarks, (commitId, runs, trust) => (
    <CiStatusBadge runs={runs} trust={trust} to={`${basePath}/commit/${commitId}#checks`} />
  ));
  return null;
}

/** Marks of pull requests tell in place how their newest commits did. */
export function PullRequestMarksReader({ ids, onMarks }: CiMarksReaderProps) {
  const { repo } = useRepoContext();
  useMarks(usePullRequestsCiRuns(ids), onMarks, (id, runs, trust) => {
    const { currentRuns } = checksOf(
      runs,
      firstCommitWithRuns(versionsOf(id, repo.confirmedMaintainers), runs),
    );
    return <CiStatusBadge runs={currentRuns} trust={trust} align="start" />;
  });
  return null;
}

/** The commits that a pull request ends with, and ended with before it was updated; the newest first. */
function versionsOf(rootId: string, maintainers: readonly string[]): string[] {
  const root = eventStore.getEvent(rootId);
  if (!root) return [];
  const authors = [root.pubkey, ...maintainers];
  const updates = eventStore.getByFilters({ kinds: [PR_UPDATE_KIND], authors, "#E": [rootId] });
  return [...updates.sort((a, b) => compareEventsByTime(b, a)), root].flatMap(
    (event) => tagValue(event, "c") ?? [],
  );
}

/** Marks of the commits that a pull request's versions end with lead to what CI built from them. */
export function SiteMarksReader({ ids: [rootId], onMarks }: CiMarksReaderProps) {
  const runs = usePullRequestCiRuns(rootId)?.runs;
  useEffect(() => {
    const marks = new Map<string, ReactNode>();
    for (const [commitId, preview] of nsitePreviewsByCommit(runs ?? []))
      marks.set(commitId, <NsitePreviewLink preview={preview} />);
    onMarks(marks);
  }, [runs, onMarks]);
  return null;
}

/** Makes a mark for each subject that has runs, anew with each change of them or of what is known about their signers. */
function useMarks(
  runs: RunsBySubject | undefined,
  onMarks: (marks: CiMarks) => void,
  draw: (id: string, runs: readonly CiRunGroup[], trust: RunsTrust | undefined) => ReactNode,
): void {
  const all = useMemo(() => runs && [...runs.values()].flat(), [runs]);
  const trust = useRunsTrust(all);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it draws the same as long as the list is the same
  useEffect(() => {
    if (!runs) return;
    const marks = Array.from(
      runs,
      ([id, ofSubject]) => [id ?? "", draw(id ?? "", ofSubject, trust)] as const,
    );
    onMarks(new Map(marks));
  }, [runs, trust, onMarks]);
}
