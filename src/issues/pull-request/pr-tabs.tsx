/*
 * Draws the links between the conversation, the changed files and the commits of a pull request or
 * patch. PrTabs works out from the item and its newest version which links there are and what
 * count each one gets, and PrTabLink draws a single link, marked as the current page if it is
 * active.
 */
import { FileDiff, GitCommitHorizontal, type LucideIcon, MessageSquare } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { formatCount } from "@/lib/number-text";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import type { PrItem } from "@/patches/model/pull-request-model";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { knownCommentCount } from "../item-page/use-discussion-reading";
import type { PrPageTab } from "./pr-location";
import type { PrCode } from "./use-pr-code";

/** Leads from one part of the page to another, and tells how much there is in each. */
export function PrTabs({
  tab,
  prBasePath,
  pr,
  reading,
  code: { newest, commitCount, fileCount },
}: {
  tab: PrPageTab;
  prBasePath: string;
  pr: PrItem;
  /** How far its discussion is known. */
  reading: Reading;
  code: PrCode;
}) {
  const isPatch = pr.itemType === "patch";
  // A pull request keeps its files tab even while its range is unknown. A patch needs at least one
  // patch in the series, which doesn't count the cover letter.
  const hasFiles = !isPatch || newest.series.length > 0;
  // The commits of a patch come from the same series as its files, so both tabs appear together; a
  // pull request has to name a tip commit.
  const hasCommits = isPatch ? hasFiles : pr.tip.commitId !== undefined;
  return (
    <nav aria-label="Parts of this page" className="flex flex-wrap border-b">
      <PrTabLink
        to={prBasePath}
        active={tab === "conversation"}
        icon={MessageSquare}
        badge={knownCommentCount(pr, reading)}
      >
        Conversation
      </PrTabLink>
      {hasFiles && (
        <PrTabLink
          to={`${prBasePath}/files`}
          active={tab === "files"}
          icon={FileDiff}
          badge={fileCount || undefined}
        >
          Files Changed
        </PrTabLink>
      )}
      {hasCommits && (
        <PrTabLink
          to={`${prBasePath}/commits`}
          active={tab === "commits"}
          icon={GitCommitHorizontal}
          badge={commitCount || undefined}
        >
          Commits
        </PrTabLink>
      )}
    </nav>
  );
}

function PrTabLink({
  to,
  active,
  icon: Icon,
  badge,
  children,
}: {
  to: string;
  active: boolean;
  icon: LucideIcon;
  /**
   * Undefined leaves the badge out, while 0 would be drawn. PrTabs therefore turns a count of 0
   * files or commits into undefined with `||`, but passes the comment count on as it is.
   */
  badge: number | undefined;
  children: ReactNode;
}) {
  return (
    <Link
      to={to}
      aria-current={active ? "page" : undefined}
      className={mergeClassNames(
        "-mb-px flex min-h-9 items-center justify-center gap-1.5 border-b-2 border-transparent px-3 text-sm font-medium whitespace-nowrap text-muted transition-colors duration-100 hover:text-ink focus-visible:-outline-offset-2 max-md:min-h-11 max-sm:flex-1 max-sm:px-1",
        active && "border-accent text-ink",
      )}
    >
      <Icon className="size-4 shrink-0 max-sm:hidden" aria-hidden />
      {children}
      {badge !== undefined && (
        <Badge variant="secondary" className="max-sm:hidden">
          {formatCount(badge)}
        </Badge>
      )}
    </Link>
  );
}
