/*
 * Shows which code a comment is about, and folds the thread below it. `InlineCommentBanner` places
 * `InlineCommentContext` above the thread; that one parses the location from the event and takes
 * the link's base and the reader of lines from the surrounding `CommentThreadContext`. The lines
 * themselves are requested once their placeholder comes near the viewport, then drawn by
 * `SnippetLines`. If they can't be had, the file name and line remain.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { FileCode, Minus } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Link } from "react-router";
import {
  type InlineCommentLocation,
  isInlineCodeComment,
  parseInlineCommentLocation,
} from "@/events/discussion/inline-comment-event";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { nameText } from "@/ui/name";
import { diffFileAnchorId, diffLineAnchorId } from "@/ui/source-text/line-anchors";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { useNearViewport } from "@/ui/use-near-viewport";
import { type InlineCommentDiffSnippet, useCommentThread } from "./comment-thread-context";

const LINK_TITLE = "View in Files Changed";

/**
 * The lines in the diff of the pull request, or of the commit that was commented on. Its last commit stands for all
 * that it changes.
 */
function changedFilesPath(
  prBasePath: string,
  tipCommitId: string | undefined,
  location: InlineCommentLocation,
): string {
  const { filePath = "", commitId, lineRange, lineSide } = location;
  const file = diffFileAnchorId(filePath);
  const anchor = lineRange ? diffLineAnchorId(file, lineRange[1], lineSide ?? "new") : file;
  // With "abc" as the last commit, a comment on "abc" or on no commit leads to `files`, and one on
  // "def" to `commit/def`. If the last commit is unknown, any named commit gets its own page.
  const isOnOneCommit = commitId !== undefined && commitId !== tipCommitId;
  return `${prBasePath}/${isOnOneCommit ? `commit/${commitId}` : "files"}#${anchor}`;
}

/** The code that a comment is about: file, lines and a few of them as they stood. */
export function InlineCommentContext({ event }: { event: NostrEvent }) {
  // Undefined outside a provider; the file name then shows without a link or a snippet.
  const thread = useCommentThread();
  const location = parseInlineCommentLocation(event);
  const { filePath, line, lineRange } = location;
  if (!isInlineCodeComment(event) || !filePath || thread?.hideInlineCommentBanner) return null;
  const link = thread?.prBasePath && changedFilesPath(thread.prBasePath, thread.tipCommitId, location);
  return (
    <div className="overflow-hidden rounded-md border text-xs">
      <p className="flex min-w-0 items-center gap-1.5 bg-raised px-2 py-1 font-mono text-muted">
        <FileCode className="size-3.5 shrink-0" aria-hidden />
        <span className="min-w-0 wrap-anywhere">
          {link ? (
            <Link to={link} title={LINK_TITLE} className="touch-target text-accent hover:underline">
              {nameText(filePath)}
            </Link>
          ) : (
            nameText(filePath)
          )}
          {line && `:${line}`}
        </span>
      </p>
      {lineRange && thread?.getDiffSnippet && <DiffSnippet location={location} link={link} />}
    </div>
  );
}

/**
 * The strings are stages and an array is the result, so `typeof` is enough to tell them apart.
 * "none" stands both for lines that can't be shown and for a failed read.
 */
type SnippetState = "waiting" | "reading" | "none" | InlineCommentDiffSnippet;

/** Read once, when people come near it: the lines may have to come from a git server. */
function useDiffSnippet(location: InlineCommentLocation, isNear: boolean): SnippetState {
  const getDiffSnippet = useCommentThread()?.getDiffSnippet;
  const [state, setState] = useState<SnippetState>("waiting");
  // biome-ignore lint/correctness/useExhaustiveDependencies: a comment never changes, and what was read is kept
  useEffect(() => {
    const { filePath = "", lineRange, lineSide, commitId } = location;
    // Until the placeholder is near, the state stays "waiting" and nothing is requested. The check
    // for a reader and a range repeats what `InlineCommentContext` requires before it draws a
    // snippet at all.
    if (!isNear || !getDiffSnippet || !lineRange) return;
    setState("reading");
    // The second handler turns a failure into "none"; without it the rejection would go unhandled
    // and "Loading…" would stay for good.
    getDiffSnippet(filePath, lineRange, lineSide, commitId).then(
      (snippet) => setState(snippet ?? "none"),
      () => setState("none"),
    );
  }, [isNear]);
  return state;
}

function DiffSnippet({ location, link }: { location: InlineCommentLocation; link: string | undefined }) {
  // The ref sits on the placeholder, so that has to be drawn first: its nearness is what starts
  // the reading.
  const { ref, isNear } = useNearViewport<HTMLDivElement>();
  const snippet = useDiffSnippet(location, isNear);
  if (snippet === "none") return null;
  if (typeof snippet === "string") {
    return (
      <div ref={ref} className="border-t px-2 py-1 text-muted">
        Loading…
      </div>
    );
  }
  const lines = <SnippetLines snippet={snippet} />;
  if (!link) return lines;
  // The file name above already links to the same place, so this larger link is left out of the
  // tab order.
  return (
    <Link to={link} title={LINK_TITLE} tabIndex={-1} className="block">
      {lines}
    </Link>
  );
}

function SnippetLines({ snippet }: { snippet: InlineCommentDiffSnippet }) {
  // For a neighbouring line, two lines in range and another neighbour, these are 1 and 2, where
  // the upper and lower edges are drawn. If no line is in range both are -1, which matches no
  // index, and no edge appears.
  const first = snippet.findIndex(({ isInRange }) => isInRange);
  const last = snippet.findLastIndex(({ isInRange }) => isInRange);
  return (
    <div className="overflow-x-auto border-t font-mono">
      {snippet.map(({ prefix, content, lineNum, isInRange }, index) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the snippet
          key={index}
          className={mergeClassNames(
            "flex min-w-max border-l-2 border-l-transparent leading-5",
            isInRange
              ? "border-l-info bg-info-soft"
              : ["text-muted blur-[0.8px]", prefix === "+" && "bg-added", prefix === "-" && "bg-removed"],
            index === first && "border-t border-t-info/40",
            index === last && "border-b border-b-info/40",
          )}
        >
          <span className="w-12 shrink-0 px-2 text-right text-muted tabular-nums select-none">{lineNum}</span>
          <span className="w-4 shrink-0 select-none">{prefix}</span>
          <span className="whitespace-pre">{inWrittenOrder(content)}</span>
        </div>
      ))}
    </div>
  );
}

/** A thread that begins with a comment on code, below the lines it is about. */
export function InlineCommentBanner({
  event,
  isResolved,
  children,
}: {
  event: NostrEvent;
  /** Then its resolution folds it. */
  isResolved: boolean;
  children: ReactNode;
}) {
  // This fold counts only while the thread is unresolved. Once `isResolved` is set, the children
  // are always drawn here and `CommentTree` decides about folding, so that two folds don't
  // compete. Collapsing removes the children from the page, along with the state of the components
  // inside.
  const [isOpen, setOpen] = useState(true);
  return (
    <div className="space-y-2 px-4 pt-3">
      {!isResolved && <p className="text-xs text-muted">inline code comment on:</p>}
      <InlineCommentContext event={event} />
      {isOpen || isResolved ? (
        <div className="relative -mr-4 border-l-2 border-info/50">
          {!isResolved && (
            <Button
              variant="ghost"
              size="icon"
              title="Collapse inline thread"
              aria-label="Collapse inline thread"
              className="touch-target absolute top-1 -left-2.5 size-4 rounded-full border-line bg-surface text-muted max-md:size-5 [&_svg]:size-2.5"
              onClick={() => setOpen(false)}
            >
              <Minus aria-hidden />
            </Button>
          )}
          {children}
        </div>
      ) : (
        <Button
          variant="ghost"
          size="sm"
          aria-label="Show inline thread"
          className="w-full justify-start text-muted"
          onClick={() => setOpen(true)}
        >
          show inline thread
        </Button>
      )}
    </div>
  );
}
