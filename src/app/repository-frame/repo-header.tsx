import { LockKeyhole } from "lucide-react";
import { type ComponentProps, memo, useMemo } from "react";
import { Link } from "react-router";
import { starredAnnouncements } from "@/events/authority/repository-coordinates";
import type { Profile } from "@/events/profile";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { displayNameOf } from "@/identity/people/use-display-name";
import { usePrefetchProfile, useProfile } from "@/identity/people/use-profile";
import { UserAvatar } from "@/identity/people/user-avatar";
import { tellingNpub } from "@/links/person-identifier";
import type { RepoSubPageName } from "@/links/repository-sub-page";
import { ownAnnouncementOf } from "@/repo/about/about-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { useIsLate } from "@/ui/use-is-late";
import { RepoFollowButton } from "./follow-button";
import { BreadcrumbPlaceholder, SocialButtonsPlaceholder } from "./repo-header-placeholder";
import { RepoTabBar } from "./repo-tabs";
import { RepoStarButton } from "./star-button";
import { RepoZapButton } from "./zap-button";

interface BreadcrumbProps {
  pubkey: string;
  repoName: string;
  basePath: string;
  nip05: string | undefined;
}

/** The owner's own name; else the one in the page's address. */
function ownerNameOf(
  pubkey: string,
  profile: Profile | undefined,
  nip05: string | undefined,
): string | undefined {
  const { name, isPlaceholder } = displayNameOf(pubkey, profile);
  if (!isPlaceholder) return name;
  if (nip05 === undefined) return undefined;
  const [localPart = "", domain = ""] = nip05.split("@");
  return localPart === "_" ? domain : localPart;
}

function Breadcrumb({ pubkey, repoName, basePath, nip05 }: BreadcrumbProps) {
  const profile = useProfile(pubkey);
  const userPath = useUserPath(pubkey);
  const ownerName = ownerNameOf(pubkey, profile, nip05);
  return (
    <nav
      aria-label="Repository"
      translate="no"
      className="flex min-w-0 items-center gap-x-2 text-lg max-md:flex-wrap"
    >
      <span className="flex max-w-full min-w-0 items-center gap-2">
        <UserAvatar pubkey={pubkey} size="sm" linkToProfile />
        <Link to={userPath} className="max-w-48 truncate text-muted hover:text-accent hover:underline">
          {ownerName ?? tellingNpub(pubkey)}
        </Link>
        <span className="text-muted" aria-hidden>
          /
        </span>
      </span>
      {/* On a phone it has a line of its own rather than a few letters. */}
      <Link to={basePath} className="truncate font-semibold hover:text-accent hover:underline">
        {repoName}
      </Link>
      {/* Last in its line: nothing moves when the address turns out to be theirs. */}
      {ownerName && <AddressOrKey pubkey={pubkey} className="text-sm max-md:basis-full" />}
    </nav>
  );
}

const NAME_WAIT_MS = 500;

/** The owner's name comes with that of the repository, and not just after it; there may be none, though. */
function useOwnerIsNamed(pubkey: string): boolean {
  usePrefetchProfile(pubkey);
  const profile = useProfile(pubkey);
  const isLate = useIsLate(NAME_WAIT_MS);
  return profile !== undefined || isLate;
}

/** Undefined `repoName`: the repository is still being looked for. */
function RepoBreadcrumb(props: Omit<BreadcrumbProps, "repoName"> & { repoName: string | undefined }) {
  const { repoName } = props;
  const isOwnerNamed = useOwnerIsNamed(props.pubkey);
  if (repoName === undefined || !isOwnerNamed) return <BreadcrumbPlaceholder />;
  return <Breadcrumb {...props} repoName={repoName} />;
}

interface RepoHeaderProps extends ComponentProps<typeof RepoTabBar> {
  pubkey: string;
  identifier: string;
  nip05: string | undefined;
  subPage: RepoSubPageName;
  /** The repository was looked for in vain. */
  isMissing: boolean;
}

/** Stands over every page of a repository. */
export const RepoHeader = memo(function RepoHeader({
  pubkey,
  identifier,
  nip05,
  subPage,
  isMissing,
  ...tabs
}: RepoHeaderProps) {
  const { basePath, repo, isPrivate } = tabs;
  const repoName = repo?.name ?? (isMissing ? identifier : undefined);
  const showsTopPage = subPage === "code" || subPage === "about";
  const announcements = useMemo(() => (repo ? starredAnnouncements(repo) : []), [repo]);
  return (
    <div className="border-b">
      <div className="mx-auto max-w-[1280px] px-4">
        <div className="flex min-h-11 flex-wrap items-center gap-x-4 gap-y-2 pt-3 pb-1">
          <div className="flex min-w-0 flex-1 items-center gap-2 max-md:basis-full">
            <RepoBreadcrumb pubkey={pubkey} repoName={repoName} basePath={basePath} nip05={nip05} />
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
            <div className={mergeClassNames("flex flex-wrap gap-2", !showsTopPage && "max-md:hidden")}>
              <RepoZapButton targetAnnouncement={ownAnnouncementOf(repo)} allAnnouncements={announcements} />
              <RepoFollowButton repoCoord={repo.selectedCoordinate} />
              <RepoStarButton
                targetAnnouncement={ownAnnouncementOf(repo)}
                allAnnouncements={announcements}
                repoCoords={repo.confirmedMemberCoordinates}
              />
            </div>
          )}
        </div>
        {(repo || !isMissing) && <RepoTabBar {...tabs} />}
      </div>
    </div>
  );
});
