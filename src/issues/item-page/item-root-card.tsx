/*
 * Draws the opening post of an item as a card: author, date and delivery state on top, then the
 * text, whatever the page adds below it, and reactions with zaps. The text may be replaced by the
 * caller, while everything else is still taken from the event. Markdown loads lazily, so a
 * skeleton stands in its place until it is there, and long text is folded by rows.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type ReactNode, Suspense } from "react";
import { DeletionRequestDialog, type DeletionTexts } from "@/conversation/comments/deletion-dialog";
import { ReactionsBar } from "@/conversation/reactions/reactions-bar";
import { AuthorLink } from "@/conversation/timeline/author-link";
import {
  ENTRY_ACTIONS_CLASSES,
  ENTRY_AUTHOR_CLASSES,
  ENTRY_HEADER_CLASSES,
} from "@/conversation/timeline/timeline-row";
import { ZapSummary } from "@/conversation/zaps/zap-summary";
import { DeliveryStatusBadge } from "@/delivery/delivery-status-badge";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { formatUnixTime } from "@/lib/date-text";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { EventActionBar } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { FoldedText } from "@/ui/folded-text";

/** Several screens full. */
const MOST_ROWS = 200;

/**
 * Kept outside the component, so the dialog gets the same object at each render.
 */
const DELETION_TEXTS: DeletionTexts = {
  title: "Delete this?",
  description: "This will publish a deletion request. Other clients may honour it.",
  placeholder: "e.g. posted by mistake",
  confirm: "Delete",
  busy: "Deleting…",
};

/** What an issue, patch or pull request begins with: its author's own words. */
export function ItemRootCard({
  event,
  content = event.content,
  hasCoverLetter = false,
  isDeleted = false,
  repoCoords,
  children,
}: {
  /**
   * Gives the author, date, reactions and zaps even where `content` overrides the text. The
   * fallback to the event's text applies only when `content` is undefined: an empty string is kept
   * and leads to "No description provided."
   */
  event: NostrEvent;
  /** The text to show where it isn't simply that of the event. */
  content?: string;
  /** Set for a series of patches that opens with a letter. */
  hasCoverLetter?: boolean;
  /**
   * Takes away only the button that asks for deletion. The text, reactions and zaps are drawn as
   * before, so a page that wants to hide them must do so itself.
   */
  isDeleted?: boolean;
  /** Without them its author can't take it back. */
  repoCoords?: readonly RepoCoordinate[] | undefined;
  /** Its commits: see `ItemCommits`. */
  children?: ReactNode;
}) {
  // Deletion is offered when three things hold together: the active account wrote the event, there
  // are coordinates to send the request to, and the item isn't deleted yet. With no active account
  // the comparison fails. Reactions need no such check and get an empty list where coordinates are
  // lacking.
  const isOwn = useActivePubkey() === event.pubkey;
  return (
    <article className="rounded-lg border bg-surface">
      <header className={mergeClassNames(ENTRY_HEADER_CLASSES, "border-b py-2 pr-2 pl-4")}>
        <span className={ENTRY_AUTHOR_CLASSES}>
          <AuthorLink pubkey={event.pubkey} avatarSize="md" nameClassName="font-medium" />
          <span className="text-muted">{formatUnixTime(event.created_at, "MMM d, yyyy 'at' h:mm a")}</span>
          <DeliveryStatusBadge event={event} />
          {hasCoverLetter && <Badge variant="secondary">cover letter</Badge>}
        </span>
        <span className={ENTRY_ACTIONS_CLASSES}>
          {isOwn && repoCoords && !isDeleted && (
            <DeletionRequestDialog event={event} repoCoords={repoCoords} texts={DELETION_TEXTS} />
          )}
          <EventActionBar event={event} hideShare />
        </span>
      </header>
      <div className="flex flex-col gap-4 px-4 py-3">
        {content ? (
          <Suspense fallback={<Skeleton className="h-24" />}>
            <FoldedText text={content} rows={MOST_ROWS}>
              {(shown) => <LazyMarkdownContent content={shown} />}
            </FoldedText>
          </Suspense>
        ) : (
          <p className="text-muted italic">No description provided.</p>
        )}
        {children}
        <div className="flex flex-wrap items-center gap-1.5 empty:hidden">
          <ReactionsBar event={event} repoCoords={repoCoords ?? []} />
          <ZapSummary event={event} />
        </div>
      </div>
    </article>
  );
}
