import {
  BookText,
  CircleDot,
  Code,
  Ellipsis,
  GitPullRequest,
  type LucideIcon,
  Package,
  Play,
  Settings,
} from "lucide-react";
import { memo, useEffect, useMemo, useState } from "react";
import { Link } from "react-router";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { type Rights, rightsIn } from "@/events/authority/rights";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { RepoSubPageName } from "@/links/repository-sub-page";
import { knownItems, type Reading } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { preloadSubPage } from "./sub-pages";

interface RepoTab {
  readonly subPage: RepoSubPageName;
  readonly label: string;
  readonly icon: LucideIcon;
  readonly suffix: string;
  readonly active: boolean;
  /** Undefined for tabs that never have one; what is not known yet keeps its room. */
  readonly count?: number | "loading";
}

/**
 * A tab of the bar. A count that is being looked up has its room, so that the tabs after it stay in place; also when
 * there turns out to be nothing to count, as in every new repository.
 */
const RepoTabLink = memo(function RepoTabLink({ tab, basePath }: { tab: RepoTab; basePath: string }) {
  const { icon: Icon, label, active, count } = tab;
  const [hasRoom] = useState(count === "loading");
  const preload = () => preloadSubPage(tab.subPage);
  return (
    <Link
      to={basePath + tab.suffix}
      aria-current={active ? "page" : undefined}
      onPointerEnter={preload}
      onFocus={preload}
      className={mergeClassNames(
        "inline-flex h-9 items-center gap-1.5 border-b-2 border-transparent px-2 text-sm whitespace-nowrap text-muted transition-colors hover:border-line-strong hover:text-ink max-md:h-11",
        active && "border-accent font-medium text-ink hover:border-accent",
      )}
    >
      <Icon className="size-4 max-sm:hidden" aria-hidden />
      {label}
      {(count === "loading" || (count === 0 && hasRoom)) && <span className="w-7" />}
      {typeof count === "number" && count > 0 && (
        <span className="inline-flex min-w-7">
          <Badge variant="secondary" className="px-1.5">
            {count}
          </Badge>
        </span>
      )}
    </Link>
  );
});

/** What the tab bar has to know. */
export interface RepoTabFacts {
  /** The page that is open: empty, or beginning with a slash. */
  readonly pageSuffix: string;
  readonly isPrivate: boolean;
  /** Those of the visitor. */
  readonly rights: Pick<Rights, "releases" | "settings">;
  readonly hasCi: boolean;
  readonly hasReleases: boolean;
  /** Undefined while loading, like `openPrs`. */
  readonly openIssues: number | undefined;
  readonly openPrs: number | undefined;
}

/** The tabs to show; the last ones of them wait behind a menu on a phone. */
export function repoTabs(facts: RepoTabFacts): { first: RepoTab[]; more: RepoTab[] } {
  const { pageSuffix, isPrivate, rights } = facts;
  const [, openPage = ""] = pageSuffix.split("/");
  const tab = (subPage: RepoSubPageName, label: string, icon: LucideIcon): RepoTab => {
    return { subPage, label, icon, suffix: `/${subPage}`, active: openPage === subPage };
  };
  const actions = tab("actions", "Actions", Play);
  const releases = tab("releases", "Releases", Package);
  const showsActions = !isPrivate && (facts.hasCi || actions.active);
  const showsReleases = !isPrivate && (facts.hasReleases || rights.releases || releases.active);
  return {
    first: [
      { ...tab("code", "Code", Code), suffix: "", active: openPage === "" || openPage === "tree" },
      { ...tab("issues", "Issues", CircleDot), count: facts.openIssues ?? "loading" },
      { ...tab("prs", "PRs", GitPullRequest), count: facts.openPrs ?? "loading" },
    ],
    more: [
      ...(showsActions ? [actions] : []),
      ...(showsReleases ? [releases] : []),
      tab("about", "About", BookText),
      ...(rights.settings ? [tab("settings", "Settings", Settings)] : []),
    ],
  };
}

const MoreTabsMenu = memo(function MoreTabsMenu({
  tabs,
  basePath,
}: {
  tabs: readonly RepoTab[];
  basePath: string;
}) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        className={mergeClassNames(
          "ml-auto inline-flex size-11 items-center justify-center border-b-2 border-transparent text-muted hover:text-ink md:hidden",
          tabs.some(({ active }) => active) && "border-accent text-ink",
        )}
      >
        <Ellipsis className="size-5" aria-hidden />
        <span className="sr-only">More</span>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {tabs.map(({ icon: Icon, label, suffix, active }) => (
          <DropdownMenuItem key={label} asChild>
            <Link to={basePath + suffix} aria-current={active ? "page" : undefined}>
              <Icon aria-hidden />
              {label}
            </Link>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
});

const FIRST_COUNT_DELAY_MS = 400;

/**
 * Undefined while relays are still read: the item that people look at is there long before the others. Items arrive
 * before the news that they are closed, so the first count waits for a rest, too.
 */
function useOpenCount(
  items: readonly ItemSummary[] | undefined,
  repo: RepositoryView | undefined,
  reading: Reading,
): number | undefined {
  const count = useMemo(() => {
    if (!items || !repo) return undefined;
    const isCounted = ({ status, repoCoords }: ItemSummary) =>
      status === "open" && coordinatesBelongToRepo(repoCoords, repo);
    return items.filter(isCounted).length;
  }, [items, repo]);
  const [isSettled, setIsSettled] = useState(false);
  useEffect(() => {
    if (count === undefined || reading === "loading") return;
    const timer = setTimeout(() => setIsSettled(true), FIRST_COUNT_DELAY_MS);
    return () => clearTimeout(timer);
  }, [count, reading]);
  return isSettled ? count : undefined;
}

interface RepoTabBarProps extends Omit<RepoTabFacts, "rights" | "openIssues" | "openPrs"> {
  basePath: string;
  /** Undefined until the repository is found. */
  repo: RepositoryView | undefined;
}

export function RepoTabBar(props: RepoTabBarProps) {
  const { basePath, repo, pageSuffix, isPrivate, hasCi, hasReleases } = props;
  const visitor = useActivePubkey();
  const { issues, prs, reading } = useRepoItems();
  const openIssues = useOpenCount(knownItems(issues), repo, reading);
  const openPrs = useOpenCount(knownItems(prs), repo, reading);
  const { first, more } = useMemo(
    () =>
      repoTabs({
        ...{ pageSuffix, isPrivate, hasCi, hasReleases, openIssues, openPrs },
        rights: rightsIn(repo, visitor),
      }),
    [pageSuffix, isPrivate, hasCi, hasReleases, openIssues, openPrs, repo, visitor],
  );
  return (
    <nav aria-label="Pages of the repository" className="-mx-2 -mb-px flex flex-wrap gap-x-1">
      {first.map((tab) => (
        <RepoTabLink key={tab.label} tab={tab} basePath={basePath} />
      ))}
      <span className="flex gap-1 max-md:hidden">
        {more.map((tab) => (
          <RepoTabLink key={tab.label} tab={tab} basePath={basePath} />
        ))}
      </span>
      <MoreTabsMenu tabs={more} basePath={basePath} />
    </nav>
  );
}
