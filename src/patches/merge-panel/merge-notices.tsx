/*
 * Renders the boxes of the merge panel that explain why a merge is special, risky, blocked or
 * failed. The exported components build on Notice, which fixes frame and colour, except for the
 * few that give only a line of text for use inside a box or elsewhere. Nothing here holds state or
 * starts work on its own: the facts come in as props, and buttons hand the click back through
 * callbacks. Which box applies is mostly the caller's choice; MergeBaseNotice is the exception, as
 * it picks between several boxes and may render nothing.
 */
import { Copy } from "lucide-react";
import { Fragment, type ReactNode } from "react";
import { Link } from "react-router";
import type { MergeConflict } from "@/diff/merging/merge-failure";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { PlacedRef } from "@/events/repository/state-event";
import type { StackItem } from "@/events/threads/pull-request-stacks";
import { shortCommitId } from "@/git/objects/commit-ids";
import { commitTitle } from "@/git/objects/commit-text";
import { UserName } from "@/identity/people/user-link";
import { unique } from "@/lib/sets";
import { cloneUrlLabel, describeNonGraspServer } from "@/links/clone-url-text";
import { commitsUrl, comparePath } from "@/links/code-path";
import type { RelayAnswer } from "@/nostr/outbox/publish-to-each-relay";
import type { LeftOutPush } from "@/repo/items/push-order";
import { KeptRefsText } from "@/repo/kept-refs-text";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { Names, nameText } from "@/ui/name";
import type { FoundMergeCommit, MergeCommitSearch } from "../merge/find-merge-commit";
import { MERGE_SCAN_LOOKBACK_STEP } from "../merge/find-merge-commit";
import type { MergeBaseMismatch } from "../merge-analysis/mergeability";
import type { IncludedPullRequest } from "../model/pull-requests-below";
import { Code, type MergedKind } from "./merge-status";
import type { StatePublication } from "./state-relay-check";

/**
 * The keys double as the type of Notice's look prop, so a new look needs only an entry here. The
 * entries set border and background colours alone; spacing and text size stay in Notice.
 */
const LOOKS = {
  neutral: "border-line bg-page",
  warning: "border-warning/40 bg-warning-soft",
  danger: "border-danger/50 bg-closed-soft",
} as const;

/**
 * Shared frame of the boxes below. Without a title the heading paragraph is left out altogether,
 * so children that follow must make sense on their own.
 */
function Notice({
  look = "neutral",
  title,
  role,
  children,
}: {
  look?: keyof typeof LOOKS;
  title?: string;
  role?: "alert";
  children: ReactNode;
}) {
  return (
    <div
      role={role}
      className={mergeClassNames("space-y-1 rounded-md border px-3 py-2 text-sm wrap-anywhere", LOOKS[look])}
    >
      {title && <p className="font-semibold">{title}</p>}
      {children}
    </div>
  );
}

/** The base that a pull request names isn't the one that history gives. Both stack parents are null when there is none. */
export function MergeBaseNotice({
  mismatch,
  openStackParent,
  mergedStackParent,
  branch,
}: {
  /**
   * Read only in the last case, where both commits are shown in short form for comparison. The two
   * stack cases explain the difference by themselves and leave it aside.
   */
  mismatch: MergeBaseMismatch;
  openStackParent: StackItem | null;
  /**
   * Three values with different results: an item gives the neutral box about the merged parent,
   * null gives the warning, and undefined gives no box at all.
   */
  mergedStackParent: StackItem | null | undefined;
  branch: string;
}) {
  // An open parent comes first, whatever mergedStackParent holds: it has to land before this PR,
  // so that is the advice that matters.
  if (openStackParent) {
    return (
      <Notice title={`Stacked on open PR #${openStackParent.rootId.slice(0, 8)}.`}>
        <p>
          “{openStackParent.subject}” provides this PR's recorded base. Merge that parent into{" "}
          <Code>{branch}</Code> first; this PR can be merged after it lands.
        </p>
      </Notice>
    );
  }
  if (mergedStackParent) {
    return (
      <Notice title="Stack parent already merged.">
        <p>
          This PR was opened before its stack parent “{mergedStackParent.subject}” was merged, so this merge
          uses Git's computed base.
        </p>
      </Notice>
    );
  }
  // Must stay a strict comparison with undefined. A test for any falsy value would also catch
  // null, and the warning below would then never be shown.
  if (mergedStackParent === undefined) return null;
  return (
    <Notice look="warning" title="Incorrect merge base in PR.">
      <p>
        The PR's recorded <Code>merge-base</Code> does not match the common ancestor computed from git
        history. The PR author's tooling likely miscalculated it — treat the PR's metadata with caution.
      </p>
      <p className="font-mono text-xs">
        claimed {shortCommitId(mismatch.claimed)} · computed {shortCommitId(mismatch.computed)}
      </p>
      <p>This merge uses the computed base, so no commits will be orphaned.</p>
    </Notice>
  );
}

/** What was to be looked at under other titles may never have been, or was refused. */
export function IncludedPrsNotice({ included }: { included: readonly IncludedPullRequest[] }) {
  return (
    <Notice look="warning">
      <p>
        <IncludedPrsText included={included} />
      </p>
    </Notice>
  );
}

/**
 * Words for the brackets after each title. The Record type demands an entry for every status, so a
 * status added to IncludedPullRequest fails to compile until it has its text here.
 */
const PLACES: Readonly<Record<IncludedPullRequest["status"], string>> = {
  open: "still open",
  draft: "still a draft",
  closed: "closed",
  resolved: "merged without them",
};

/**
 * The sentence without its box, for places that bring their own frame. One PR gives “another PR:
 * “A” (still open).”, two give “other PRs: “A” (still open), “B” (closed).”. It expects at least
 * one entry, since the list follows the colon directly.
 */
export function IncludedPrsText({ included }: { included: readonly IncludedPullRequest[] }) {
  return (
    <>
      This also merges the commits of {included.length === 1 ? "another PR" : "other PRs"}:{" "}
      {included.map(({ rootId, subject, status }, i) => (
        <Fragment key={rootId}>
          {i > 0 && ", "}“{nameText(subject)}” ({PLACES[status]})
        </Fragment>
      ))}
      .
    </>
  );
}

/** Clocks may be wrong: what somebody else pushed may be the later one. */
export function LeftOutNotice({ push }: { push: LeftOutPush }) {
  return (
    <Notice look="warning">
      <p>
        <LeftOutText push={push} />
      </p>
    </Notice>
  );
}

/**
 * Two cases hang on whether commits is there at all, not on its length: without it the push
 * couldn't be read, so the text can only say that something may be lacking. With it, titles are
 * taken from the messages first and made unique after that, so two commits titled “Fix typo” are
 * named once.
 */
export function LeftOutText({ push: { pubkey, commits } }: { push: LeftOutPush }) {
  // Made once for both sentences below, of which only one is rendered.
  const who = <UserName pubkey={pubkey} noHoverCard />;
  return (
    <>
      {commits ? (
        <>
          The newest version lacks commits that {who} pushed shortly before it, or has them in another form:{" "}
          <Names>{unique(commits.map(({ message }) => commitTitle(message)))}</Names>.
        </>
      ) : (
        <>What {who} pushed shortly before the newest version can't be read, and may not be in it.</>
      )}{" "}
      If anything is missing, have it pushed again on top of the newest version.
    </>
  );
}

/** The look for an earlier merge ended before it was sure that there is none. */
export function ScanLimitNotice({
  search,
  isBaseStated,
  onLookBack,
}: {
  /**
   * Two numbers of it are used for different things: scannedCount says how far the last look
   * really came, maxTotal is the limit it had. The next limit is counted from maxTotal, so with a
   * limit of 200 and a step of 100 the text promises 300, even if fewer than 200 were scanned.
   */
  search: MergeCommitSearch;
  /**
   * Decides how strongly the gap is put. With a stated base the search had a definite place to
   * reach and didn't, so an earlier merge stays a real possibility; without one there is only a
   * likelihood to speak of.
   */
  isBaseStated: boolean;
  /**
   * Has to raise the limit by MERGE_SCAN_LOOKBACK_STEP, as the text beside the button announces
   * that sum.
   */
  onLookBack: () => void;
}) {
  return (
    <Notice title={`Already-merged check stopped after ${search.scannedCount} commits.`}>
      <p>
        {isBaseStated
          ? "It did not reach the stated merge base, so this item may already be merged further back in history."
          : "Older merges are possible but unlikely unless this repository has very high activity."}
      </p>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1 pt-1">
        <Button variant="outline" size="sm" onClick={onLookBack}>
          Look back further
        </Button>
        <span className="text-muted">
          Next scan checks up to {search.maxTotal + MERGE_SCAN_LOOKBACK_STEP} commits.
        </span>
      </div>
    </Notice>
  );
}

/**
 * The two spaces after the hash are a string expression and the paragraph keeps white space, or
 * the browser would fold them into one. An empty subject falls back to “merge commit” as well,
 * because the test is for falsy values.
 */
export function MergeCommitLine({ commit }: { commit: FoundMergeCommit }) {
  return (
    <p className="font-mono text-xs whitespace-pre-wrap wrap-anywhere">
      {shortCommitId(commit.hash)}
      {"  "}— {commit.subject || "merge commit"}
    </p>
  );
}

export function DetectedMergeNotice({
  commit,
  kind,
  branch,
}: {
  /**
   * Its namesItem tells which evidence was found: a merge commit that names the item, or merely
   * that all its commits are on the branch. The text must not claim the first when only the second
   * holds.
   */
  commit: FoundMergeCommit;
  kind: MergedKind;
  branch: string;
}) {
  return (
    <Notice title={`This ${kind} appears to already be merged.`}>
      <p>
        {commit.namesItem ? (
          <>
            We found a recent tavrel-style merge commit on <Code>{branch}</Code>
          </>
        ) : (
          <>
            All its commits are on <Code>{branch}</Code>
          </>
        )}
        , but no merged status event is present yet.
      </p>
      <MergeCommitLine commit={commit} />
    </Notice>
  );
}

/** What a branch has beyond its signed state. Only the word of a server stands for it. */
export interface UnsignedCommits {
  /** Undefined when nobody has signed anything for the branch. */
  readonly signedHead: string | undefined;
  /**
   * The commit that the branch is at on the server, and the far end of the link in the notice.
   */
  readonly head: string;
  /** Undefined when only a push has met them. */
  readonly sourceUrl: string | undefined;
}

/** Whoever merges signs all that the branch holds. */
export function UnsignedCommitsNotice({
  commits: { signedHead, head, sourceUrl },
  branch,
  basePath,
}: {
  commits: UnsignedCommits;
  branch: string;
  basePath: string;
}) {
  // The link shows as little as possible to look through: with a signed head it compares that
  // commit with the new head, so only the unsigned part appears. Where nothing was signed there is
  // no starting point, and it lists the commits from head instead.
  return (
    <Notice look="warning" title="This branch has commits that no maintainer has signed.">
      <p>
        They come from {sourceUrl ? cloneUrlLabel(sourceUrl) : "one of its git servers"}. A merge signs them
        as part of <Code>{branch}</Code>:{" "}
        <Link
          to={signedHead ? comparePath(basePath, signedHead, head) : commitsUrl(basePath, head)}
          className="text-accent hover:underline"
        >
          look at them first
        </Link>
        .
      </p>
    </Notice>
  );
}

/** The next state names all branches and tags: what it left out, servers would drop. */
export function KeptRefsNotice({ refs }: { refs: readonly PlacedRef[] }) {
  return (
    <Notice title="What a former maintainer pushed stays.">
      <KeptRefsText refs={refs} act="A merge" />
    </Notice>
  );
}

/** Somebody signed a commit that no git server has got: a merge goes on from what was there before. */
export function LostCommitNotice({ head, basePath }: { head: string; basePath: string }) {
  // The link leads to head, which is the commit that the servers do have and the merge builds on.
  // The lost signed commit itself has nothing to show.
  return (
    <Notice look="warning" title="The newest signed commit of this branch is on no git server.">
      <p>
        A merge goes on from{" "}
        <Link to={commitsUrl(basePath, head)} className="text-accent hover:underline">
          what the servers have
        </Link>
        . If somebody is pushing at the moment, wait for that.
      </p>
    </Notice>
  );
}

/** For repositories with servers that the client can't push to. */
function whyNoPush({ additionalGitServerUrls }: RepositoryView): string {
  // Asked for before the length is looked at, so its answer has to read well for an empty list
  // too. One or more additional servers give “also lists”, none gives “uses”.
  const server = describeNonGraspServer(additionalGitServerUrls);
  return additionalGitServerUrls.length > 0
    ? `This repository also lists ${server} as a git server, so brambleport can't safely update every advertised server.`
    : `This repository uses ${server}, so merging directly from brambleport isn't supported.`;
}

/** What only git itself can merge. */
export function LocalMergeBox({
  repo,
  reason = whyNoPush(repo),
  command,
  onCopy,
}: {
  /**
   * Needed only to work out the default reason. It has to stand before reason in the parameter
   * pattern, because defaults are evaluated from left to right and this one reads repo.
   */
  repo: RepositoryView;
  /**
   * Passing undefined has the same effect as leaving it out: whyNoPush supplies the sentence. It
   * is followed directly by “To merge, run this”, so it should be a full sentence with its own
   * full stop.
   */
  reason: string | undefined;
  command: string;
  /**
   * Called for a click anywhere on the command, which is the button's label. Writing to the
   * clipboard is left to the caller.
   */
  onCopy: () => void;
}) {
  return (
    <Notice>
      <p>{reason} To merge, run this from your local repo:</p>
      <Button
        variant="outline"
        className="h-auto w-full justify-between py-2 font-mono text-xs whitespace-normal max-md:h-auto max-md:text-xs"
        onClick={onCopy}
      >
        <span className="text-left wrap-anywhere">{command}</span>
        <Copy aria-hidden />
      </Button>
    </Notice>
  );
}

/**
 * The reason lands in brackets in the middle of a sentence, so it should be a phrase without a
 * full stop.
 */
export function ApplyOnlyNotice({ reason }: { reason: string }) {
  return (
    <Notice look="warning" title="Merge strategy unavailable.">
      <p>
        Patches apply cleanly against the current tip but not against the original base ({reason}). Applying
        will produce a linear history without a merge commit.
      </p>
    </Notice>
  );
}

/**
 * One path can conflict in several patches of a series, so the path alone would give duplicate
 * keys. With the patch index in front, patches 0 and 2 that both touch a.ts get “0 a.ts” and “2
 * a.ts”.
 */
export function ConflictList({ conflicts }: { conflicts: readonly MergeConflict[] }) {
  return (
    <Notice look="danger" title="Conflicting files:">
      <ul className="space-y-0.5">
        {conflicts.map(({ path, reason, patchIndex }) => (
          <li key={`${patchIndex} ${path}`}>
            <code className="font-mono text-xs">{nameText(path)}</code> — {reason}
          </li>
        ))}
      </ul>
    </Notice>
  );
}

/** Why a merge failed before anything was pushed, or after it. */
export function FailureBox({
  error,
  publication,
  onRetry,
}: {
  error: string;
  /**
   * Undefined when there is no announced state event to report on; the box then holds just the
   * error and the retry button. Otherwise the event id and each relay's answer are listed, which
   * helps to see how far the merge came.
   */
  publication: StatePublication | undefined;
  onRetry: () => Promise<void>;
}) {
  // The alert role sits on the error sentence and not on the whole box, so a screen reader isn't
  // made to read out event id and relay answers with it.
  return (
    <Notice look="danger">
      <p role="alert">{error}</p>
      {publication && (
        <div className="font-mono text-xs">
          <p>State event: {publication.event.id}</p>
          <ul>
            {publication.answers.map((answer) => (
              <li key={answer.from}>
                {answer.from}: {describeAnswer(answer)}
                {answer.message && ` — ${answer.message}`}
              </li>
            ))}
          </ul>
        </div>
      )}
      <RetryButton onRetry={onRetry} />
    </Notice>
  );
}

/**
 * Checks ok first, so failure counts only for answers that weren't accepted. Whatever is neither a
 * timeout nor a transport failure, a missing failure included, is taken as a refusal by the relay
 * itself.
 */
function describeAnswer({ ok, failure }: RelayAnswer): string {
  if (ok) return "Accepted";
  if (failure === "timeout") return "Acknowledgment timed out";
  return failure === "transport" ? "No acknowledgment received" : "Rejected by relay";
}
