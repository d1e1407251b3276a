/*
 * Draws one push in the timeline of a pull request: who pushed, whether it was forced, and which
 * commits it brought. The update's range goes from rangeOf to usePrCommits, and the commits that
 * come back go through pushedCommits, which takes away what the previous tip already had. As long
 * as there is no such result, a single row for the tip takes the place of the list and says
 * whether the commits may still come. Both kinds of rows use the same set of latest commits to
 * mark what is superseded.
 */
import { GitCommitHorizontal } from "lucide-react";
import { useMemo } from "react";
import { CiMark } from "@/ci/runs/ci-marks";
import { displayCommitsFromSubjects } from "@/code/history/commit-graph-layout";
import { CompactCommitGraphList } from "@/code/history/compact-commit-graph-list";
import { DeletionRequestDialog } from "@/conversation/comments/deletion-dialog";
import { EventTime, TimelineRow } from "@/conversation/timeline/timeline-row";
import type { CommitRange } from "@/diff/commit-diff";
import type { RepoCoordinate } from "@/events/coordinates";
import { briefCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTitle } from "@/git/objects/commit-text";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";
import { commitUrl } from "@/links/code-path";
import { isSupersededCommit, type PrUpdateRevision } from "@/patches/model/pull-request-model";
import { useMergeSourceBranches } from "@/patches/model/use-merge-source-branches";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { useAnchorHighlight } from "@/ui/use-anchor-highlight";
import { OutdatedBadge } from "../item-page/outdated-badge";
import { pushedCommits } from "./pushed-commits";
import { areCommitsAwaited, type PrCode } from "./use-pr-code";
import { usePrCommits } from "./use-pr-commits";

interface PrUpdateEntryProps {
  update: PrUpdateRevision;
  /**
   * Shown from 2 on.
   */
  revisionNumber: number;
  code: PrCode;
  /** The tip that the update replaced. */
  previousTipCommitId: string | undefined;
  /** The commits of the newest version, once they are known. */
  latestCommitIds: ReadonlySet<string> | undefined;
  repoCoords: readonly RepoCoordinate[];
  prBasePath: string;
}

/** Undefined while nobody knows where it was branched off, and for an update that names no commit. */
function rangeOf(
  { tipCommitId, mergeBase: claimed }: PrUpdateRevision,
  { newest, mergeBase }: PrCode,
): CommitRange | undefined {
  // The newest version has its range already, which goes before any merge base that the update
  // claims. If neither names a tip, this gives undefined as well.
  if (newest.range?.tipCommitId === tipCommitId) return newest.range;
  // The update's own claim comes first; without one, the bases that were worked out for the pull
  // request have to do.
  const bases = claimed ? ([claimed] as const) : mergeBase.bases;
  if (!tipCommitId || !bases) return undefined;
  // Without a range of the newest version there are no fallback addresses, and the update is still
  // read from the pool.
  return { tipCommitId, bases, fallbackUrls: newest.range?.fallbackUrls };
}

/**
 * One shared set, so that the memo in PrUpdateEntry sees the same object at each render of a
 * superseded update.
 */
const NOTHING: ReadonlySet<string> = new Set();

const HIGHLIGHTS = { strong: "ring-2 ring-accent", subtle: "ring-1 ring-accent/40", none: "" };

/** A push to a pull request in its timeline. */
export function PrUpdateEntry(props: PrUpdateEntryProps) {
  const { update, revisionNumber, code, previousTipCommitId, latestCommitIds, repoCoords, prBasePath } =
    props;
  const { updateEvent: event, pubkey, superseded, tipCommitId } = update;
  const { git } = useRepoContext();
  const range = rangeOf(update, code);
  const { state } = usePrCommits(git.pool, range);
  // What else the previous tip may be found in without the push being forced. For a current update
  // these are the newest commits and their bases, so a previous tip that has landed in the base
  // doesn't count as replaced. A superseded update is judged by its own commits alone. While
  // latestCommitIds is undefined, a current update has no result yet.
  const standsOn = superseded ? NOTHING : latestCommitIds;
  const pushed = useMemo(
    () =>
      state.status === "read" && standsOn
        ? pushedCommits(state.value, standsOn, previousTipCommitId)
        : undefined,
    [state, standsOn, previousTipCommitId],
  );
  // A link to this entry has to cut the event's id to the same 15 characters, or it finds no
  // element.
  const anchorId = event.id.slice(0, 15);
  const { ref, highlight } = useAnchorHighlight(anchorId);
  // Compared with the signer of this update, which decides who is offered the deletion request.
  const isOwn = useActivePubkey() === pubkey;
  return (
    <div
      id={anchorId}
      ref={ref}
      className={mergeClassNames(
        "scroll-mt-20 rounded-md transition-shadow duration-700",
        HIGHLIGHTS[highlight],
      )}
    >
      <TimelineRow
        icon={<GitCommitHorizontal aria-hidden />}
        actions={
          <>
            {isOwn && <DeletionRequestDialog event={event} repoCoords={repoCoords} label="PR update" />}
            <EventActionBar event={event} />
          </>
        }
        details={
          <>
            {pushed
              ? pushed.commits.length > 0 && <PushedCommits {...props} commits={pushed.commits} />
              : tipCommitId && (
                  <UnreadCommit
                    {...props}
                    tip={tipCommitId}
                    subject={
                      areCommitsAwaited(git, code, range, state)
                        ? "Loading commits…"
                        : "(commits not available)"
                    }
                  />
                )}
            <CiMark id={tipCommitId} />
          </>
        }
      >
        <UserLink pubkey={pubkey} /> {pushed?.isForced ? "force pushed" : "pushed"}{" "}
        {revisionNumber > 1 && `(revision ${revisionNumber})`}
        {superseded && <OutdatedBadge commitsHref={`${prBasePath}/commits`} />}
        <EventTime event={event} />
      </TimelineRow>
    </div>
  );
}

function PushedCommits({
  update: { superseded, tipCommitId = "" },
  code: { target },
  latestCommitIds,
  prBasePath,
  commits,
}: PrUpdateEntryProps & { commits: readonly GitCommit[] }) {
  const mergeSourceNames = useMergeSourceBranches(commits, target.targetBranchName);
  // Keeps the order of `commits`, because the list gets both these rows and the commits themselves
  // for its graph.
  const rows = commits.map(({ hash, message }) => ({
    key: hash,
    hash,
    shortHash: briefCommitId(hash),
    subject: commitTitle(message),
    superseded: isSupersededCommit(hash, superseded, latestCommitIds),
    href: commitUrl(prBasePath, hash),
  }));
  // The line goes on above the rows if the version is superseded but its tip is still among the
  // newest commits: later pushes then built on it. If the tip was replaced, the graph ends there.
  return (
    <CompactCommitGraphList
      rows={rows}
      graphCommits={commits}
      continuesAbove={superseded && latestCommitIds?.has(tipCommitId) === true}
      collapseMergedCommits
      mergeSourceNames={mergeSourceNames}
    />
  );
}

/** Stands for the commits of a version that are being read, or that no server has. */
function UnreadCommit({
  update: { superseded },
  latestCommitIds,
  prBasePath,
  tip,
  subject,
}: PrUpdateEntryProps & { tip: string; subject: string }) {
  // Just the tip's id is known here, so the subject is a message about the state of the read, and
  // the graph's commit is made from this row.
  const row = {
    key: tip,
    hash: tip,
    shortHash: briefCommitId(tip),
    subject,
    superseded: isSupersededCommit(tip, superseded, latestCommitIds),
    href: commitUrl(prBasePath, tip),
  };
  return (
    <CompactCommitGraphList rows={[row]} graphCommits={displayCommitsFromSubjects([row])} continuesBelow />
  );
}
