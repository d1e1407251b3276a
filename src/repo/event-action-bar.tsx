import { Braces, Pencil } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { JsonDialog } from "@/ui/json-dialog";
import { ShareEventButton } from "./share-event-button";

/** Shows the signed event itself. */
export function EventJsonButton({
  event,
  title = "Event JSON",
  dialogTitle = title,
}: {
  event: NostrEvent;
  title?: string;
  dialogTitle?: string;
}) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button variant="ghost" size="icon" title={title} aria-label={title} onClick={() => setOpen(true)}>
        <Braces aria-hidden />
      </Button>
      <JsonDialog title={dialogTitle} value={event} open={open} onOpenChange={setOpen} />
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
  onEdit?: () => void;
  editTitle?: string;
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
  return (
    <div className={mergeClassNames("flex shrink-0 items-center text-muted", className)}>
      {onEdit && (
        <Button variant="ghost" size="icon" title={editTitle} aria-label={editTitle} onClick={onEdit}>
          <Pencil aria-hidden />
        </Button>
      )}
      {!hideShare && <ShareEventButton event={event} />}
      <EventJsonButton event={event} />
    </div>
  );
}
