import { Check, GitBranch, Tag } from "lucide-react";
import { memo, type ReactNode, useEffect } from "react";
import { Link } from "react-router";
import { CiMark } from "@/ci/runs/ci-marks";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp, firstMessageLine } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useCommitState } from "@/git/pool/use-commit";
import { formatRelativeTime } from "@/lib/time-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { nameText } from "@/ui/name";
import { useNearViewport } from "@/ui/use-near-viewport";
import { fullRefName, noCommitText } from "./ref-list";
import type { RefWithStatus } from "./ref-verification";
import { RefStatusIcon, RefStatusTooltip, ServerAvailabilityBadge } from "./ref-verification-mark";

interface RefRowProps {
  item: RefWithStatus;
  pool: GitServerPool | undefined;
}

/** What is shown doesn't have the ref. */
function isDimmed({ status, effectiveSource }: RefWithStatus): boolean {
  return status === "not-on-server" || (status === "git-server-only" && effectiveSource === "nostr");
}

function nameTone(item: RefWithStatus): string | undefined {
  if (item.status === "mismatch") return "text-warning";
  if (item.status === "old-state") return "text-info";
  return isDimmed(item) ? "text-muted" : undefined;
}

/**
 * The commit of a row that is in view. What may change it is read first; a signed tag stands for none before. A tag
 * without a commit may name something else.
 */
function useRowCommit(
  pool: GitServerPool | undefined,
  item: RefWithStatus,
  isNear: boolean,
): GitCommit | undefined {
  const { hash, isTag, isUnread, isPending, targetType } = item;
  const commit = useCommitState(pool, hash, !isNear || isUnread || targetType !== undefined);
  const hasNone = isTag && commit.status === "failed";
  const unsureRef = isNear && (isPending || hasNone) ? fullRefName(item) : undefined;
  useEffect(() => {
    if (unsureRef !== undefined) pool?.resolveRef(unsureRef);
  }, [pool, unsureRef]);
  return commit.status === "read" ? commit.value : undefined;
}

/** One ref in the selector's list. */
export const CompactRefRow = memo(function CompactRefRow({
  item,
  pool,
  isSelected,
  isMeant,
  onSelect,
}: RefRowProps & {
  isSelected: boolean;
  /** Enter opens it while people search. */
  isMeant: boolean;
  onSelect: (item: RefWithStatus) => void;
}) {
  const { ref, isNear } = useNearViewport<HTMLButtonElement>();
  const time = commitTimestamp(useRowCommit(pool, item, isNear));
  const row = (
    <button
      ref={ref}
      type="button"
      aria-pressed={isSelected}
      onClick={() => onSelect(item)}
      className={mergeClassNames(
        "flex h-8 w-full items-center gap-2 rounded-sm px-2 text-left hover:bg-raised max-md:h-11",
        isMeant && "bg-raised",
        isSelected && "bg-accent-soft",
      )}
    >
      <Check aria-hidden className={mergeClassNames("size-4 shrink-0", !isSelected && "invisible")} />
      <span
        title={item.name}
        className={mergeClassNames("min-w-0 flex-1 truncate font-mono text-xs", nameTone(item))}
      >
        {nameText(item.name)}
      </span>
      {time !== undefined && (
        <span className="shrink-0 text-xs text-muted tabular-nums">
          {formatRelativeTime(time, { addSuffix: true })}
        </span>
      )}
      {item.isDefault && <Badge variant="outline">default</Badge>}
      <RefStatusIcon status={item.status} />
    </button>
  );
  if (!isNear) return row;
  return (
    <RefStatusTooltip item={item} side="right">
      {row}
    </RefStatusTooltip>
  );
});

/** For the element around a `FullRefRow`: the browser leaves it out while it is out of view. */
export const FULL_REF_ROW_CLASSES = "[contain-intrinsic-height:auto_4.2rem] [content-visibility:auto]";

/**
 * One ref in the lists of branches and tags. The link takes the room of the nearest positioned element, and other
 * controls there stand above it.
 */
export function FullRefRow({ item, pool, href, aside }: RefRowProps & { href: string; aside?: ReactNode }) {
  const { ref, isNear } = useNearViewport<HTMLSpanElement>();
  const commit = useRowCommit(pool, item, isNear);
  const subject = noCommitText(item) ?? firstMessageLine(commit?.message);
  const time = commitTimestamp(commit);
  const Icon = item.isBranch ? GitBranch : Tag;
  return (
    <div ref={ref} className="flex min-w-0 flex-1 flex-col gap-0.5 px-4 py-2.5">
      {/* Where letters are large, marks go below the name rather than taking its room. Both lines are as high before all
          is read, or the rows below would move. */}
      <div className="flex min-h-6 min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
        <span className="flex min-w-0 max-w-max grow basis-36 items-center gap-2">
          <Icon aria-hidden className="size-4 shrink-0 text-muted" />
          <Link
            to={href}
            className={mergeClassNames(
              "truncate rounded-sm font-mono font-medium after:absolute after:inset-0",
              nameTone(item),
            )}
          >
            {nameText(item.name)}
          </Link>
        </span>
        {item.isDefault && <Badge variant="outline">default</Badge>}
        <RefStatusTooltip item={item}>
          <span className="relative z-1 shrink-0 empty:hidden">
            <RefStatusIcon status={item.status} />
          </span>
        </RefStatusTooltip>
        {isDimmed(item) && <ServerAvailabilityBadge item={item} />}
        <span className="relative z-1 ml-auto flex shrink-0 items-center gap-2">
          {aside && <span className="flex items-center gap-1">{aside}</span>}
          <CiMark id={item.hash} inColumn />
        </span>
      </div>
      <div className="flex min-h-5 min-w-0 items-baseline gap-1.5 pl-6 text-sm text-muted">
        {/* On a phone, the subject needs the room. */}
        <span className={mergeClassNames("shrink-0 font-mono text-xs", subject && "max-sm:hidden")}>
          {shortCommitId(item.hash)}
        </span>
        {subject && (
          <>
            <span className="max-sm:hidden">·</span>
            <span dir="auto" title={subject} className="truncate">
              {nameText(subject)}
            </span>
          </>
        )}
        {time !== undefined && (
          <span className="shrink-0">· {formatRelativeTime(time, { addSuffix: true })}</span>
        )}
      </div>
    </div>
  );
}
