/*
 * Renders the commit list that belongs to the first post, along one of two paths. A patch series
 * turns the commits already held in the item into rows at once. A pull request needs a range, made
 * from its event's tags and the merge base, whose commits are read before they can be listed; rows
 * that the newest version no longer contains are marked as superseded. Until that read is done, a
 * single row for the tip holds their place.
 */
import { CiMark } from "@/ci/runs/ci-marks";
import type { CommitRange } from "@/diff/commit-diff";
import { tagValue } from "@/events/tag-values";
import { commitTitle } from "@/git/objects/commit-text";
import { commitUrl } from "@/links/code-path";
import { toNevent } from "@/links/event-reference";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useMergeSourceBranches } from "@/patches/model/use-merge-source-branches";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { ItemCommits } from "../item-page/item-commits";
import { areCommitsAwaited, type PrCode } from "./use-pr-code";
import { usePrCommits } from "./use-pr-commits";

interface FirstCommitsProps {
  pr: PrItem;
  code: PrCode;
  /** The commits of the newest version, once they are known and there are several. */
  latestCommitIds: ReadonlySet<string> | undefined;
  prBasePath: string;
}

/** The commits that a pull request or patch series began with, in its first post. */
export function FirstCommits(props: FirstCommitsProps) {
  return props.pr.itemType === "patch" ? <FirstPatches {...props} /> : <FirstVersion {...props} />;
}

/**
 * A patch that names no commit goes by its event id instead, and noCommitId tells the list that
 * such a hash is no commit id. Links are built from the event id in both cases.
 */
function FirstPatches({ pr: { initialPatchCommits = [], revisions }, prBasePath }: FirstCommitsProps) {
  const relays = useRepoRelays();
  const commits = initialPatchCommits.map(({ commitId, eventId, subject }) => ({
    hash: commitId ?? eventId,
    noCommitId: commitId === undefined,
    subject,
    href: `${prBasePath}/commit/${toNevent(eventId, relays)}`,
  }));
  return (
    <ItemCommits
      commits={commits}
      superseded={revisions[0]?.superseded === true}
      latestHref={`${prBasePath}/commits`}
    />
  );
}

/** What a pull request began with; undefined while it is the newest version as well. */
function firstRange({ event, revisions }: PrItem, { newest, mergeBase }: PrCode): CommitRange | undefined {
  const tipCommitId = tagValue(event, "c");
  const claimed = tagValue(event, "merge-base");
  // A merge base named in the event goes before the computed ones. Those can be undefined, and
  // then there is no range to read.
  const bases = claimed ? ([claimed] as const) : mergeBase.bases;
  if (revisions.length === 0 || !tipCommitId || !bases) return undefined;
  return { tipCommitId, bases, fallbackUrls: newest.range?.fallbackUrls };
}

function FirstVersion({ pr, code, latestCommitIds, prBasePath }: FirstCommitsProps) {
  const { git } = useRepoContext();
  const hasUpdates = pr.revisions.length > 0;
  const ownRange = firstRange(pr, code);
  const own = usePrCommits(git.pool, ownRange).state;
  // Without updates the first version is also the newest, so the state already held in code is
  // shown. ownRange is undefined then, but usePrCommits still has to run above, since hooks must
  // be called on every render.
  const [range, state] = hasUpdates ? [ownRange, own] : [code.newest.range, code.commits.state];
  const read = state.status === "read" ? state.value : [];
  const mergeSourceNames = useMergeSourceBranches(read, code.target.targetBranchName);

  const tip = tagValue(pr.event, "c");
  // Only a definite false counts: while latestCommitIds is undefined the comparison fails, and
  // nothing is marked as replaced.
  const isReplaced = (hash: string) => hasUpdates && latestCommitIds?.has(hash) === false;
  const commitOf = (hash: string, subject: string) => ({
    hash,
    subject,
    href: commitUrl(prBasePath, hash),
    superseded: isReplaced(hash),
  });
  const placeholder = areCommitsAwaited(git, code, range, state)
    ? "Loading commits…"
    : "(commits not available)";
  const unread = tip && state.status !== "read" ? [commitOf(tip, placeholder)] : [];
  return (
    <>
      <ItemCommits
        commits={
          read.length > 0 ? read.map(({ hash, message }) => commitOf(hash, commitTitle(message))) : unread
        }
        isComplete={read.length > 0}
        graphCommits={read}
        continuesAbove={tip !== undefined && latestCommitIds?.has(tip) === true}
        collapseMergedCommits
        mergeSourceNames={mergeSourceNames}
        superseded={tip !== undefined && isReplaced(tip)}
        latestHref={`${prBasePath}/commits`}
      />
      <CiMark id={tip} />
    </>
  );
}
