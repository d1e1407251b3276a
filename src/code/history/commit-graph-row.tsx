import type { CSSProperties, ReactNode } from "react";
import { Link } from "react-router";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime } from "@/lib/time-text";
import { mergeClassNames } from "@/ui/class-names";
import { Name, nameText } from "@/ui/name";
import { rem } from "@/ui/rem";
import {
  COMMIT_ROW_HEIGHT,
  COMPACT_COMMIT_ROW_HEIGHT,
  type GraphEdge,
  type GraphRow,
  graphWidth,
  LANE_COLORS,
  laneCenterX,
} from "./commit-graph-layout";

/**
 * Makes room for the graph in all rows below the element. It is a matter of style, so that a long list need not draw
 * its rows again when older commits bring another lane.
 */
export function graphColumnStyle(laneCount: number): CSSProperties {
  const style: CSSProperties & Record<"--graph-width", string> = {
    "--graph-width": rem(graphWidth(laneCount)),
  };
  return style;
}

const laneColor = (color: number) => LANE_COLORS[color % LANE_COLORS.length];

function edgePath({ from, to, kind }: GraphEdge, height: number): string {
  const x1 = laneCenterX(from);
  const x2 = laneCenterX(to);
  const middle = height / 2;
  if (kind === "pass") return `M${x1} 0V${height}`;
  const [start, end] = kind === "in" || kind === "stub-in" ? [0, middle] : [middle, height];
  return from === to ? `M${x1} ${start}V${end}` : `M${x1} ${start}C${x1} ${end} ${x2} ${start} ${x2} ${end}`;
}

/** One row of the graph: the commit's dot, and the lines through the row. */
export function CommitGraphCell({
  row: { lane, color, isMerge, edges },
  flip = false,
  height = COMMIT_ROW_HEIGHT,
  superseded = false,
}: {
  row: GraphRow;
  /** For lists that begin with the oldest commit. */
  flip?: boolean;
  height?: number;
  superseded?: boolean;
}) {
  const isHollow = isMerge || superseded;
  return (
    <svg
      aria-hidden
      // As large as its height says; the lanes may reach further to the right.
      viewBox={`0 0 1 ${height}`}
      preserveAspectRatio="xMinYMin"
      className="h-full w-(--graph-width) shrink-0"
    >
      <g transform={flip ? `matrix(1 0 0 -1 0 ${height})` : undefined} fill="none" strokeWidth={2}>
        {edges.map((edge) => {
          const isStub = edge.kind === "stub" || edge.kind === "stub-in";
          return (
            <path
              key={`${edge.kind}${edge.from}-${edge.to}`}
              d={edgePath(edge, height)}
              stroke={laneColor(edge.color)}
              strokeDasharray={isStub ? "2 3" : undefined}
              opacity={isStub ? 0.5 : undefined}
            />
          );
        })}
        <circle
          cx={laneCenterX(lane)}
          cy={height / 2}
          r={isMerge ? 3 : 3.5}
          className={isHollow ? "fill-surface" : undefined}
          fill={isHollow ? undefined : laneColor(color)}
          stroke={isHollow ? laneColor(color) : "none"}
          strokeWidth={isMerge ? 2 : 1.5}
          opacity={superseded ? 0.4 : undefined}
        />
      </g>
    </svg>
  );
}

/** Carries one lane through a row that is no commit of the graph. */
export function LaneSegment({ lane, color }: { lane: number; color: number }) {
  return (
    <span aria-hidden className="h-full w-(--graph-width) shrink-0">
      <span
        className="block h-full w-0.5 -translate-x-1/2"
        style={{ marginLeft: rem(laneCenterX(lane)), backgroundColor: laneColor(color) }}
      />
    </span>
  );
}

/** A commit in one line, with as much as is known of it. */
export function CommitGraphRow({
  graphRow,
  flip,
  compact = false,
  height = compact ? COMPACT_COMMIT_ROW_HEIGHT : COMMIT_ROW_HEIGHT,
  subject,
  subjectTitle,
  href,
  shortHash,
  hashHref = href,
  hashTitle,
  authorName,
  timestamp,
  badge,
  superseded = false,
}: {
  /** Needs `graphColumnStyle` on an element around the rows. */
  graphRow?: GraphRow | undefined;
  flip?: boolean;
  compact?: boolean;
  height?: number;
  subject: string;
  subjectTitle?: string;
  href?: string | undefined;
  shortHash: string;
  hashHref?: string | undefined;
  hashTitle?: string;
  authorName?: string;
  /** In Unix seconds. */
  timestamp?: number;
  badge?: ReactNode;
  superseded?: boolean;
}) {
  const time = timestamp === undefined ? null : formatRelativeTime(timestamp, { addSuffix: true });
  return (
    <div
      style={{ height: rem(height) }}
      className={mergeClassNames("flex items-center gap-2 px-2 hover:bg-raised", compact && "text-sm")}
    >
      {graphRow && <CommitGraphCell row={graphRow} flip={flip} height={height} superseded={superseded} />}
      <div className="flex min-w-0 flex-1 items-center gap-2 max-md:flex-col max-md:items-start max-md:gap-0">
        <TextOrLink
          href={href}
          title={subjectTitle}
          className={mergeClassNames(
            "min-w-0 truncate text-left max-md:w-full md:flex-1",
            superseded && SUPERSEDED_CLASSES,
          )}
        >
          {nameText(subject)}
        </TextOrLink>
        {authorName && (
          <Name className="max-w-36 shrink-0 text-sm text-muted max-md:hidden">{authorName}</Name>
        )}
        {time && (
          <span
            className="shrink-0 text-xs text-muted"
            title={formatUnixTime(timestamp ?? 0, "PPpp") ?? undefined}
          >
            {time}
          </span>
        )}
      </div>
      {badge}
      <TextOrLink
        href={hashHref}
        title={hashTitle}
        className={mergeClassNames("shrink-0 font-mono text-xs text-muted", superseded && SUPERSEDED_CLASSES)}
      >
        {shortHash}
      </TextOrLink>
    </div>
  );
}

/** What a later version of the same work has replaced. */
export const SUPERSEDED_CLASSES = "text-muted line-through";

function TextOrLink({
  href,
  title,
  className,
  children,
}: {
  href: string | undefined;
  title?: string | undefined;
  className: string;
  children: ReactNode;
}) {
  if (!href) {
    return (
      <span dir="auto" title={title} className={className}>
        {children}
      </span>
    );
  }
  return (
    <Link
      to={href}
      dir="auto"
      title={title}
      className={mergeClassNames(
        "rounded-sm hover:text-accent hover:underline focus-visible:-outline-offset-2",
        className,
      )}
    >
      {children}
    </Link>
  );
}
