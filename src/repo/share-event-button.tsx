/*
 * Lets the user copy an event's names from a dialog that a button opens. The button owns the open
 * state and mounts the dialog only while that is true, so the names are worked out when somebody
 * asks for them. The dialog can also be used alone, by a caller that keeps the open state itself.
 */
import { getReplaceableAddress } from "applesauce-core/helpers/event";
import { Share2 } from "lucide-react";
import { isAddressableKind } from "nostr-tools/kinds";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { EVENT_VIEWER_URL, PRODUCT_WEB_URL } from "@/device/built-in-services";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { urlHostname } from "@/lib/url-text";
import { encodeEventShareLink } from "@/links/event-share-link";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "@/ui/controls/dialog";
import { CopyField } from "@/ui/copy-field";

/** All the ways to name an event elsewhere, each to copy. */
export function ShareEventDialog({
  event,
  title,
  open,
  onOpenChange,
}: {
  event: NostrEvent;
  title: string;
  open: boolean;
  /**
   * The dialog just reports that it wants to open or close; it stays as it is until the caller
   * changes open.
   */
  onOpenChange: (open: boolean) => void;
}) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <ShareFields event={event} />
      </DialogContent>
    </Dialog>
  );
}

/**
 * The last field depends on the kind. An addressable event, such as kind 30617, is given by its
 * coordinate, which stays the same when a newer version replaces it; kind 1 would be given by its
 * hex id.
 */
function ShareFields({ event }: { event: NostrEvent }) {
  const address = encodeEventShareLink(event);
  return (
    <div className="space-y-2">
      <CopyField label={urlHostname(PRODUCT_WEB_URL)} value={`${PRODUCT_WEB_URL}/${address}`} />
      <CopyField label="event id" value={address} />
      {/* It can't show private events, and would only learn of them. */}
      {!isPrivateEvent(event) && (
        <CopyField label={urlHostname(EVENT_VIEWER_URL)} value={`${EVENT_VIEWER_URL}/${address}`} />
      )}
      {isAddressableKind(event.kind) ? (
        <CopyField label="coordinate" value={getReplaceableAddress(event) ?? event.id} />
      ) : (
        <CopyField label="hex event id" value={event.id} />
      )}
    </div>
  );
}

interface ShareEventButtonProps {
  event: NostrEvent;
  className?: string;
  /** Shown beside the icon. */
  label?: string;
  dialogTitle?: string;
}

export function ShareEventButton({ event, className, label, dialogTitle = "Share" }: ShareEventButtonProps) {
  const [open, setOpen] = useState(false);
  // Without a label the button is a bare icon, and this name is all that a tooltip or a screen
  // reader has to go by.
  const name = label ?? "Share event";
  return (
    <>
      <Button
        variant={label ? "outline" : "ghost"}
        size={label ? "sm" : "icon"}
        className={className}
        title={name}
        aria-label={name}
        onClick={() => setOpen(true)}
      >
        <Share2 aria-hidden />
        {label}
      </Button>
      {open && <ShareEventDialog event={event} title={dialogTitle} open onOpenChange={setOpen} />}
    </>
  );
}
