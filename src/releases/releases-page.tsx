/*
 * Chooses what the releases section shows: a list, one application, one release, or a notice that
 * the named record wasn't found. The route supplies the view and an optional event id, and the
 * shelf supplies the records in which that id is looked up. An id without a match goes to
 * MissingRecord, which asks for that record by itself and waits before it reports anything. Since
 * the lookup runs on each render, the notice gives way to the detail view as soon as the record
 * appears on the shelf.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { useState } from "react";
import { provenSpans } from "@/events/authority/authority-at-time";
import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import { UserLink } from "@/identity/people/user-link";
import { withVersionPrefix } from "@/lib/version-order";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useEventById } from "@/nostr/use-event";
import { useRepoContext } from "@/repo/repo-context";
import { BackLink } from "@/ui/back-link";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { PageHead } from "@/ui/page-head";
import { ApplicationDetail } from "./applications/application-detail";
import { ApplicationList } from "./applications/application-list";
import { ReleaseCard, ReleasesLoadingCard } from "./release-card";
import { ReleaseList } from "./release-list";
import { type ReleaseShelf, useReleaseShelf } from "./use-release-shelf";
import type { LoadedReleases } from "./use-repository-releases";

/** The releases and applications of a repository, or one of them. */
export function ReleasesPage({ route }: { route: RepoSubPageRoute<"releases"> }) {
  const { repo } = useRepoContext();
  const shelf = useReleaseShelf();
  const { applications, releases } = shelf.software;
  const { releaseView, releaseId: id } = route;
  const isApplications = releaseView === "applications";
  const application = useNamedApplication(applications, isApplications ? id : undefined);
  const release = isApplications ? undefined : releases.find(({ event }) => event.id === id);
  // The first name available becomes the page title. An id that isn't found leaves both records
  // undefined, so the title falls back to that of the section.
  const subject =
    application?.name ??
    (release && withVersionPrefix(release.version)) ??
    (isApplications ? "Applications" : "Releases");
  // ApplicationDetail is keyed by coordinate and not by event id, so it stays mounted, with its
  // state, when a newer event replaces the application.
  return (
    <div className="mx-auto max-w-[1280px] px-4 py-4">
      <PageHead
        title={`${subject} - ${repo.name}`}
        description={`Software releases and downloadable assets for ${repo.name}`}
      />
      {application ? (
        <ApplicationDetail key={application.coordinate} application={application} shelf={shelf} />
      ) : release ? (
        <ReleaseDetail release={release} shelf={shelf} />
      ) : id !== undefined ? (
        <MissingRecord
          key={id}
          id={id}
          what={isApplications ? "application" : "release"}
          software={shelf.software}
        />
      ) : isApplications ? (
        <ApplicationList shelf={shelf} />
      ) : (
        <ReleaseList shelf={shelf} />
      )}
    </div>
  );
}

/** The address names one version. The page stays with the application when that one is replaced, here or elsewhere. */
function useNamedApplication(
  applications: readonly SoftwareApplication[],
  id: string | undefined,
): SoftwareApplication | undefined {
  const named = applications.find(({ event }) => event.id === id);
  const [known, setKnown] = useState(named);
  // Set during rendering, so React renders again at once with the new value. The comparison ends
  // this after one round.
  if (named && named !== known) setKnown(named);
  if (named || known?.event.id !== id) return named;
  // Reached when the id is the remembered one but its event has left the list. If the address
  // names event A at coordinate X and event B replaces it there, A is no longer found, but the
  // remembered X leads to B. A remembered application with a different id is ignored by the line
  // before.
  return applications.find(({ coordinate }) => coordinate === known?.coordinate);
}

function ReleaseDetail({ release, shelf }: { release: SoftwareRelease; shelf: ReleaseShelf }) {
  const { basePath } = useRepoContext();
  return (
    <div className="flex flex-col gap-3">
      <BackLink to={`${basePath}/releases`} label="All releases" />
      <ReleaseCard heading="h1" release={release} shelf={shelf} page="release" />
    </div>
  );
}

/** Nothing of that id belongs to the repository: it may still come, or have been a former maintainer's. */
function MissingRecord({ id, what, software }: { id: string; what: string; software: LoadedReleases }) {
  const { basePath, repo } = useRepoContext();
  const { readRecord, applicationsSettled, releasesSettled } = software;
  // The list holds only the newest releases.
  const reading = use$(() => readRecord(id), [id, readRecord]);
  // Looks the event up by id alone, whether or not it belongs to this repository. That is how a
  // record by someone else can be told from one that wasn't found.
  const publisher = useEventById(id)?.pubkey;
  const isForeign = publisher !== undefined && !repo.confirmedMaintainers.includes(publisher);
  // Both lists and the request for this one record must be done. The request counts as open while
  // it has given no value yet or says "loading".
  const isSettled = applicationsSettled && releasesSettled && reading !== undefined && reading !== "loading";
  const [hasSettled, setHasSettled] = useState(isSettled);
  // Stays true once set, so a retry doesn't swap the notice for the loading card again. The page
  // keys this component by id, so another id starts with a fresh state.
  if (isSettled && !hasSettled) setHasSettled(true);
  // A record by someone who isn't a confirmed maintainer isn't retried, since reading again
  // wouldn't make it belong here. Otherwise the record counts as failed from the start, and busy
  // holds while the reading goes on.
  const recovery = useAutoRetry({
    resourceKey: id,
    failed: !isForeign,
    busy: !isSettled,
    onRetry: software.retry,
  });
  // For a foreign publisher the wording depends on the role history: at least one proven span as
  // "m" gives "no longer maintains", none gives "doesn’t maintain".
  return (
    <div className="flex flex-col gap-3">
      <BackLink to={`${basePath}/releases`} label="All releases" />
      {hasSettled ? (
        <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center">
          {isForeign ? (
            <p>
              This {what} is not offered here: its publisher <UserLink pubkey={publisher} variant="inline" />{" "}
              {provenSpans(repo.roleHistory, "m", publisher).length > 0
                ? "no longer maintains"
                : "doesn’t maintain"}{" "}
              this repository.
            </p>
          ) : (
            <>
              <p>Could not find this {what} on the searched relays.</p>
              <RetryControls recovery={recovery} />
            </>
          )}
        </div>
      ) : (
        <ReleasesLoadingCard />
      )}
    </div>
  );
}
