/*
 * Puts together a person's profile page: the header, the tab bar and the body of the tab that the
 * address names. The page component starts the loading of the person's data, and sends CI
 * coordinators to their own page unless the address names a tab. The tabs component then reads the
 * lists and hands them down as readings, which are either the items or a word for their state:
 * "loading", "partly" or "unread". Each body has to deal with those words before it treats a
 * reading as a list. The `tab` parameter is the only record of which tab is open.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { npubEncode } from "nostr-tools/nip19";
import type { ReactNode } from "react";
import { Link, Navigate, useLocation, useSearchParams } from "react-router";
import { useCoordinatorAdvertisement, useProviderAdvertisement } from "@/ci/coordinators/use-advertisement";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { displayNameOf } from "@/identity/people/use-display-name";
import { usePrefetchProfile, useProfile } from "@/identity/people/use-profile";
import { formatCount } from "@/lib/number-text";
import { knownItems, type ListReading } from "@/nostr/subscriptions/relay-progress";
import { useRepositoriesByAuthor } from "@/repo/lists/use-repository-lists";
import { Button } from "@/ui/controls/button";
import { GrowingList } from "@/ui/growing-list";
import { PageHead } from "@/ui/page-head";
import { ActivityFeed } from "../activity/activity-feed";
import { useUserGitActivity } from "../activity/use-user-git-activity";
import { EmptyTab } from "./empty-tab";
import { GitAuthorCard, GitAuthorCardSkeleton } from "./follow-buttons";
import {
  useFollowedRepositories,
  useGitAuthorsList,
  usePinnedRepositories,
  usePinnedRepositoryCoordinates,
  useStarredRepositories,
} from "./pinned-and-followed";
import { ProfileHeader } from "./profile-header";
import { ProfileTabBar, tabSearch } from "./profile-tabs";
import { ProfileRepositoriesTab } from "./repositories-tab";
import {
  PinnedRepositoryCard,
  ProfileRepositoryCard,
  RepositoryCardSkeleton,
  ROWS_BOX,
} from "./repository-cards";
import { UnreadProfile } from "./unread-profile";
import { useUserDataLoader } from "./use-user-data-loader";

/** Somebody as those know them who work with them: what they keep, what they did, and what they follow. */
export function UserProfilePage({ pubkey }: { pubkey: string }) {
  usePrefetchProfile(pubkey);
  usePrefetchNip05Identities([pubkey]);
  const dataState = useUserDataLoader(pubkey);
  const profile = useProfile(pubkey);
  const coordinator = useCoordinatorAdvertisement(pubkey);
  const provider = useProviderAdvertisement(pubkey);
  // Query and fragment are both passed on in the redirect below, so nothing of the address gets
  // lost. Only the presence of `tab` counts there, whatever its value.
  const { search, hash } = useLocation();
  const npub = npubEncode(pubkey);
  // A CI service has a profile, too: it shows under addresses that name a part of it.
  if (coordinator && !new URLSearchParams(search).has("tab"))
    return <Navigate replace to={`/coordinator/${npub}${search}${hash}`} />;

  // Without a known name, the first 16 characters of the npub stand in: "npub1" and 11 more,
  // followed by three dots.
  const { name: givenName, isPlaceholder } = displayNameOf(pubkey, profile);
  const name = isPlaceholder ? `${npub.slice(0, 16)}...` : givenName;
  return (
    <div className="mx-auto max-w-[1280px] space-y-4 px-4 py-4">
      <PageHead
        title={profile ? name : "User Profile"}
        description={profile?.about ?? "Nostr user profile"}
        image={profile?.picture}
        imageText={name}
      />
      <ProfileHeader
        pubkey={pubkey}
        name={name}
        profile={profile}
        isLoading={!profile && dataState === "loading"}
        isCiProvider={provider !== undefined}
      />
      <ProfileTabs pubkey={pubkey} isCoordinator={coordinator !== undefined} />
    </div>
  );
}

/**
 * One constant array instead of a new `[]` for each render, so the rows get the same reference as
 * long as no pins are known.
 */
const NO_PINS: readonly never[] = [];

/**
 * A known but empty list gives 0, while a list with no known items gives undefined. The tab bar
 * can thus tell "none" from "not known yet".
 */
const countOf = (list: ListReading<unknown>) => knownItems(list)?.length;

interface ProfileTabsProps {
  pubkey: string;
  isCoordinator: boolean;
}

/**
 * Calls the hooks for all lists whichever tab is open: hooks can't be called conditionally, and
 * the bar shows the counts of four lists at once.
 */
function ProfileTabs({ pubkey, isCoordinator }: ProfileTabsProps) {
  const [params] = useSearchParams();
  const active = params.get("tab") ?? "overview";
  const isOwnProfile = useActivePubkey() === pubkey;
  const activity = useUserGitActivity(pubkey);
  const repositories = useRepositoriesByAuthor(pubkey);
  const followed = useFollowedRepositories(pubkey);
  const starred = useStarredRepositories(pubkey);
  const gitAuthors = useGitAuthorsList(pubkey);
  // The coordinates as they are pinned, for marking rows. The next line reads the repositories
  // behind them, which the overview shows as cards.
  const pinnedCoordinates = usePinnedRepositoryCoordinates(pubkey);
  const pinned = usePinnedRepositories(pubkey);

  // Keyed by the value of the `tab` parameter. The entries are functions, so only the body of the
  // open tab gets built.
  const bodies: Record<string, () => ReactNode> = {
    overview: () => (
      <ProfileOverviewTab repositories={repositories} pinned={pinned} activity={activity} pubkey={pubkey} />
    ),
    activity: () => <Activity events={activity} pubkey={pubkey} />,
    repositories: () => (
      <ProfileRepositoriesTab
        repositories={repositories}
        pinnedRepositories={pinned}
        pinnedCoordinates={pinnedCoordinates}
        isOwnProfile={isOwnProfile}
      />
    ),
    followed: () => (
      <RepositoriesOf
        repositories={followed}
        pinnedCoordinates={pinnedCoordinates}
        empty={
          <EmptyTab
            headline="No followed repositories found."
            hint="This user hasn't followed any repositories yet."
          />
        }
      />
    ),
    starred: () => (
      <RepositoriesOf
        repositories={starred}
        pinnedCoordinates={pinnedCoordinates}
        empty={
          <EmptyTab
            headline="No starred repositories found."
            hint="This user hasn't starred any repositories yet."
          />
        }
      />
    ),
    "git-follows": () => <FollowedAuthors pubkeys={gitAuthors} />,
  };
  // The key comes from the address and can be any text. Without the check for an own key,
  // `?tab=toString` would find the function that every object inherits and call it as a body. An
  // unknown tab shows the bar with nothing below it.
  const showBody = Object.hasOwn(bodies, active) ? bodies[active] : undefined;
  return (
    <>
      <ProfileTabBar
        active={active}
        namesOverview={isCoordinator}
        counts={{
          repositories: countOf(repositories),
          followed: countOf(followed),
          starred: countOf(starred),
          "git-follows": countOf(gitAuthors),
        }}
      />
      {showBody?.()}
    </>
  );
}

/**
 * The two failed states become a notice with a retry button. Everything else, "loading" included,
 * goes on to the feed as knownItems gives it. Without a limit, as on the activity tab, the feed
 * gets undefined.
 */
function Activity(props: { events: ListReading<NostrEvent>; pubkey: string; limit?: number }) {
  const { events, pubkey, limit } = props;
  if (events === "unread" || events === "partly") return <UnreadProfile reading={events} />;
  return <ActivityFeed events={knownItems(events)} pageUserPubkey={pubkey} limit={limit} />;
}

const SHOWN_FIRST = 6;

/**
 * Shows two columns, repositories and recent activity. Pinned repositories take the place of the
 * full list and aren't mixed with it; if there are none, or they couldn't be read, the first of
 * all repositories appear.
 */
function ProfileOverviewTab({
  repositories,
  pinned,
  activity,
  pubkey,
}: {
  repositories: ListReading<RepositoryView>;
  pinned: ListReading<RepositoryView>;
  activity: ListReading<NostrEvent>;
  pubkey: string;
}) {
  // If both lists failed in the same way, one notice replaces the two columns, which would
  // otherwise repeat it side by side. If they differ, say "unread" and "partly", each column shows
  // its own.
  if (repositories === activity && (repositories === "unread" || repositories === "partly"))
    return <UnreadProfile reading={repositories} />;
  const all = knownItems(repositories) ?? [];
  // The placeholders below stay until neither list is "loading". Otherwise the first repositories
  // would appear and then give way to the pins as soon as those were read.
  const pins = knownItems(pinned) ?? [];
  // With 2 pins among 30 repositories, 2 cards are shown; with 8 pins, the first 6; with no pins,
  // the first 6 of the 30.
  const shown = (pins.length > 0 ? pins : all).slice(0, SHOWN_FIRST);
  // Counts all known repositories and not the pins, so 2 cards can stand above "View all 30
  // repositories". That lower button needs more repositories than cards: with exactly 6 and no
  // pins, only the link in the heading remains.
  const total = all.length;
  const toAll = { search: tabSearch("repositories") };
  return (
    <div className="grid items-start gap-6 lg:grid-cols-2">
      <section className="min-w-0 space-y-3">
        <div className="flex min-h-8 flex-wrap items-center justify-between">
          <h2 className="text-lg font-semibold">Repositories</h2>
          {total > 0 && (
            <Button variant="ghost" size="sm" asChild>
              <Link to={toAll}>View all ({formatCount(total)})</Link>
            </Button>
          )}
        </div>
        {repositories === "loading" || pinned === "loading" ? (
          <div className="grid gap-3" aria-busy>
            <RepositoryCardSkeleton variant="pinned" />
            <RepositoryCardSkeleton variant="pinned" />
            <RepositoryCardSkeleton variant="pinned" />
          </div>
        ) : shown.length === 0 && (repositories === "partly" || repositories === "unread") ? (
          <UnreadProfile reading={repositories} />
        ) : shown.length === 0 ? (
          <p className="text-muted">No repositories found.</p>
        ) : (
          <ul className="grid gap-3">
            {shown.map((repository) => (
              <li key={repository.componentId} className="min-w-0">
                <PinnedRepositoryCard repository={repository} />
              </li>
            ))}
          </ul>
        )}
        {shown.length > 0 && total > shown.length && (
          <Button
            variant="outline"
            asChild
            className="h-auto min-h-8 w-full whitespace-normal max-md:h-auto max-md:min-h-11"
          >
            <Link to={toAll}>View all {formatCount(total)} repositories</Link>
          </Button>
        )}
      </section>
      <section className="min-w-0 space-y-3">
        <h2 className="flex min-h-8 items-center text-lg font-semibold">Recent Activity</h2>
        <Activity events={activity} pubkey={pubkey} limit={20} />
      </section>
    </div>
  );
}

/**
 * Shared by the followed and starred tabs, which differ only in their list and in what they show
 * when it is empty. Rows come without a pin control, but a pinned one still has its mark.
 */
function RepositoriesOf({
  repositories,
  pinnedCoordinates = NO_PINS,
  empty,
}: {
  repositories: ListReading<RepositoryView>;
  /**
   * May itself still be loading or have failed. The rows don't wait for it: they appear without
   * pin marks until the coordinates are known.
   */
  pinnedCoordinates: ListReading<RepoCoordinate>;
  empty: ReactNode;
}) {
  if (repositories === "unread" || repositories === "partly") return <UnreadProfile reading={repositories} />;
  // "loading" also gets this far, but as a string it has a length of 7, so it passes on to the
  // placeholders below. Only a list that was read and holds nothing returns `empty`.
  if (repositories.length === 0) return empty;
  return repositories !== "loading" ? (
    <GrowingList items={repositories}>
      {(shown) => (
        <ul className={ROWS_BOX}>
          {shown.map((repository) => (
            <ProfileRepositoryCard
              key={repository.componentId}
              repository={repository}
              pinnedCoordinates={knownItems(pinnedCoordinates) ?? NO_PINS}
            />
          ))}
        </ul>
      )}
    </GrowingList>
  ) : (
    <div className={ROWS_BOX} aria-busy>
      <RepositoryCardSkeleton />
      <RepositoryCardSkeleton />
      <RepositoryCardSkeleton />
    </div>
  );
}

/**
 * Used for placeholders and cards alike, so the columns stay in place when the authors arrive.
 */
const AUTHORS = "grid gap-3 sm:grid-cols-2 lg:grid-cols-3";

/**
 * The words for a state are dealt with first, so from the length check on `pubkeys` is an array.
 * An empty one means that the list was read and names nobody, which is why it gets its own text
 * and no retry button.
 */
function FollowedAuthors({ pubkeys }: { pubkeys: ListReading<string> }) {
  if (pubkeys === "unread" || pubkeys === "partly") return <UnreadProfile reading={pubkeys} />;
  if (pubkeys === "loading")
    return (
      <div className={AUTHORS} aria-busy>
        <GitAuthorCardSkeleton />
        <GitAuthorCardSkeleton />
        <GitAuthorCardSkeleton />
      </div>
    );
  if (pubkeys.length === 0)
    return (
      <EmptyTab
        headline="No followed git authors found."
        hint="This user hasn't followed any git authors yet."
      />
    );
  return (
    <GrowingList items={pubkeys}>
      {(shown) => (
        <div className={AUTHORS}>
          {shown.map((pubkey) => (
            <GitAuthorCard key={pubkey} pubkey={pubkey} />
          ))}
        </div>
      )}
    </GrowingList>
  );
}
