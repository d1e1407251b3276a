import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { type ReactNode, useEffect, useMemo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { PR_UPDATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { mayReviseItem } from "@/events/items/patch-revisions";
import { tagValue } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime } from "@/lib/newest-first";
import { sortedSetKey } from "@/lib/sets";
import { commitUrl } from "@/links/code-path";
import { eventStore } from "@/nostr/event-store";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { useRepoContext } from "@/repo/repo-context";
import { bestKnownPreview } from "./best-known-preview";
import { checksOf, firstCommitWithRuns } from "./ci-checks";
import type { CiMarks, CiMarksReaderProps } from "./ci-marks";
import { CiStatusBadge } from "./ci-status-badge";
import { JudgedPreviewLink } from "./nsite-preview-links";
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
    <CiStatusBadge runs={runs} trust={trust} to={`${commitUrl(basePath, commitId)}#checks`} />
  ));
  return null;
}

/** Marks of pull requests tell in place how their newest commits did. */
export function PullRequestMarksReader({ ids, onMarks }: CiMarksReaderProps) {
  const { repo } = useRepoContext();
  const runs = usePullRequestsCiRuns(ids);
  const updates = use$(
    () => watchStoredEvents(eventStore, [{ kinds: [PR_UPDATE_KIND], "#E": [...ids] }]),
    [sortedSetKey(ids)],
  );
  const currentRuns = useMemo(() => {
    const updatesOf = groupBy(updates ?? [], (update) => itemsOf(update)[0]);
    const currentOf = (id: string | undefined, runs: readonly CiRunGroup[]) => {
      const commits = commitsOf(id, updatesOf.get(id) ?? [], repo);
      return checksOf(runs, firstCommitWithRuns(commits, runs)).currentRuns;
    };
    return runs && new Map(Array.from(runs, ([id, ofItem]) => [id, currentOf(id, ofItem)]));
  }, [runs, updates, repo]);
  useMarks(currentRuns, onMarks, (_, runs, trust) => (
    <CiStatusBadge runs={runs} trust={trust} align="start" />
  ));
  return null;
}

/** The commits that a pull request ends with, and ended with before it was updated; the newest first. */
function commitsOf(
  rootId: string | undefined,
  updates: readonly NostrEvent[],
  { confirmedMaintainers, roleHistory }: RepositoryView,
): string[] {
  const root = rootId && eventStore.getEvent(rootId);
  if (!root) return [];
  const revisers = { maintainers: new Set(confirmedMaintainers), roleHistory };
  const counted = updates.filter((update) => mayReviseItem(update, root, revisers));
  return [...counted.sort((a, b) => compareEventsByTime(b, a)), root].flatMap(
    (event) => tagValue(event, "c")?.toLowerCase() || [],
  );
}

/** Marks of the commits that a pull request's versions end with lead to what CI built from them. */
export function SiteMarksReader({ ids: [rootId], onMarks }: CiMarksReaderProps) {
  const runs = usePullRequestCiRuns(rootId)?.runs;
  const runsOfCommits = useMemo(() => runs && groupBy(runs, ({ commitId }) => commitId), [runs]);
  useMarks(runsOfCommits, onMarks, (_, runs, trust) => {
    const preview = bestKnownPreview(runs, trust);
    return preview && <JudgedPreviewLink preview={preview} trust={trust} />;
  });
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
