/*
 * Draws the bar above a file's diff: its path, what happened to it, and how many lines came and
 * went. It reads the kind of change from which sides of the file exist, and keeps no state:
 * opening and wrapping are both held by the parent and only reported through callbacks.
 */
import { ChevronRight, File, FileMinus2, FilePlus2, WrapText } from "lucide-react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { type ChangedFile, filePath } from "../file-diff";

interface LineCounts {
  additions: number;
  deletions: number;
}

/** What a new file is when it isn't just a text: a link reads like a line, and a program like any other file. */
const KINDS: Partial<Record<string, string>> = {
  "100755": "executable",
  "120000": "symbolic link",
  "160000": "submodule",
};

/** The bar above a file's diff: a press opens or closes it, and it stays in view as long as the diff does. */
export function DiffFileHeader({
  file,
  counts,
  open,
  onToggle,
  wrapping,
}: {
  file: ChangedFile;
  /** Missing while the diff is still being made. */
  counts?: LineCounts;
  open: boolean;
  onToggle: () => void;
  /** For diffs with lines to wrap. */
  wrapping?: { on: boolean; onToggle: () => void } | undefined;
}) {
  const { before, after } = file;
  // Only a file with both sides can have moved; a new or deleted one has a single path.
  const movedFrom = before && after && before.path !== after.path ? before.path : undefined;
  // A mode missing on either side counts as no change.
  const changesMode = before?.mode && after?.mode && before.mode !== after.mode;
  // A change shows both modes, like "100644 → 100755". Otherwise only a new file says what it is,
  // and one whose mode isn't in KINDS says nothing.
  const mode = changesMode ? `${before.mode} → ${after.mode}` : !before && KINDS[after.mode ?? ""];
  const Icon = !before ? FilePlus2 : !after ? FileMinus2 : File;
  // The toggle's after layer stretches over the whole bar, which is its nearest positioned
  // ancestor, so a press anywhere on it counts. Positioning the heading or the button would shrink
  // that area.
  return (
    <div
      className={mergeClassNames(
        "sticky top-14 z-20 flex min-h-11 items-center gap-3 bg-surface px-3 py-1.5 hover:bg-raised has-[button:active]:bg-pressed",
        open && "border-b",
      )}
    >
      <h2 className="min-w-0 flex-1">
        <button
          type="button"
          aria-expanded={open}
          onClick={onToggle}
          className="flex w-full items-center gap-2 text-left after:absolute after:inset-0 focus-visible:outline-none focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent"
        >
          <ChevronRight
            className={mergeClassNames("size-4 shrink-0 text-muted", open && "rotate-90")}
            aria-hidden
          />
          <Icon
            className={mergeClassNames(
              "size-4 shrink-0 text-muted max-sm:hidden",
              !before && "text-open",
              !after && "text-danger",
            )}
            aria-label={!before ? "New" : !after ? "Deleted" : undefined}
          />
          <span className="min-w-0 font-mono text-sm wrap-anywhere">
            {movedFrom !== undefined && <span className="text-muted">{inWrittenOrder(movedFrom)} → </span>}
            {inWrittenOrder(filePath(file))}
            {mode && <span className="ml-2 font-sans text-xs whitespace-nowrap text-muted">{mode}</span>}
          </span>
        </button>
      </h2>
      {wrapping && <WrapButton {...wrapping} />}
      <DiffStat counts={counts} />
    </div>
  );
}

/**
 * Stands above the toggle's stretched layer by its z-1; without that, a press here would open or
 * close the file instead.
 */
function WrapButton({ on, onToggle }: { on: boolean; onToggle: () => void }) {
  const label = on ? "Disable word wrap" : "Enable word wrap";
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon"
          aria-label={label}
          aria-pressed={on}
          onClick={onToggle}
          className="relative z-1 size-7 text-muted aria-pressed:text-ink max-md:hidden"
        >
          <WrapText aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{label} (Alt+Z)</TooltipContent>
    </Tooltip>
  );
}

const BLOCKS = 5;

/**
 * Numbers and a bar of squares that shows the share of added and deleted lines.
 */
function DiffStat({ counts }: { counts: LineCounts | undefined }) {
  const { additions, deletions } = counts ?? { additions: 0, deletions: 0 };
  const changed = additions + deletions;
  // Counts that are known to be zero, as for a file that only moved, draw nothing. Missing counts
  // go on to a bar without colours, which keeps the place until they come.
  if (counts && changed === 0) return null;
  // With 3 lines added and 1 deleted, 3.75 rounds to 4 squares for additions and leaves 1 for
  // deletions. A small share can round to none: 1 added beside 99 deleted gets no square, though
  // its number still shows. The maximum avoids dividing by zero while counts are missing.
  const added = Math.round((BLOCKS * additions) / Math.max(changed, 1));
  const colours = Array.from({ length: BLOCKS }, (_, index) =>
    !counts ? "bg-line" : index < added ? "bg-open" : "bg-danger",
  );
  return (
    <span className="flex shrink-0 items-center gap-2 text-xs font-medium tabular-nums">
      {additions > 0 && <span className="text-open">+{additions}</span>}
      {deletions > 0 && <span className="text-danger">-{deletions}</span>}
      <span className="flex gap-px max-sm:hidden" aria-hidden>
        {colours.map((colour, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the bar
          <span key={index} className={`size-2 ${colour}`} />
        ))}
      </span>
    </span>
  );
}
