/*
 * Renders the applications page of a repository: a heading with the count, then either the cards
 * or one card that tells why there are none. The shelf supplies the applications, their releases
 * and how far reading has got, while the publishing hook decides whether anything can be added or
 * edited. This component holds only which application is being edited and which way of adding was
 * chosen; the buttons set these, and the dialogs at the end clear them when they close.
 */
import { AppWindow } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Link } from "react-router";
import type { SoftwareApplication } from "@/events/software/software-records";
import { UserLink } from "@/identity/people/user-link";
import { countedText, formatCount } from "@/lib/number-text";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { BackLink } from "@/ui/back-link";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import {
  AddApplication,
  AddApplicationButtons,
  EditApplication,
  type WayToAddApplication,
} from "../publishing/publishing-controls";
import { useSoftwarePublishing } from "../publishing/use-software-publishing";
import { ReleasesLoadingCard, UnreadReleasesCard } from "../release-card";
import type { ReleaseShelf } from "../use-release-shelf";
import { ApplicationIcon } from "./application-icon";

/** What the repository builds, each application with what can be done with it. */
export function ApplicationList({ shelf }: { shelf: ReleaseShelf }) {
  const { basePath } = useRepoContext();
  const { software } = shelf;
  const { applications, applicationsSettled } = software;
  const publishing = useSoftwarePublishing();
  // Holds the coordinate, not the record. The record is looked up on each render, so the edit
  // dialog gets the newest version that the list has, and nothing once the application is gone
  // from it.
  const [edited, setEdited] = useState<string>();
  const [wayToAdd, setWayToAdd] = useState<WayToAddApplication>();
  // An empty list alone proves nothing while relays are still being read. It counts as “none” only
  // when the applications have settled and the reading is complete.
  const hasNone = applications.length === 0 && applicationsSettled && software.reading === "read";
  // Without `publishing` this is empty too, and that is what makes `NoApplicationsCard` choose its
  // text for people who can't add anything.
  const addButtons = publishing && <AddApplicationButtons publishing={publishing} onChoose={setWayToAdd} />;
  // The order of the cases matters: applications already found are shown even if the reading was
  // incomplete. Only an empty list leads on to the retry card, then to the card for none, and to
  // the loading card when neither applies. Editing is offered only where the application's pubkey
  // is that of `publishing`; without `publishing` there is no pubkey to match, so no card gets an
  // edit action.
  return (
    <div className="flex flex-col gap-4">
      <BackLink to={`${basePath}/releases`} label="Releases" />
      <div className="flex flex-wrap items-center gap-2">
        <h1 className="text-lg font-semibold">Applications</h1>
        {applications.length > 0 && <Badge variant="secondary">{formatCount(applications.length)}</Badge>}
        {/* On a phone they would stand there twice, one pair under the other. */}
        <div className={mergeClassNames("ml-auto flex flex-wrap gap-2", hasNone && "max-sm:hidden")}>
          {addButtons}
        </div>
      </div>
      {applications.length > 0 ? (
        <ul className="grid gap-4 md:grid-cols-2">
          {applications.map((application) => (
            <li key={application.coordinate} className="min-w-0">
              <ApplicationCard
                application={application}
                shelf={shelf}
                onEdit={
                  application.pubkey === publishing?.pubkey
                    ? () => setEdited(application.coordinate)
                    : undefined
                }
              />
            </li>
          ))}
        </ul>
      ) : mayLackSome(software.reading) ? (
        <UnreadReleasesCard reading={software.reading} onRetry={software.retry} />
      ) : hasNone ? (
        <NoApplicationsCard>{addButtons}</NoApplicationsCard>
      ) : (
        <ReleasesLoadingCard />
      )}
      {publishing && (
        <>
          <AddApplication
            publishing={publishing}
            software={software}
            way={wayToAdd}
            onClose={() => setWayToAdd(undefined)}
          />
          <EditApplication
            publishing={publishing}
            software={software}
            application={applications.find(({ coordinate }) => coordinate === edited)}
            onClose={() => setEdited(undefined)}
          />
        </>
      )}
    </div>
  );
}

/**
 * Shows one application with its link, action bar, release count and publisher. The edit action
 * and its title are handed on together or not at all, so the action bar never gets a title without
 * something to do.
 */
function ApplicationCard({
  application,
  shelf,
  onEdit,
}: {
  application: SoftwareApplication;
  shelf: ReleaseShelf;
  onEdit: (() => void) | undefined;
}) {
  const { appId, name, summary, pubkey, coordinate } = application;
  // Releases are matched by the full coordinate and not by the ID, as two publishers may use the
  // same ID. The number covers the releases that the shelf holds at the moment, so it can grow
  // while more are read.
  const count = shelf.software.releases.filter(
    ({ applicationCoordinate }) => applicationCoordinate === coordinate,
  ).length;
  return (
    <article className="flex h-full flex-col gap-3 rounded-lg border bg-surface py-3 pr-2 pl-4">
      <div className="flex min-w-0 items-start gap-3">
        <ApplicationIcon application={application} size="md" />
        <div className="min-w-0 flex-1">
          <h2 className="-m-1 truncate p-1 text-base font-semibold">
            <Link to={shelf.pathOf(application)} className="hover:text-accent">
              {name}
            </Link>
          </h2>
          <p className="truncate font-mono text-xs text-muted">{appId}</p>
        </div>
        <EventActionBar
          event={application.event}
          {...(onEdit && { onEdit, editTitle: "Edit application" })}
        />
      </div>
      {summary && <p className="pr-2 [overflow-wrap:anywhere]">{summary}</p>}
      <p className="mt-auto flex flex-wrap items-center gap-x-3 gap-y-1 text-sm text-muted">
        <span>{countedText(count, "release")}</span>
        <span className="inline-flex min-w-0 items-center gap-1.5">
          Publisher: <UserLink pubkey={pubkey} />
        </span>
      </p>
    </article>
  );
}

/** Takes what can be done about it, by those who may. */
function NoApplicationsCard({ children }: { children: ReactNode }) {
  // The children decide both the sentence and whether there is a row for buttons. An empty value
  // stands for a visitor who can't publish, so what is passed has to be falsy in that case, not an
  // element that renders nothing.
  return (
    <div className="flex flex-col items-center gap-2 rounded-lg border border-dashed px-4 py-12 text-center">
      <AppWindow className="size-8 text-muted" aria-hidden />
      <p className="font-semibold">No applications linked</p>
      <p className="text-muted">
        {children
          ? "Add the product this repository builds, or link an application you already publish."
          : "The maintainers of this repository have not published any software for it."}
      </p>
      {children && <div className="mt-1 flex flex-wrap justify-center gap-2">{children}</div>}
    </div>
  );
}
