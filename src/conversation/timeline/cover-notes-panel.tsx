/*
 * Shows a pinned cover note and lets the reader step through its versions. Versions are addressed
 * by their position in `events`, where 0 is the newest and the next higher index is the version
 * before it. Choosing one in the menu doesn't show it at once: it opens a dialog with the lines
 * that changed, and the panel switches to that version when the reader confirms there. The two
 * steps therefore have separate state, one index for what the panel shows and one for what the
 * dialog compares.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { History, Pencil, StickyNote } from "lucide-react";
import { Suspense, useMemo, useState } from "react";
import { UserLink } from "@/identity/people/user-link";
import { diffLines } from "@/lib/line-diff";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { RawEventButton } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Skeleton } from "@/ui/controls/skeleton";
import { useRelativeTime } from "@/ui/ticking-time";
import { ENTRY_ACTIONS_CLASSES, EventTime } from "./timeline-row";

/** The newest version has no number, the oldest is the first. */
function versionLabel(index: number, count: number): string {
  // Numbers count up from the oldest while indexes count down to it. With four versions, index 0
  // is "Latest", index 1 is 4 - 1, so "v3", and index 3 is "v1". A single version is just
  // "Latest".
  return index === 0 ? "Latest" : `v${count - index}`;
}

/** The note that maintainers pin above an item, and how it came to say what it says. */
export function CoverNotesPanel({
  events,
  onEdit,
}: {
  /** All versions, newest first. */
  events: readonly NostrEvent[];
  /** Given to those who may change it. */
  onEdit?: (() => void) | undefined;
}) {
  // A position rather than an event id: while it is 0, the panel follows whichever version is
  // newest when `events` changes.
  const [shownIndex, setShownIndex] = useState(0);
  // Undefined means that the dialog is closed. Tests must compare with undefined and not rely on
  // truthiness, because 0 is a valid index, that of the latest version.
  const [comparedIndex, setComparedIndex] = useState<number>();
  const shown = events[shownIndex];
  // Covers an empty list and an index past its end. It comes after the hooks, which React needs to
  // run in the same order on every render.
  if (!shown) return null;
  return (
    <section aria-label="Cover note" className="rounded-lg border border-accent/30 bg-accent-soft/50">
      <header className="flex flex-wrap items-start gap-x-2 px-4 pt-2 text-sm text-muted">
        <span className="flex min-h-8 min-w-0 flex-1 basis-36 flex-wrap items-center gap-x-1.5">
          <StickyNote className="size-4 shrink-0 text-accent" aria-hidden />
          <span className="font-medium text-ink">Cover note</span>
          {shownIndex > 0 && "(older version)"} by <UserLink pubkey={shown.pubkey} />
          <EventTime event={shown} />
        </span>
        <span className={ENTRY_ACTIONS_CLASSES}>
          {onEdit && (
            <Button
              variant="ghost"
              size="icon"
              title="Edit cover note"
              aria-label="Edit cover note"
              onClick={onEdit}
            >
              <Pencil aria-hidden />
            </Button>
          )}
          <RawEventButton event={shown} />
          {events.length > 1 && <VersionMenu events={events} shown={shown} onChoose={setComparedIndex} />}
        </span>
      </header>
      <div className="px-4 pt-1 pb-3">
        <Suspense fallback={<Skeleton className="h-12" />}>
          <LazyMarkdownContent content={shown.content} />
        </Suspense>
      </div>
      <Dialog
        open={comparedIndex !== undefined}
        onOpenChange={(open) => !open && setComparedIndex(undefined)}
      >
        {comparedIndex !== undefined && (
          <VersionDialogContent
            events={events}
            index={comparedIndex}
            onShow={() => {
              // Both updates happen in one event handler, so React applies them together: the
              // panel changes version as the dialog closes.
              setShownIndex(comparedIndex);
              setComparedIndex(undefined);
            }}
            onCancel={() => setComparedIndex(undefined)}
          />
        )}
      </Dialog>
    </section>
  );
}

function VersionMenu({
  events,
  shown,
  onChoose,
}: {
  events: readonly NostrEvent[];
  /**
   * Compared with the entries by identity to mark the current one, so it has to be the very object
   * from `events`, not a copy.
   */
  shown: NostrEvent;
  onChoose: (index: number) => void;
}) {
  // Serves as tooltip and as accessible name, since the button holds nothing but an icon. The menu
  // is rendered from two versions on, so the plural fits.
  const title = `${events.length} versions — click to browse`;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon" title={title} aria-label={title}>
          <History aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-96">
        {events.map((event, index) => (
          <DropdownMenuItem
            key={event.id}
            aria-current={event === shown}
            className={event === shown ? "bg-accent-soft" : undefined}
            onSelect={() => onChoose(index)}
          >
            <span className="font-medium whitespace-nowrap">{versionLabel(index, events.length)}</span>
            <span className="flex min-w-0 items-center gap-1 text-xs text-muted">
              <VersionOrigin event={event} isLink={false} />
            </span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * In the menu the name is no link, because the whole entry is already one thing to select; in the
 * dialog it may lead to the profile.
 */
function VersionOrigin({ event, isLink }: { event: NostrEvent; isLink: boolean }) {
  return (
    <>
      <span className="whitespace-nowrap">{useRelativeTime(event.created_at)} · by</span>
      <UserLink pubkey={event.pubkey} avatarSize="xs" noLink={!isLink} />
    </>
  );
}

/** What a version changed, against the one before it. */
function VersionDialogContent({
  events,
  index,
  onShow,
  onCancel,
}: {
  events: readonly NostrEvent[];
  index: number;
  onShow: () => void;
  onCancel: () => void;
}) {
  // The list runs from new to old, so the second element is the predecessor. With three versions,
  // index 0 yields versions 0 and 1, while index 2 yields one element and leaves `before`
  // undefined.
  const [event, before] = events.slice(index, index + 2);
  if (!event) return null;
  // For the newest of three versions the title reads "Cover note · Latest vs v2"; for the oldest
  // it reads "Cover note · v1 (first version)".
  const against = before ? `vs ${versionLabel(index + 1, events.length)}` : "(first version)";
  return (
    <DialogContent className="max-w-3xl">
      <DialogHeader>
        <DialogTitle>
          Cover note · {versionLabel(index, events.length)} {against}
        </DialogTitle>
        <DialogDescription className="flex flex-wrap items-center justify-center gap-x-1 sm:justify-start">
          <VersionOrigin event={event} isLink />
        </DialogDescription>
      </DialogHeader>
      <CoverNoteVersionsView oldText={before?.content ?? ""} newText={event.content} />
      <DialogFooter>
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
        <Button onClick={onShow}>View full version</Button>
      </DialogFooter>
    </DialogContent>
  );
}

/**
 * Keyed by the `change` values that diffLines gives, which TypeScript checks at the lookup below.
 * Each kind has a marker as well as a background, so that the difference doesn't rest on colour
 * alone, and the blank marker keeps unchanged lines in the same column.
 */
const LINE_LOOKS = {
  added: { marker: "+", row: "bg-added", text: "" },
  removed: { marker: "−", row: "bg-removed", text: "line-through" },
  none: { marker: " ", row: "text-muted", text: "" },
} as const;

function CoverNoteVersionsView({ oldText, newText }: { oldText: string; newText: string }) {
  // Remembered by the two texts, so a render that changes neither doesn't compare them again.
  const lines = useMemo(() => diffLines(oldText, newText), [oldText, newText]);
  return (
    <div
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a scrolling area must be reachable by keyboard
      tabIndex={0}
      className="min-h-0 overflow-y-auto rounded-md border font-mono text-xs"
    >
      {lines.map(({ change, text }, index) => {
        const look = LINE_LOOKS[change];
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the comparison
          <div key={index} className={mergeClassNames("flex gap-2 px-2", look.row)}>
            <span className="w-3 shrink-0 whitespace-pre select-none">{look.marker}</span>
            <span className={mergeClassNames("min-h-4 min-w-0 wrap-anywhere whitespace-pre-wrap", look.text)}>
              {text}
            </span>
          </div>
        );
      })}
    </div>
  );
}
