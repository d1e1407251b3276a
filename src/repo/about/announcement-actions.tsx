/*
 * Renders the controls for a repository's announcement events: sharing, reading the raw JSON and,
 * for the author of the open copy, deleting. AnnouncementActions picks one announcement for its
 * dialogs and keeps a single state value that says which dialog is open. Unless there is exactly
 * one announcement, the raw-event button gives way to a trigger that unfolds AnnouncementList.
 * AnnouncementEventsButton puts the same list in a dialog of its own. The list remembers by itself
 * which event's JSON is on show.
 */
import { Braces, ChevronDown, ListTree, Settings, Share2, Trash2 } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";
import { Badge } from "@/ui/controls/badge";
import { Button, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "@/ui/controls/dialog";
import { JsonDialog } from "@/ui/json-dialog";
import { EventJsonButton } from "../event-action-bar";
import { useRepoContext } from "../repo-context";
import { ShareEventButton, ShareEventDialog } from "../share-event-button";
import { useOwnRights } from "../use-own-rights";
import { announcementSourceLabel, announcementTime, ownAnnouncementOf } from "./about-text";
import { DeleteRepositoryDialog } from "./delete-repository-dialog";

const JSON_TITLE = "Announcement event JSON";

/** Every announcement that the repository is made of, and how it counts. */
function AnnouncementList({ repo }: { repo: RepositoryView }) {
  // The two badges are independent: a row whose author is both the selected and the lead
  // maintainer shows "selected" and "lead". Rows by others get their first badge from
  // announcementSourceLabel.
  const { selectedMaintainer, leadResolution } = repo;
  // Newest first: times 100, 300 and 200 come out as 300, 200, 100. toSorted makes a new array, so
  // the one in the shared repository view keeps its order, which a plain sort would change.
  const announcements = repo.discoveredAnnouncements.toSorted((a, b) => b.created_at - a.created_at);
  // The event doubles as the open flag of the JSON dialog. Rows open it by setting an event, so
  // onOpenChange can ignore its argument and just clear it.
  const [shown, setShown] = useState<NostrEvent>();
  // A lone announcement needs no author, badges or introduction, so its row holds only the time
  // and the button.
  const isOnlyOne = announcements.length === 1;
  return (
    <div className="space-y-2 text-sm">
      {!isOnlyOne && (
        <p className="text-muted">
          Repository data is combined across accepted maintainers and directionally authorized invited
          repositories. Infrastructure and metadata from invited repositories remain active inputs and are{" "}
          <em>explicitly labelled below</em>.
        </p>
      )}
      <ul className="divide-y rounded-md border bg-surface">
        {announcements.map((announcement) => (
          <li
            key={announcement.id}
            className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1 px-3 py-1.5"
          >
            {!isOnlyOne && (
              <>
                <UserLink pubkey={announcement.pubkey} />
                <Badge variant={announcement.pubkey === selectedMaintainer ? "secondary" : "outline"}>
                  {announcement.pubkey === selectedMaintainer
                    ? "selected"
                    : announcementSourceLabel(repo, announcement.pubkey)}
                </Badge>
                {announcement.pubkey === leadResolution.leadMaintainer && <Badge>lead</Badge>}
              </>
            )}
            <span className="mr-auto text-xs text-muted tabular-nums">{announcementTime(announcement)}</span>
            <Button variant="outline" size="sm" onClick={() => setShown(announcement)}>
              Raw event
            </Button>
          </li>
        ))}
      </ul>
      <JsonDialog
        title={JSON_TITLE}
        value={shown}
        open={shown !== undefined}
        onOpenChange={() => setShown(undefined)}
      />
    </div>
  );
}

/** For a narrow column: the list in a dialog. */
export function AnnouncementEventsButton({ repo }: { repo: RepositoryView }) {
  const [open, setOpen] = useState(false);
  // The button shows only an icon, so this text serves as both its tooltip and its accessible
  // name.
  const title = "View raw announcement events";
  return (
    <>
      <Button variant="ghost" size="icon" title={title} aria-label={title} onClick={() => setOpen(true)}>
        <ListTree aria-hidden />
      </Button>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent className="max-w-2xl" aria-describedby={undefined}>
          <DialogHeader>
            <DialogTitle>Announcement events</DialogTitle>
          </DialogHeader>
          <AnnouncementList repo={repo} />
        </DialogContent>
      </Dialog>
    </>
  );
}

export function AnnouncementShareMenu({ event }: { event: NostrEvent }) {
  // A fragment without a wrapper, so both buttons become direct children of the caller's layout.
  return (
    <>
      <ShareEventButton event={event} dialogTitle="Share announcement" />
      <EventJsonButton event={event} title="View raw event JSON" />
    </>
  );
}

/** What can be done with the announcements themselves. */
export function AnnouncementActions({ repo }: { repo: RepositoryView }) {
  const { basePath } = useRepoContext();
  // Governs the settings link only. Whether Delete is offered is worked out separately, from the
  // active key and ownAnnouncementOf.
  const rights = useOwnRights();
  // Delete needs its own check that this is defined: ownAnnouncementOf may find nothing, and then
  // undefined would equal undefined and the button would show to a visitor without an active key.
  const visitor = useActivePubkey();
  const { discoveredAnnouncements: announcements, selectedMaintainer } = repo;
  // One value for three dialogs, so no two can be open at once; undefined means that all are
  // closed.
  const [dialog, setDialog] = useState<"share" | "json" | "delete">();
  // Searches all discovered announcements, not just the confirmed ones, so the selected
  // maintainer's can be shared and read before membership is confirmed. If that maintainer has
  // none, the first discovered one stands in.
  const announcement = announcements.find(({ pubkey }) => pubkey === selectedMaintainer) ?? announcements[0];
  // Has to stay below the hooks above, which React needs to run in the same order on each render.
  // Past this point the dialogs can rely on having an event.
  if (!announcement) return null;
  // Ties a dialog to its name: with dialog at "json", only dialogProps("json") reports open, and
  // closing it sets the state back to undefined.
  const dialogProps = (name: typeof dialog) => ({
    open: dialog === name,
    onOpenChange: (open: boolean) => setDialog(open ? name : undefined),
  });
  // The Collapsible encloses both the trigger in the button row and the content below it. With a
  // single announcement no trigger is rendered, so the list stays folded and the JSON dialog takes
  // its place.
  return (
    <Collapsible className="space-y-3 border-t pt-4">
      <div className="flex flex-wrap items-center gap-2">
        {rights.settings && (
          <Button variant="outline" size="sm" asChild>
            <Link to={`${basePath}/settings`}>
              <Settings aria-hidden />
              Edit settings
            </Link>
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => setDialog("share")}>
          <Share2 aria-hidden />
          Share links
        </Button>
        {announcements.length === 1 ? (
          <Button
            variant="outline"
            size="sm"
            className={LONG_LABEL_CLASSES}
            onClick={() => setDialog("json")}
          >
            <Braces aria-hidden />
            Raw announcement event
          </Button>
        ) : (
          <CollapsibleTrigger asChild>
            <Button variant="outline" size="sm" className={`group ${LONG_LABEL_CLASSES}`}>
              Raw announcement events ({announcements.length})
              <ChevronDown className="transition-transform group-data-[state=open]:rotate-180" aria-hidden />
            </Button>
          </CollapsibleTrigger>
        )}
        {visitor !== undefined && ownAnnouncementOf(repo)?.pubkey === visitor && (
          <Button
            variant="outline"
            size="sm"
            className="ml-auto text-danger"
            onClick={() => setDialog("delete")}
          >
            <Trash2 aria-hidden />
            Delete
          </Button>
        )}
      </div>
      <CollapsibleContent>
        <AnnouncementList repo={repo} />
      </CollapsibleContent>
      <ShareEventDialog event={announcement} title="Share links" {...dialogProps("share")} />
      <JsonDialog title={JSON_TITLE} value={announcement} {...dialogProps("json")} />
      <DeleteRepositoryDialog repo={repo} announcement={announcement} {...dialogProps("delete")} />
    </Collapsible>
  );
}
