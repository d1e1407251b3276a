/*
 * Offers the buttons that land an item or record that it has landed, each behind a question that
 * spells out what will happen. One shared component holds the dialog, and the buttons fill in its
 * title, text and action. The two that move the branch also list the issues that get closed and
 * warn of commits the reader may not have seen. The button for a blocked merge is the exception:
 * it is disabled and asks nothing.
 */
import { GitMerge } from "lucide-react";
import type { ReactNode } from "react";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { formatCount } from "@/lib/number-text";
import type { LeftOutPush } from "@/repo/items/push-order";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { Name } from "@/ui/name";
import type { FoundMergeCommit } from "../merge/find-merge-commit";
import type { IncludedPullRequest } from "../model/pull-requests-below";
import { IncludedPrsText, LeftOutText, MergeCommitLine } from "./merge-notices";
import { Code, countCommits, type MergedKind } from "./merge-status";

/**
 * The callback belongs to the confirming button inside the dialog; a click on the outer button
 * only opens the question.
 */
interface MergeButtonProps {
  kind: MergedKind;
  branch: string;
  onConfirm: () => void;
}

/** What somebody may not have looked at before they move the branch. */
interface UnseenCommits {
  /** The branch has commits that no maintainer has signed yet. */
  signsOthers: boolean;
  /** A newer version has come while the page was read. */
  isNewVersion: boolean;
  /** Other pull requests whose commits come along. */
  includedPrs: readonly IncludedPullRequest[];
  /** Pushes that don't come along. */
  leftOut: readonly LeftOutPush[];
}

/**
 * For the actions that change the branch. Marking as merged takes the plain props instead, since
 * it brings no commits along and warns of none.
 */
interface MoveButtonProps extends MergeButtonProps {
  unseen: UnseenCommits;
  closes: readonly ItemSummary[];
}

/**
 * Draws nothing for an empty list, so callers needn't check. One issue reads "an issue", three
 * read "3 issues". The list scrolls when it grows long, which keeps the dialog's buttons within
 * reach.
 */
function ClosedIssues({ issues }: { issues: readonly ItemSummary[] }) {
  if (issues.length === 0) return null;
  return (
    <div>
      <p>
        This also closes {issues.length === 1 ? "an issue" : `${formatCount(issues.length)} issues`}, as its
        commits or description ask:
      </p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by keyboard */}
      <ul tabIndex={0} className="mt-1 max-h-34 overflow-y-auto rounded-md border px-2 py-1 text-ink">
        {issues.map(({ id, currentSubject }) => (
          <li key={id} className="flex items-baseline gap-2">
            <span className="shrink-0 font-mono text-xs text-muted">#{id.slice(0, 8)}</span>
            <Name dir="auto">{currentSubject}</Name>
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Each warning depends on its own condition, so several can stand together and with none of them
 * nothing is drawn. Left-out pushes get a paragraph each, keyed by who pushed, while included pull
 * requests share one.
 */
function UnseenWarnings({
  signsOthers,
  isNewVersion,
  includedPrs,
  leftOut,
  branch,
}: UnseenCommits & { branch: string }) {
  return (
    <>
      {isNewVersion && (
        <p className="text-warning">
          New commits came while you were reading. This includes them: look at them first.
        </p>
      )}
      {includedPrs.length > 0 && (
        <p className="text-warning">
          <IncludedPrsText included={includedPrs} />
        </p>
      )}
      {leftOut.map((push) => (
        <p key={push.pubkey} className="text-warning">
          <LeftOutText push={push} />
        </p>
      ))}
      {signsOthers && (
        <p className="text-warning">
          This also signs commits on <Code>{branch}</Code> that no maintainer has signed yet.
        </p>
      )}
    </>
  );
}

/** A button that asks before it acts. When the offer ends, as after a push by somebody else, so does the question. */
function ConfirmedButton({
  label,
  title,
  confirmLabel,
  onConfirm,
  children,
}: {
  /**
   * May hold an icon as well as text, while the title and the confirming label are plain strings.
   */
  label: ReactNode;
  title: string;
  confirmLabel: string;
  onConfirm: () => void;
  children: ReactNode;
}) {
  // The dialog keeps its own open state, with no caller involved. That is why it goes away
  // together with the button when the panel stops offering the action. The description takes a div
  // as its element, because the children bring paragraphs and lists, which HTML doesn't allow
  // inside a paragraph.
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button>{label}</Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription asChild>
            <div className="space-y-2 text-left">{children}</div>
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <AlertDialogAction onClick={onConfirm}>{confirmLabel}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

/**
 * Shared by the working and the blocked button, so that both look the same.
 */
const MERGE_LABEL = (
  <>
    <GitMerge aria-hidden />
    Merge
  </>
);

/**
 * Takes two counts beyond the shared props, and both only shape the wording: how far the target
 * has moved past the item's base, and how many servers get the push.
 */
export function MergeButton({
  kind,
  branch,
  behindCount,
  serverCount,
  unseen,
  closes,
  onConfirm,
}: MoveButtonProps & { behindCount: number; serverCount: number }) {
  // One server gives "server", any other number "servers". With a count of 0 behind, the sentence
  // about the target being ahead is left out. The advice to update the branch first is added for
  // pull requests only.
  return (
    <ConfirmedButton
      label={MERGE_LABEL}
      title={`Merge this ${kind}?`}
      confirmLabel="Confirm merge"
      onConfirm={onConfirm}
    >
      <p>
        This will create a merge commit on <Code>{branch}</Code> and push it to the Grasp server
        {serverCount === 1 ? "" : "s"}.
        {behindCount > 0 && (
          <>
            {" "}
            The target branch is <strong>{countCommits(behindCount)}</strong> ahead of the {kind} base.
            {kind === "PR" && " Consider updating the PR branch first to avoid an outdated merge tree."}
          </>
        )}
      </p>
      <ClosedIssues issues={closes} />
      <UnseenWarnings {...unseen} branch={branch} />
    </ConfirmedButton>
  );
}

/** Another pull request has to land first. */
export function BlockedMergeButton({ parentId }: { parentId: string }) {
  // The visible label is the same as on the working button, so the reason is given in the
  // accessible name, with the first eight characters of the parent's ID.
  return (
    <Button disabled aria-label={`Merge disabled until parent PR #${parentId.slice(0, 8)} lands`}>
      {MERGE_LABEL}
    </Button>
  );
}

/**
 * Leaves out the kind, as the text speaks of patches throughout, and asks for the error that ruled
 * out a real merge.
 */
export function ApplyToTipButton({
  branch,
  mergeStrategyError,
  unseen,
  closes,
  onConfirm,
}: Omit<MoveButtonProps, "kind"> & { mergeStrategyError: string }) {
  // The question explains that commits are replayed without a merge commit and quotes why merging
  // failed, so that whoever confirms knows how the history will differ.
  return (
    <ConfirmedButton
      label="Apply to Tip"
      title="Apply patches to tip?"
      confirmLabel="Confirm apply"
      onConfirm={onConfirm}
    >
      <p>
        The patches could not be merged cleanly against their original base, but they apply cleanly on top of{" "}
        <Code>{branch}</Code>.
      </p>
      <p>
        This will replay the patch commits directly on top of the current branch tip (like <Code>git am</Code>
        ), producing a linear history with no merge commit. The original author and timestamps are preserved;
        you will be recorded as the committer.
      </p>
      <p>Merge strategy failed: {mergeStrategyError}</p>
      <ClosedIssues issues={closes} />
      <UnseenWarnings {...unseen} branch={branch} />
    </ConfirmedButton>
  );
}

/**
 * For a merge that is already on the branch. The commit found there is shown in the question, so
 * that it can be checked before a status is published.
 */
export function MarkMergedButton({
  kind,
  branch,
  commit,
  onConfirm,
}: MergeButtonProps & { commit: FoundMergeCommit }) {
  // The wording follows the evidence: either the merge commit names the item, or all its commits
  // were found on the branch.
  return (
    <ConfirmedButton
      label="Mark merged"
      title="Mark this PR as merged?"
      confirmLabel="Publish merged status"
      onConfirm={onConfirm}
    >
      <p>
        {commit.namesItem ? (
          <>
            We found a recent tavrel-style merge commit on <Code>{branch}</Code> that references this {kind}.
          </>
        ) : (
          <>
            All commits of this {kind} are on <Code>{branch}</Code>.
          </>
        )}
      </p>
      <p>
        This will not push git objects or change the branch. It only publishes the missing merged status
        event.
      </p>
      <MergeCommitLine commit={commit} />
    </ConfirmedButton>
  );
}
