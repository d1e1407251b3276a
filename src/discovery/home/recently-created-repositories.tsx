/*
 * Shows visitors the six newest repositories as a grid of cards. The hook gives undefined until it
 * has something settled to show, and that one value picks between skeletons, cards and the
 * sentence for an empty result. Skeletons and cards share their outer classes and their number, so
 * that the page below barely moves when the cards arrive.
 */
import { FolderGit2 } from "lucide-react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { useRepositoryPathOf } from "@/identity/names/use-repository-path";
import { Maintainers, PrivateMark } from "@/repo/cards/repository-facts";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { RelativeTime } from "@/ui/ticking-time";
import { useNewestRepositories } from "./use-newest-repositories";

/**
 * Both the number asked of the hook and the number of skeletons; the two have to agree for the
 * grid to keep its height.
 */
const SHOWN = 6;
/**
 * The fixed height keeps cards level whatever the length of their description, and a skeleton as
 * tall as the card that replaces it.
 */
const CARD = "flex h-36 flex-col rounded-lg border bg-surface p-4";

/** What is going on right now, for those who have never been here. */
export function RecentlyCreatedRepositories() {
  // An empty array means that none were found, undefined that it is too early to say. Only the
  // first brings up the sentence about relay connections; the second marks the list as busy.
  const repositories = useNewestRepositories(SHOWN);
  return (
    <section aria-labelledby="recent-repositories" className="mx-auto max-w-[1280px] px-4 py-10">
      <div className="mb-4 flex items-end gap-4">
        <div className="flex-1">
          <h2 id="recent-repositories" className="text-xl font-semibold">
            Recently created repositories
          </h2>
          <p className="text-muted">Live from the Nostr git index — no central server required</p>
        </div>
        <Button variant="outline" asChild className="max-md:hidden">
          <Link to="/search">Browse all</Link>
        </Button>
      </div>
      {repositories?.length === 0 ? (
        <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
          No repositories found. Check your relay connections.
        </p>
      ) : (
        <ul className="grid grid-cols-1 gap-3 sm:grid-cols-2 lg:grid-cols-3" aria-busy={!repositories}>
          {repositories ? (
            repositories.map((repository) => (
              <li key={repository.componentId}>
                <LandingRepositoryCard repository={repository} />
              </li>
            ))
          ) : (
            <LandingRepositoryCardSkeletons />
          )}
        </ul>
      )}
      <Button variant="outline" asChild className="mt-4 w-full md:hidden">
        <Link to="/search">Browse all repositories</Link>
      </Button>
    </section>
  );
}

/**
 * The whole card is one link, and HTML allows no link inside another, hence noLinks for the
 * maintainers. The description is cut after two lines and set in a bdi, so that right-to-left text
 * does not disturb what surrounds it. The auto margin holds the last row at the bottom when the
 * description is short or absent.
 */
function LandingRepositoryCard({ repository }: { repository: RepositoryView }) {
  const { name, description, updatedAt } = repository;
  return (
    <Link
      to={useRepositoryPathOf(repository)}
      className={`${CARD} transition-colors duration-100 hover:border-line-strong hover:bg-raised active:bg-pressed`}
    >
      <span className="flex items-center gap-2">
        <FolderGit2 aria-hidden className="size-4 shrink-0 text-accent" />
        <span className="truncate text-lg font-semibold">{name}</span>
        <PrivateMark repository={repository} />
      </span>
      <span className="mt-1 line-clamp-2 text-muted">
        <bdi>{description}</bdi>
      </span>
      <span className="mt-auto flex items-center gap-3 text-sm">
        <Maintainers repository={repository} most={2} noLinks />
        <span className="ml-auto shrink-0">
          <RelativeTime unixSeconds={updatedAt} />
        </span>
      </span>
    </Link>
  );
}

/**
 * Returns bare list items without a wrapper, because they are put straight into the ul of the
 * section.
 */
function LandingRepositoryCardSkeletons() {
  return Array.from({ length: SHOWN }, (_, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same
    <li key={place} className={CARD}>
      <Skeleton className="h-5 w-2/5" />
      <Skeleton className="mt-3 h-4 w-11/12" />
      <Skeleton className="mt-2 h-4 w-3/5" />
      <Skeleton className="mt-auto h-4 w-1/2" />
    </li>
  ));
}
