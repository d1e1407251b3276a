/*
 * Turns a measured divergence into badges, and draws nothing when it is unknown. Unrelated history
 * and equal tips each get a single badge that ends the matter. Otherwise the counts above zero
 * become links, whose paths come from the caller.
 */
import { Link } from "react-router";
import type { BranchDivergence } from "@/git/pool/branch-divergences";
import { countedText } from "@/lib/number-text";
import { Badge, badgeVariants } from "@/ui/controls/badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";

/** Large enough for a finger. */
const COUNT_LINK = "relative after:absolute after:inset-x-0 after:-inset-y-3 hover:underline";

const commits = (count: number) => countedText(count, "commit");

/** How far a branch is from the default branch. The counts lead to the commits that they count. */
export function DivergenceBadges({
  divergence,
  aheadPath,
  behindPath,
}: {
  divergence: BranchDivergence;
  /**
   * Has to lead to the commits that only the branch has, and behindPath to those that only the
   * default branch has; otherwise the counts wouldn't fit the pages they open.
   */
  aheadPath: string;
  behindPath: string;
}) {
  if (divergence.kind === "unknown") return null;
  if (divergence.kind === "unrelated") {
    return (
      <Tooltip>
        <TooltipTrigger asChild>
          <Badge variant="outline">orphaned</Badge>
        </TooltipTrigger>
        <TooltipContent>
          No shared commit with the default branch — this branch has unrelated history (e.g. a separate root).
        </TooltipContent>
      </Tooltip>
    );
  }
  const { ahead, behind } = divergence;
  // Has to come before the badges below, or a branch with equal tips would be called merged.
  if (ahead === 0 && behind === 0) {
    return (
      <Badge variant="secondary" title="Branch tip matches the default branch">
        up to date
      </Badge>
    );
  }
  // With 0 ahead and 3 behind this gives "merged" and "3 behind"; with 2 and 3 it gives both links
  // and no "merged".
  return (
    <>
      {ahead === 0 && (
        <Badge
          className="bg-resolved-soft text-resolved"
          title="All commits on this branch are reachable from the default branch"
        >
          merged
        </Badge>
      )}
      {ahead > 0 && (
        <Link
          to={aheadPath}
          title={`${commits(ahead)} ahead of default`}
          className={badgeVariants({ className: `bg-open-soft text-open ${COUNT_LINK}` })}
        >
          <CountWithWord count={ahead} word="ahead" mark="↑" />
        </Link>
      )}
      {behind > 0 && (
        <Link
          to={behindPath}
          title={`${commits(behind)} behind default`}
          className={badgeVariants({ variant: "secondary", className: COUNT_LINK })}
        >
          <CountWithWord count={behind} word="behind" mark="↓" />
        </Link>
      )}
    </>
  );
}

/** On a phone a mark stands for the word. */
function CountWithWord({ count, word, mark }: { count: number; word: string; mark: string }) {
  // The word is hidden only from sight on small screens, and the mark is hidden from screen
  // readers, so these read "3 ahead" at each width.
  return (
    <>
      <span aria-hidden className="sm:hidden">
        {mark}
      </span>
      {count} <span className="max-sm:sr-only">{word}</span>
    </>
  );
}
