import { Archive, Inbox, Mail, MailOpen } from "lucide-react";
import { type MouseEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import { mergeClassNames } from "./class-names";
import { useIsMobile } from "./mobile-layout";

export type SwipeArchiveAction = { mode: "archive" | "restore"; onTrigger: () => void };

/** A finger must move this far before it is clear whether it scrolls the page or drags the row. */
const AXIS_LOCK_PX = 8;
const MAX_PX = 144;
const TRIGGER_PX = 88;
const CLICK_SUPPRESS_MS = 400;

type Gesture = { pointerId: number; x: number; y: number; axis: "pending" | "horizontal"; offset: number };

/** How far the row follows the finger; where there is nothing to uncover it only gives way a little. */
function rowOffset(dx: number, width: number, allowed: boolean): number {
  const distance = Math.abs(dx);
  const moved = allowed ? Math.min(distance, MAX_PX, 0.45 * width) : Math.min(0.15 * distance, 24);
  return Math.sign(dx) * moved;
}

/** A row that on a phone is dragged left to switch between read and unread, and right to archive or restore. */
export function SwipeableRow({
  children,
  unread,
  onToggleRead,
  archiveAction,
}: {
  children: ReactNode;
  unread: boolean;
  onToggleRead: () => void;
  archiveAction?: SwipeArchiveAction;
}) {
  const isMobile = useIsMobile();
  const gesture = useRef<Gesture | null>(null);
  const suppressClickUntil = useRef(0);
  /** Null while no finger drags the row; it then glides back to its place. */
  const [offset, setOffset] = useState<number | null>(null);

  const end = () => {
    gesture.current = null;
    setOffset(null);
  };

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (!isMobile || event.pointerType === "mouse" || event.button !== 0) return;
    gesture.current = {
      pointerId: event.pointerId,
      x: event.clientX,
      y: event.clientY,
      axis: "pending",
      offset: 0,
    };
  };

  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    const current = gesture.current;
    if (current?.pointerId !== event.pointerId) return;
    const dx = event.clientX - current.x;
    const dy = event.clientY - current.y;
    if (current.axis === "pending") {
      if (Math.max(Math.abs(dx), Math.abs(dy)) < AXIS_LOCK_PX) return;
      if (Math.abs(dx) <= Math.abs(dy)) return end();
      current.axis = "horizontal";
      try {
        // Not before: a captured pointer clicks the row, and a tap must reach the link in it.
        event.currentTarget.setPointerCapture(event.pointerId);
      } catch {
        // The pointer has left already; the row then follows it as far as it is seen.
      }
    }
    event.preventDefault();
    const allowed = dx < 0 || archiveAction !== undefined;
    current.offset = rowOffset(dx, event.currentTarget.offsetWidth, allowed);
    setOffset(current.offset);
  };

  const onPointerUp = (event: PointerEvent<HTMLElement>) => {
    const current = gesture.current;
    if (current?.pointerId !== event.pointerId) return;
    end();
    if (current.axis !== "horizontal") return;
    suppressClickUntil.current = performance.now() + CLICK_SUPPRESS_MS;
    if (Math.abs(current.offset) < Math.min(TRIGGER_PX, 0.25 * event.currentTarget.offsetWidth)) return;
    if (current.offset < 0) onToggleRead();
    else archiveAction?.onTrigger();
  };

  /** The click that follows a drag must not open what lies under the finger. */
  const onClickCapture = (event: MouseEvent) => {
    if (performance.now() >= suppressClickUntil.current) return;
    suppressClickUntil.current = 0;
    event.preventDefault();
    event.stopPropagation();
  };

  const ReadIcon = unread ? MailOpen : Mail;
  const ArchiveIcon = archiveAction?.mode === "restore" ? Inbox : Archive;
  return (
    <div className="relative overflow-hidden">
      {isMobile && (
        <div aria-hidden className="absolute inset-0 flex items-stretch justify-between text-sm font-medium">
          <span className="flex items-center gap-2 bg-info-soft px-5 text-info">
            {archiveAction && (
              <>
                <ArchiveIcon className="size-4" />
                {archiveAction.mode === "restore" ? "Inbox" : "Archive"}
              </>
            )}
          </span>
          <span className="flex items-center gap-2 bg-accent-soft px-5 text-accent">
            {unread ? "Read" : "Unread"}
            <ReadIcon className="size-4" />
          </span>
        </div>
      )}
      <div
        className={mergeClassNames(
          "relative border-l-2 max-md:touch-pan-y",
          unread ? "border-l-accent bg-raised" : "border-l-transparent bg-surface",
          offset === null ? "transition-transform duration-200" : "select-none",
        )}
        style={offset ? { transform: `translateX(${offset}px)` } : undefined}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={onPointerUp}
        onPointerCancel={end}
        onClickCapture={onClickCapture}
      >
        {children}
      </div>
    </div>
  );
}
