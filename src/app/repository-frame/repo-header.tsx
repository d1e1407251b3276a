import {
  BookText,
  CircleDot,
  Code,
  Ellipsis,
  GitPullRequest,
  LockKeyhole,
  type LucideIcon,
  Package,
  Play,
  Settings,
} from "lucide-react";
import { memo, useEffect, useState } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { Profile } from "@/events/profile";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { displayNameOf } from "@/identity/people/use-display-name";
import { usePrefetchProfile, useProfile } from "@/identity/people/use-profile";
import { UserAvatar } from "@/identity/people/user-avatar";
import { ownerPathSegment } from "@/links/person-identifier";
import type { RepoSubPage } from "@/links/repository-sub-page";
import { ownAnnouncementOf } from "@/repo/about/about-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { RepoFollowButton } from "./follow-button";
import { BreadcrumbPlaceholder, SocialButtonsPlaceholder } from "./repo-header-placeholder";
import { RepoStarButton } from "./star-button";
import { preloadSubPage } from "./sub-page";
import { RepoZapButton } from "./zap-button";

interface RepoBreadcrumbProps {
  pubkey: string;
  repoName: string;
  basePath: string;
  nip05: string | undefined;
}

/** The owner's own name; else the one in the page's address, then the key. */
function ownerNameOf(pubkey: string, profile: Profile | undefined, nip05: string | undefined): string {
  const { name, isPlaceholder } = displayNameOf(pubkey, profile);
  if (!isPlaceholder) return name;
  if (nip05 === undefined) return `${ownerPathSegment(pubkey).slice(0, 12)}…`;
  const [localPart = "", domain = ""] = nip05.split("@");
  return localPart === "_" ? domain : localPart;
}

export function RepoBreadcrumb({ pubkey, repoName, basePath, nip05 }: RepoBreadcrumbProps) {
  const profile = useProfile(pubkey);
  const userPath = useUserPath(pubkey);
  return (
    <nav aria-label="Repository" className="flex min-w-0 items-center gap-2 text-lg">
      <UserAvatar pubkey={pubkey} size="sm" linkToProfile />
      <Link to={userPath} className="max-w-48 truncate text-muted hover:text-accent hover:underline">
        {ownerNameOf(pubkey, profile, nip05)}
      </Link>
      <span className="text-muted" aria-hidden>
        /
      </span>
      <Link to={basePath} className="truncate font-semibold hover:text-accent hover:underline">
        {repoName}
      </Link>
    </nav>
  );
}

interface RepoTab {
  readonly subPage: RepoSubPage;
  readonly label: string;
  readonly icon: LucideIcon;
  readonly suffix: string;
  readonly active: boolean;
  /** Undefined for tabs that never have one; what is not known yet keeps its room. */
  readonly count?: number | "loading";
}

/** A tab of the bar. A count that is being looked up has its room, so that the tabs after it stay in place. */
export function RepoTabLink({ tab, basePath }: { tab: RepoTab; basePath: string }) {
  const { icon: Icon, label, active, count } = tab;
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
      {count === "loading" && <span className="w-7" />}
      {typeof count === "number" && count > 0 && (
        <span className="inline-flex min-w-7">
          <Badge variant="secondary" className="px-1.5">
            {count}
          </Badge>
        </span>
      )}
    </Link>
  );
}

/** What the tab bar has to know. */
export interface RepoTabFacts {
  /** The page that is open: empty, or beginning with a slash. */
  readonly pageSuffix: string;
  readonly isPrivate: boolean;
  readonly isMaintainer: boolean;
  readonly hasCi: boolean;
  readonly hasReleases: boolean;
  /** Undefined while loading, like `openPrs`. */
  readonly openIssues: number | undefined;
  readonly openPrs: number | undefined;
}

/** The tabs to show; the last ones of them wait behind a menu on a phone. */
export function repoTabs(facts: RepoTabFacts): { first: RepoTab[]; more: RepoTab[] } {
  const { pageSuffix, isPrivate, isMaintainer } = facts;
  const [, openPage = ""] = pageSuffix.split("/");
  const tab = (subPage: RepoSubPage, label: string, icon: LucideIcon): RepoTab => {
    return { subPage, label, icon, suffix: `/${subPage}`, active: openPage === subPage };
  };
  const actions = tab("actions", "Actions", Play);
  const releases = tab("releases", "Releases", Package);
  const showsActions = !isPrivate && (facts.hasCi || actions.active);
  const showsReleases = !isPrivate && (facts.hasReleases || isMaintainer || releases.active);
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
      ...(isMaintainer ? [tab("settings", "Settings", Settings)] : []),
    ],
  };
}

function MoreTabsMenu({ tabs, basePath }: { tabs: readonly RepoTab[]; basePath: string }) {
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
}

const NAME_WAIT_MS = 500;

/** The owner's name comes with that of the repository, and not just after it; there may be none, though. */
function useOwnerIsNamed(pubkey: string): boolean {
  usePrefetchProfile(pubkey);
  const profile = useProfile(pubkey);
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), NAME_WAIT_MS);
    return () => clearTimeout(timer);
  }, []);
  return profile !== undefined || isLate;
}

interface RepoHeaderProps extends RepoTabFacts {
  pubkey: string;
  /** Its name as far as it is known; undefined while it is looked for. */
  repoName: string | undefined;
  nip05: string | undefined;
  basePath: string;
  /** Undefined until the repository is found. */
  repo: RepositoryView | undefined;
}

/** Stands over every page of a repository. */
export const RepoHeader = memo(function RepoHeader(props: RepoHeaderProps) {
  const { pubkey, repoName, nip05, basePath, repo, isPrivate } = props;
  const isOwnerNamed = useOwnerIsNamed(pubkey);
  const { first, more } = repoTabs(props);
  const showsTopPage = first[0]?.active || props.pageSuffix === "/about";
  return (
    <div className="border-b">
      <div className="mx-auto max-w-[1280px] px-4">
        <div className="flex min-h-11 flex-wrap items-center gap-x-4 gap-y-2 pt-3 pb-1">
          <div className="flex min-w-0 flex-1 items-center gap-2 max-md:basis-full">
            {repoName === undefined || !isOwnerNamed ? (
              <BreadcrumbPlaceholder />
            ) : (
              <RepoBreadcrumb pubkey={pubkey} repoName={repoName} basePath={basePath} nip05={nip05} />
            )}
            {repo && isPrivate && (
              <Badge variant="outline">
                <LockKeyhole aria-hidden />
                Private
              </Badge>
            )}
            {repo?.isBuzz && <Badge variant="outline">Basic Buzz support</Badge>}
          </div>
          {!repo && repoName === undefined && showsTopPage && <SocialButtonsPlaceholder />}
          {repo && !isPrivate && (
            // On a phone the row is left to the pages where people arrive.
            <div className={mergeClassNames("flex gap-2", !showsTopPage && "max-md:hidden")}>
              <RepoZapButton
                targetAnnouncement={ownAnnouncementOf(repo)}
                repoCoords={repo.confirmedMemberCoordinates}
              />
              <RepoFollowButton repoCoord={repo.selectedCoordinate} />
              <RepoStarButton
                targetAnnouncement={ownAnnouncementOf(repo)}
                allAnnouncements={repo.confirmedAnnouncements}
                repoCoords={repo.confirmedMemberCoordinates}
              />
            </div>
          )}
        </div>
        <nav aria-label="Pages of the repository" className="-mx-2 -mb-px flex gap-1">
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
      </div>
    </div>
  );
});
