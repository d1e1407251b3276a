/*
 * Shows somebody's repositories, with the pinned ones in a section of their own above the rest. It
 * waits until none of the three readings is loading, then chooses between a notice, plain rows and
 * the two sections. Pinned repositories are taken out of the remaining ones, so that none appears
 * twice. One's own profile keeps the pinned section even when it is empty, because that is where
 * pinning is explained.
 */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { formatCount } from "@/lib/number-text";
import { knownItems, type ListReading } from "@/nostr/subscriptions/relay-progress";
import { mergeClassNames } from "@/ui/class-names";
import { Skeleton } from "@/ui/controls/skeleton";
import { GrowingList } from "@/ui/growing-list";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { EmptyTab } from "./empty-tab";
import { PinnedRepositoriesSortableList } from "./pinned-repositories-list";
import { ProfileRepositoryCard, RepositoryCardSkeleton, ROWS_BOX } from "./repository-cards";
import { UnreadProfile } from "./unread-profile";

interface ProfileRepositoriesTabProps {
  repositories: ListReading<RepositoryView>;
  pinnedRepositories: ListReading<RepositoryView>;
  /**
   * May name more than pinnedRepositories holds, since a pin stays in the list even if its
   * repository isn't found.
   */
  pinnedCoordinates: ListReading<RepoCoordinate>;
  isOwnProfile: boolean;
}

export function ProfileRepositoriesTab(props: ProfileRepositoriesTabProps) {
  const { repositories, pinnedRepositories, pinnedCoordinates, isOwnProfile } = props;
  const frame = useKeptFocus();
  // Waiting for all three keeps a repository from appearing among the rest first and then jumping
  // up to the pins.
  if (repositories === "loading" || pinnedRepositories === "loading" || pinnedCoordinates === "loading")
    return <RepositoriesSkeleton />;
  const pins = knownItems(pinnedRepositories);
  // True for an empty list as well as for one that isn't known; the next step tells them apart.
  if (!knownItems(repositories)?.length && !pins?.length) {
    // A text in place of a list means that something wasn't read. Only if both are real lists, and
    // empty, may the page say that nothing was found.
    const unread = [repositories, pinnedRepositories].find((list) => typeof list === "string");
    return unread ? (
      <UnreadProfile reading={unread} />
    ) : (
      <EmptyTab
        headline="No repository announcements found for this user."
        hint="They may not have published any repositories yet."
      />
    );
  }
  // False both without pins and with unknown ones. The difference matters on one's own profile: an
  // empty list still shows the pinned section, unknown pins leave it out.
  const hasPins = pins !== undefined && pins.length > 0;
  // Compares by componentId and not by coordinate, so a repository also counts as pinned when the
  // two lists have selected different coordinates for it.
  const pinned = new Set(pins?.map(({ componentId }) => componentId));
  const others = (knownItems(repositories) ?? []).filter(({ componentId }) => !pinned.has(componentId));
  // Without a pinned section above them, the rows on somebody else's profile need no heading and
  // can't be folded.
  if (!hasPins && !isOwnProfile) return <RepositoryRows repositories={others} isOwnProfile={false} />;
  return (
    <div {...frame} className="space-y-6 outline-none">
      {pins && (
        <PinnedRepositoriesSortableList
          repositories={pins}
          coordinates={knownItems(pinnedCoordinates) ?? NO_PINS}
          isOwnProfile={isOwnProfile}
        />
      )}
      {others.length > 0 && (
        <OtherRepositoriesList repositories={others} isOwnProfile={isOwnProfile} hasPins={hasPins} />
      )}
    </div>
  );
}

function OtherRepositoriesList({
  repositories,
  isOwnProfile,
  hasPins,
}: {
  /**
   * Already without the pinned ones, so the number in the heading counts just these rows.
   */
  repositories: readonly RepositoryView[];
  isOwnProfile: boolean;
  hasPins: boolean;
}) {
  // Open at first. Folding removes the rows from the page instead of hiding them, and the choice
  // lasts only while this section is mounted.
  const [isExpanded, setExpanded] = useState(true);
  return (
    <section className="space-y-3">
      <h2>
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
          className="touch-target flex items-center gap-1.5 font-semibold hover:text-accent"
        >
          <ChevronDown
            aria-hidden
            className={mergeClassNames("size-4 transition-transform", !isExpanded && "-rotate-90")}
          />
          {hasPins ? "Other repositories" : "Repositories"} ({formatCount(repositories.length)})
        </button>
      </h2>
      {isExpanded && <RepositoryRows repositories={repositories} isOwnProfile={isOwnProfile} />}
    </section>
  );
}

/**
 * One constant array, so that every render passes the same reference. Components above may use it,
 * since they read it only when they render.
 */
const NO_PINS: readonly never[] = [];

function RepositoryRows({
  repositories,
  isOwnProfile,
}: {
  repositories: readonly RepositoryView[];
  isOwnProfile: boolean;
}) {
  // Known pins have been filtered out before, which is why each card gets an empty list of them.
  // The control for pinning appears only on one's own profile.
  return (
    <GrowingList items={repositories}>
      {(shown) => (
        <ul className={ROWS_BOX}>
          {shown.map((repository) => (
            <ProfileRepositoryCard
              key={repository.selectedCoordinate}
              repository={repository}
              pinnedCoordinates={NO_PINS}
              showPinControl={isOwnProfile}
              compact
            />
          ))}
        </ul>
      )}
    </GrowingList>
  );
}

/**
 * Uses the same grid and box as the loaded tab, two pinned cards above three rows, to keep the
 * layout steady.
 */
function RepositoriesSkeleton() {
  return (
    <div className="space-y-4" aria-busy>
      <Skeleton className="h-5 w-24" />
      <div className="grid gap-3 md:grid-cols-2">
        <RepositoryCardSkeleton variant="pinned" />
        <RepositoryCardSkeleton variant="pinned" />
      </div>
      <div className={ROWS_BOX}>
        <RepositoryCardSkeleton />
        <RepositoryCardSkeleton />
        <RepositoryCardSkeleton />
      </div>
    </div>
  );
}
