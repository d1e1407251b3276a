/*
 * Draws one commit as a row of fixed height, from its piece of the graph to the button that copies
 * its hash. The row is memoized with its own comparison: the graph row is compared by content,
 * since a new layout makes new objects, while the other props are compared by identity. Callers
 * therefore have to keep passing the same `commit` and `refLabels` objects for unchanged rows, or
 * the saving is lost. The links are plain anchors without click handlers, so the row depends on a
 * handler further up to open them within the app.
 */
import { Check, Copy, GitBranch, Tag } from "lucide-react";
import { memo } from "react";
import { CiMark } from "@/ci/runs/ci-marks";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp, commitTitle } from "@/git/objects/commit-text";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime } from "@/lib/time-text";
import { commitUrl } from "@/links/code-path";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { Name, nameText } from "@/ui/name";
import { rem } from "@/ui/rem";
import type { RefListItem } from "../refs/ref-list";
import type { GraphRow } from "./commit-graph-layout";
import { CommitGraphCell } from "./commit-graph-row";

/**
 * Further labels are only counted: five labels give three badges and "+2".
 */
const MOST_REF_LABELS = 3;

/**
 * A prop added here must also be added to the comparison at the end of `CommitHistoryRow`.
 * Otherwise a change in that prop alone would not redraw the row.
 */
interface CommitHistoryRowProps {
  commit: GitCommit;
  /** Of the repository. */
  basePath: string;
  /** Needs `graphColumnStyle` on an element around the rows. */
  graphRow?: GraphRow;
  graphFlip?: boolean;
  /**
   * Sets the height of both the row and the drawing in its graph cell. The two must agree for the
   * lines to run from edge to edge and meet those of the neighbouring rows.
   */
  height: number;
  /** The branches and tags that point at the commit. */
  refLabels?: readonly RefListItem[] | undefined;
}

/** Every page of a history gives the graph anew; most of its rows stay as they were. */
function isSameGraphRow(a: GraphRow | undefined, b: GraphRow | undefined): boolean {
  // With one side missing, the two are the same only if both are undefined, so a row that gains or
  // loses its graph is drawn again.
  if (!a || !b) return a === b;
  // Edges are compared by position, so the same edges in another order count as a change. The
  // commit inside the graph row is left out because the `commit` prop is compared on its own.
  return (
    a.lane === b.lane &&
    a.color === b.color &&
    a.edges.length === b.edges.length &&
    a.edges.every(({ kind, from, to, color }, index) => {
      // The lengths are already known to be equal here, so there is an edge at this index; the
      // `?.` satisfies the type of an indexed read.
      const other = b.edges[index];
      return other?.kind === kind && other.from === from && other.to === to && other.color === color;
    })
  );
}

/** One commit of a long list. Its links are opened by the list. */
export const CommitHistoryRow = memo(
  function CommitHistoryRow({
    commit,
    basePath,
    graphRow,
    graphFlip,
    height,
    refLabels = [],
  }: CommitHistoryRowProps) {
    // The empty default for `refLabels` is made anew on each draw, but this does not defeat the
    // memo: its comparison sees the props before defaults, and undefined equals undefined.
    const { hash, message, parents, author } = commit;
    const href = commitUrl(basePath, hash);
    // `relative` is needed on phones, where the title link's `after` box stretches over the whole
    // row and makes all of it pressable. Merges, with more than one parent, get a muted title;
    // commits with one parent or none get a stronger one.
    return (
      <li
        style={{ height: rem(height) }}
        className="group relative flex items-center gap-2 px-3 hover:bg-raised max-md:active:bg-pressed"
      >
        {graphRow && <CommitGraphCell row={graphRow} flip={graphFlip} height={height} />}
        {refLabels.length > 0 && <RefLabels labels={refLabels} />}
        <div className="flex min-w-0 flex-1 items-center gap-4 max-md:flex-col max-md:items-start max-md:gap-0">
          <a
            href={href}
            dir="auto"
            title={message.trim()}
            className={mergeClassNames(
              "max-w-full min-w-0 truncate rounded-sm text-left group-hover:text-accent hover:underline focus-visible:-outline-offset-2 max-md:after:absolute max-md:after:inset-0 md:flex-1",
              parents.length > 1 ? "text-muted" : "font-medium",
            )}
          >
            {nameText(commitTitle(message))}
          </a>
          <Name className="w-24 shrink-0 text-sm text-muted max-md:hidden lg:w-36">{author.name}</Name>
          <CommitTime commit={commit} />
        </div>
        <CiMark id={hash} inColumn />
        <a
          href={href}
          className="shrink-0 rounded-sm font-mono text-xs text-muted hover:text-accent hover:underline max-md:hidden"
        >
          {shortCommitId(hash)}
        </a>
        <CopyHashButton hash={hash} />
      </li>
    );
  },
  ({ graphRow: before, ...others }, { graphRow: now, ...otherNow }) =>
    isSameGraphRow(before, now) &&
    others.commit === otherNow.commit &&
    others.basePath === otherNow.basePath &&
    others.graphFlip === otherNow.graphFlip &&
    others.height === otherNow.height &&
    others.refLabels === otherNow.refLabels,
);

export function CommitTime({ commit }: { commit: GitCommit }) {
  // The title and the visible text come from this one value, so they speak of the same moment.
  const time = commitTimestamp(commit);
  return (
    <span
      title={formatUnixTime(time, "PPpp") ?? undefined}
      className="shrink-0 truncate text-xs text-muted md:w-36 md:text-right"
    >
      {formatRelativeTime(time, { addSuffix: true })}
    </span>
  );
}

function RefLabels({ labels }: { labels: readonly RefListItem[] }) {
  // Zero or negative when all labels fit, as with two labels: 2 - 3 = -1. The count is then left
  // out.
  const others = labels.length - MOST_REF_LABELS;
  return (
    // Long names leave room for what the commit is about.
    <span className="flex max-w-1/3 shrink-0 items-center gap-1 max-md:hidden lg:max-w-2/5">
      {labels.slice(0, MOST_REF_LABELS).map(({ name, isTag, isDefault }) => {
        const Icon = isTag ? Tag : GitBranch;
        // The key includes `isTag` because a branch and a tag may share a name: "true v1" and
        // "false v1" stay apart.
        return (
          <Badge
            key={`${isTag} ${name}`}
            variant={isDefault ? "default" : "secondary"}
            title={name}
            className="max-w-40 min-w-0 shrink"
          >
            <Icon aria-hidden />
            <Name>{name}</Name>
          </Badge>
        );
      })}
      {others > 0 && <span className="text-xs text-muted">+{others}</span>}
    </span>
  );
}

function CopyHashButton({ hash }: { hash: string }) {
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark();
  // The button is hidden by opacity, not removed, so it keeps its place in the row and can still
  // take keyboard focus, which reveals it. Once `copied` is set it stays visible, even when the
  // pointer has left the row.
  return (
    <Button
      variant="ghost"
      size="icon"
      aria-label={`Copy commit hash ${shortCommitId(hash)}`}
      title="Copy full commit hash"
      onClick={() => copy(hash, markCopied)}
      className={mergeClassNames(
        "size-7 shrink-0 text-muted group-hover:opacity-100 focus-visible:opacity-100 max-md:hidden",
        !copied && "opacity-0",
      )}
    >
      {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
    </Button>
  );
}
