/*
 * Gives a signed event its row of buttons: editing, sharing and a look at its JSON.
 * `EventActionBar` picks by screen width between separate buttons and one menu, and both ways end
 * in the same `JsonDialog`. Whether that dialog is open is kept by the button or the menu and not
 * by the bar, so a change of layout unmounts it and closes the dialog.
 */
import { Braces, Ellipsis, Pencil, Share2 } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { JsonDialog } from "@/ui/json-dialog";
import { useIsMobile } from "@/ui/mobile-layout";
import { ShareEventButton, ShareEventDialog } from "./share-event-button";

/** Shows the signed event itself. */
export function EventJsonButton({
  event,
  title = "Event JSON",
  dialogTitle = title,
}: {
  event: NostrEvent;
  title?: string;
  /**
   * Left out, it takes whatever `title` has become, that one's own default included, because
   * defaults are evaluated in order.
   */
  dialogTitle?: string;
}) {
  // The dialog is mounted only while this is true, so a long list of rows holds no dialogs until
  // one is opened.
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button variant="ghost" size="icon" title={title} aria-label={title} onClick={() => setOpen(true)}>
        <Braces aria-hidden />
      </Button>
      {open && <JsonDialog title={dialogTitle} value={event} open onOpenChange={setOpen} />}
    </>
  );
}

/** The same within a thread or panel that has its own actions. */
export function RawEventButton({ event }: { event: NostrEvent }) {
  return (
    <EventJsonButton
      event={event}
      title="View raw event JSON"
      dialogTitle={`Raw event · kind:${event.kind}`}
    />
  );
}

interface EventActionBarProps {
  event: NostrEvent;
  className?: string;
  /**
   * Without it there is no edit button, so whoever renders the bar decides who may edit.
   */
  onEdit?: () => void;
  editTitle?: string;
  /**
   * Also does away with the menu on narrow screens: JSON is then the only action it would hold,
   * and its button takes no more room than the menu's.
   */
  hideShare?: boolean;
}

/** What can be done with any signed record shown as a card or a row. */
export function EventActionBar({
  event,
  className,
  onEdit,
  editTitle = "Edit event",
  hideShare = false,
}: EventActionBarProps) {
  const isNarrow = useIsMobile();
  return (
    <div className={mergeClassNames("flex shrink-0 items-center text-muted", className)}>
      {onEdit && (
        <Button variant="ghost" size="icon" title={editTitle} aria-label={editTitle} onClick={onEdit}>
          <Pencil aria-hidden />
        </Button>
      )}
      {isNarrow && !hideShare ? (
        <EventActionMenu event={event} />
      ) : (
        <>
          {!hideShare && <ShareEventButton event={event} />}
          <EventJsonButton event={event} />
        </>
      )}
    </div>
  );
}

/** On a phone the buttons would take the room of what they stand beside. */
function EventActionMenu({ event }: { event: NostrEvent }) {
  // One value for both dialogs, so they can't be open together. They stand beside the menu and not
  // in its content, so they don't depend on that staying mounted.
  const [dialog, setDialog] = useState<"share" | "json">();
  // Ignores the boolean that the dialogs pass: they are opened only through the menu items, so a
  // change they report is taken as closing.
  const close = () => setDialog(undefined);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="icon" aria-label="More actions">
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => setDialog("share")}>
            <Share2 aria-hidden />
            Share event
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={() => setDialog("json")}>
            <Braces aria-hidden />
            Event JSON
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <ShareEventDialog event={event} title="Share" open={dialog === "share"} onOpenChange={close} />
      <JsonDialog title="Event JSON" value={event} open={dialog === "json"} onOpenChange={close} />
    </>
  );
}
