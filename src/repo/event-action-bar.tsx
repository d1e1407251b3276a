import { Braces, Pencil } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { JsonDialog } from "@/ui/json-dialog";
import { ShareEventButton } from "./share-event-button";

/** Shows the signed event itself. */
export function EventJsonButton({ event, title = "Event JSON" }: { event: NostrEvent; title?: string }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button variant="ghost" size="icon" title={title} aria-label={title} onClick={() => setOpen(true)}>
        <Braces aria-hidden />
      </Button>
      <JsonDialog title={title} value={event} open={open} onOpenChange={setOpen} />
    </>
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
