/*
 * Shows a repository's releases with a filter by application, controls for publishing, and a list
 * that grows as its end comes near. The filter lives in the address: the chosen coordinate is read
 * from the query, narrows the releases, and is also the subject that makes useReleaseListPosition
 * start over. That position is shared by the cards, the sidebar and the end marker, so showing
 * more from any of them extends the same list. Releases already loaded are revealed page by page,
 * and older ones are requested from relays once those run out.
 */
import { AppWindow } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Link, useSearchParams } from "react-router";
import { formatCount } from "@/lib/number-text";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { useNearEnd } from "@/ui/use-near-end";
import { NewRelease, NewReleaseButton } from "./publishing/publishing-controls";
import { useSoftwarePublishing } from "./publishing/use-software-publishing";
import {
  LoadingOlderReleases,
  NoReleasesCard,
  ReleaseCard,
  ReleasesLoadingCard,
  UnreadReleasesCard,
} from "./release-card";
import { useReleaseListPosition } from "./release-list-position";
import { ReleaseListSidebar } from "./release-list-sidebar";
import type { ReleaseShelf } from "./use-release-shelf";

/** All releases of the repository, or those of the application that the address names. */
export function ReleaseList({ shelf }: { shelf: ReleaseShelf }) {
  const { basePath } = useRepoContext();
  const { software, applicationByCoordinate, gitTags } = shelf;
  const { applications, applicationsSettled, releases, releasesSettled } = software;
  const publishing = useSoftwarePublishing();
  // One dialog serves both buttons, the one in the header and the one on the empty card, so its
  // open state is kept here.
  const [isWriting, setIsWriting] = useState(false);
  const write = () => setIsWriting(true);
  const [query, setQuery] = useSearchParams();
  // A value that matches no known application gives undefined, and then the list shows all
  // releases and "All" appears pressed.
  const chosen = applicationByCoordinate.get(query.get("application") ?? "")?.coordinate;
  const filtered = chosen
    ? releases.filter(({ applicationCoordinate }) => applicationCoordinate === chosen)
    : releases;
  // withOlder holds application coordinates. With a filter only the chosen application counts;
  // without one, a single entry is enough. It also puts the "+" behind the count, so 37 loaded
  // releases read as "37+".
  const hasOlder = chosen ? software.withOlder.has(chosen) : software.withOlder.size > 0;
  // loadOlder is held back until the first reading has settled, so older releases aren't requested
  // while the newest are still arriving. Until then hasMore depends only on loaded releases that
  // aren't shown yet.
  const position = useReleaseListPosition(
    filtered,
    chosen,
    hasOlder && releasesSettled ? software.loadOlder : undefined,
  );
  // Without applications the wait is for these; once there are some, it is for the first release.
  // The unfiltered releases are tested, so choosing an application that has none doesn't bring
  // back the loading card.
  const isLoading =
    applications.length === 0 ? !applicationsSettled : releases.length === 0 && !releasesSettled;
  const choose = (coordinate: string | undefined) =>
    setQuery(
      (before) => {
        // Works on a copy so that other query parameters survive. The history entry is replaced,
        // so the back button leaves the page instead of stepping through earlier filters.
        const changed = new URLSearchParams(before);
        if (coordinate) changed.set("application", coordinate);
        else changed.delete("application");
        return changed;
      },
      { replace: true },
    );

  // The order of the cases matters: loading comes first, then an empty list that relays may have
  // left incomplete, and only then the statement that there are no releases. Swapping the last two
  // would report "No releases" when relays merely failed to answer.
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center gap-2">
        <h1 className="text-lg font-semibold">Releases</h1>
        {filtered.length > 0 && (
          <Badge variant="secondary">
            {formatCount(filtered.length)}
            {hasOlder && "+"}
          </Badge>
        )}
        <div className="ml-auto flex flex-wrap gap-2">
          <Button variant="outline" asChild>
            <Link to={`${basePath}/releases/apps`}>
              <AppWindow aria-hidden />
              Applications
              {(applications.length > 0 || software.reading === "read") && (
                <Badge variant="secondary">{formatCount(applications.length)}</Badge>
              )}
            </Link>
          </Button>
          {publishing && <NewReleaseButton onOpen={write} />}
        </div>
      </div>
      {publishing && (
        <NewRelease
          publishing={publishing}
          software={software}
          gitTags={gitTags}
          open={isWriting}
          onOpenChange={setIsWriting}
        />
      )}
      {applications.length > 1 && (
        <fieldset className="flex flex-wrap items-center gap-1.5 text-sm">
          <legend className="float-left mr-1.5 text-muted">Apps in repo:</legend>
          <FilterButton isChosen={!chosen} onChoose={() => choose(undefined)}>
            All
          </FilterButton>
          {applications.map(({ coordinate, name }) => (
            <FilterButton
              key={coordinate}
              isChosen={coordinate === chosen}
              onChoose={() => choose(coordinate)}
            >
              {name}
            </FilterButton>
          ))}
        </fieldset>
      )}
      {isLoading ? (
        <ReleasesLoadingCard />
      ) : filtered.length === 0 && mayLackSome(software.reading) ? (
        <UnreadReleasesCard reading={software.reading} onRetry={software.retry} />
      ) : filtered.length === 0 ? (
        <NoReleasesCard>
          {publishing && <NewReleaseButton onOpen={write} label="Add release" />}
        </NoReleasesCard>
      ) : (
        <div className="flex flex-col gap-4 lg:grid lg:grid-cols-[13rem_minmax(0,1fr)]">
          <ReleaseListSidebar position={position} applicationByCoordinate={applicationByCoordinate} />
          <div className="flex min-w-0 flex-col gap-4">
            {position.shown.map((release) => (
              <ReleaseCard key={release.event.id} heading="h2" release={release} shelf={shelf} />
            ))}
            {position.hasMore && (
              <EndOfReleases key={position.shown.at(-1)?.event.id} onNear={position.showMore} />
            )}
            {software.isLoadingOlder && <LoadingOlderReleases />}
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * An invisible line below the last card. Its key is the id of the last release shown, so when the
 * list grows a new marker is mounted and the watch starts afresh, which lets one page after
 * another load while the end stays near.
 */
function EndOfReleases({ onNear }: { onNear: () => void }) {
  return <div ref={useNearEnd<HTMLDivElement>(onNear, "600px 0px")} className="h-px" />;
}

function FilterButton({
  isChosen,
  onChoose,
  children,
}: {
  isChosen: boolean;
  onChoose: () => void;
  children: ReactNode;
}) {
  // aria-pressed tells assistive technology which filter is on, as the variant shows it by looks
  // alone. Long application names are cut off at the button's maximum width.
  return (
    <Button
      variant={isChosen ? "secondary" : "ghost"}
      size="sm"
      aria-pressed={isChosen}
      className="max-w-60"
      onClick={onChoose}
    >
      <span className="truncate">{children}</span>
    </Button>
  );
}
