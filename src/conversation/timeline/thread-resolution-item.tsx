/*
 * Draws the bar that tells of a thread's resolution and holds the button to fold or unfold it. The
 * parent owns `isOpen`, and the button merely calls `onToggle`. Unfolded, the bar says who
 * resolved the thread and when, with the actions on that event; folded, it stands for the thread
 * and names the file and lines instead. In both forms an unauthorised resolution is worded as a
 * proposal.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { CircleCheck } from "lucide-react";
import { DeletionRequestDialog } from "@/conversation/comments/deletion-dialog";
import type { RepoCoordinate } from "@/events/coordinates";
import { parseInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";
import { eventAnchorId } from "@/links/event-reference";
import { RawEventButton } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useAnchorHighlight } from "@/ui/use-anchor-highlight";
import { EventTime } from "./timeline-row";

/** The file and lines that a comment is about, in few words. */
function shortLocation(comment: NostrEvent): string | undefined {
  const { filePath, lineRange } = parseInlineCommentLocation(comment);
  if (!filePath) return undefined;
  // Without a slash lastIndexOf gives -1, so the slice starts at 0 and keeps the whole name.
  const name = filePath.slice(filePath.lastIndexOf("/") + 1);
  if (!lineRange) return name;
  const [first, last] = lineRange;
  // A comment on src/lib/a.ts gives "a.ts:3" for the range 3 to 3 and "a.ts:3-7" for 3 to 7.
  return `${name}:${first === last ? first : `${first}-${last}`}`;
}

/** Stands below a thread that somebody called resolved, or in its place while it is folded. */
export function ThreadResolutionItem({
  event,
  rootCommentEvent,
  authorised,
  repoCoords,
  isOpen,
  onToggle,
}: {
  event: NostrEvent;
  /** The comment that the thread begins with. */
  rootCommentEvent: NostrEvent;
  /** Whether the thread is closed by it; anybody may propose to. */
  authorised: boolean;
  /**
   * When undefined, the author isn't offered a deletion.
   */
  repoCoords: readonly RepoCoordinate[] | undefined;
  isOpen: boolean;
  onToggle: () => void;
}) {
  const isOwn = useActivePubkey() === event.pubkey;
  // Undefined for a comment that names no file; the folded bar then leaves out the "on" part.
  const place = shortLocation(rootCommentEvent);
  // The element's id and the highlight must use this same value, or a link would scroll here
  // without marking the bar, or the reverse.
  const anchorId = eventAnchorId(event.id);
  const { ref } = useAnchorHighlight(anchorId); // links from the inbox lead here
  return (
    <div
      ref={ref}
      id={anchorId}
      className="flex min-w-0 scroll-mt-20 flex-wrap items-center gap-x-1.5 border-t px-4 py-1 text-sm text-muted first:border-t-0"
    >
      <CircleCheck
        className={mergeClassNames("size-4 shrink-0", authorised && "text-resolved")}
        aria-hidden
      />
      {isOpen ? (
        <>
          <UserLink pubkey={event.pubkey} className="text-ink" />
          {authorised ? "marked as resolved" : "proposed resolving (not a maintainer)"}
          <EventTime event={event} />
        </>
      ) : (
        <span className="min-w-0 wrap-anywhere">
          {authorised ? "Resolved discussion" : "Proposed resolving discussion"}
          {place && (
            <>
              {" on "}
              <code className="font-mono text-xs">{place}</code>
            </>
          )}
        </span>
      )}
      <span className="ml-auto flex shrink-0 items-center">
        {isOpen && <RawEventButton event={event} />}
        {isOpen && isOwn && repoCoords && (
          <DeletionRequestDialog event={event} repoCoords={repoCoords} label="resolution" />
        )}
        <Button
          variant="ghost"
          size="sm"
          aria-label={isOpen ? "Hide thread" : "Show thread"}
          aria-expanded={isOpen}
          onClick={onToggle}
        >
          {isOpen ? "Hide" : "Show"}
        </Button>
      </span>
    </div>
  );
}
