/*
 * Shows a Nostr event as a small card whose form depends on the event's kind. Issues, patches,
 * pull requests and repositories get a card of their own, and a comment is shown together with the
 * item it belongs to. Anything else, including a comment whose item is not at hand, falls back to
 * a generic card with the kind and an excerpt. The cards share one row that adds the author and a
 * time linking to the event's page. Paths lead into the repository where one is known, and
 * otherwise to a page for the event alone.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { neventEncode } from "nostr-tools/nip19";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";
import {
  COMMENT_KIND,
  ISSUE_KIND,
  PATCH_KIND,
  PATCH_PR_KINDS,
  PR_KIND,
  REPO_ANNOUNCEMENT_KIND,
} from "@/events/event-kinds";
import { itemsOf, repositoriesOf } from "@/events/items/item-events";
import { getItemSubject } from "@/events/items/item-readers";
import { tagValue } from "@/events/tag-values";
import { useRepositoryPathFromCoordinate } from "@/identity/names/use-repository-path";
import { UserLink } from "@/identity/people/user-link";
import { excerptOf, firstWords } from "@/lib/excerpt";
import { eventPath, toNevent } from "@/links/event-reference";
import { missingEvent } from "@/nostr/loaders/missing-event";
import { useEventByPointer } from "@/nostr/use-event";
import { privateRelaysOf } from "@/nostr/where-to-ask";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { type ItemStatusVariant, StatusIcon } from "@/repo/items/item-status";
import { useActivityItemStatus } from "@/repo/items/use-item-status";
import { nameText } from "@/ui/name";
import { useRelativeTime } from "@/ui/ticking-time";
import { Excerpt } from "./excerpt";

/** What an event is, in a line or two. */
export function EmbeddedEventCard({
  event,
  relayHints,
}: {
  event: NostrEvent;
  relayHints?: readonly string[];
}) {
  // Relay hints matter only to the item cards, which use them to work out the status.
  switch (event.kind) {
    case ISSUE_KIND:
      return <ItemCard event={event} relayHints={relayHints} name="Git Issue" variant="issue" />;
    case PATCH_KIND:
      return <ItemCard event={event} relayHints={relayHints} name="Git Patch" variant="patch" />;
    case PR_KIND:
      return <ItemCard event={event} relayHints={relayHints} name="Git Pull Request" variant="pr" />;
    case REPO_ANNOUNCEMENT_KIND:
      return <RepositoryCard event={event} />;
    case COMMENT_KIND:
      return <CommentCard event={event} />;
    default:
      return <GenericCard event={event} />;
  }
}

function CardLink({ to, children }: { to: string; children: ReactNode }) {
  return (
    <Link to={to} dir="auto" className="font-medium text-ink hover:text-accent">
      {children}
    </Link>
  );
}

function ActivityEventRow({ event, to, children }: { event: NostrEvent; to: string; children: ReactNode }) {
  return (
    <span className="flex flex-wrap items-center gap-x-1.5 gap-y-1">
      {children}
      <span className="inline-flex items-center gap-1 text-muted">
        by <UserLink pubkey={event.pubkey} avatarSize="xs" />
      </span>
      <Link to={to} className="ml-auto shrink-0 text-xs text-muted hover:underline">
        {useRelativeTime(event.created_at)}
      </Link>
    </span>
  );
}

/** The page of an event outside repositories. Opened in another tab, it finds a private one only by its relays. */
function ownPath(event: NostrEvent): string {
  return eventPath(event, privateRelaysOf(event));
}

/** The page of an issue, patch or pull request, in its repository if it names one. */
function useItemPath(item: NostrEvent | undefined): string {
  // The hook runs before the check for a missing item, because hooks must be called in the same
  // order on every render. If an item names several repositories, the first one decides the path.
  const repositoryPath = useRepositoryPathFromCoordinate(item && repositoriesOf(item)[0]);
  // The empty path is for an item that has not been found; callers must not link to it.
  // CommentCard falls back to the generic card in that case.
  if (!item) return "";
  if (repositoryPath === undefined) return ownPath(item);
  // Patches and pull requests share the "prs" pages, so a patch for hedge gets the path of hedge
  // followed by "/prs/" and its nevent.
  return `${repositoryPath}/${item.kind === ISSUE_KIND ? "issues" : "prs"}/${toNevent(item.id)}`;
}

function ItemCard({
  event,
  relayHints,
  name,
  variant,
}: {
  event: NostrEvent;
  relayHints: readonly string[] | undefined;
  name: string;
  variant: ItemStatusVariant;
}) {
  // There may be no summary. Then the item counts as open and shows the subject written in the
  // event itself; a current subject from the summary takes precedence over that.
  const summary = useActivityItemStatus(event, relayHints);
  const path = useItemPath(event);
  // The first repository again, as in useItemPath, so that the name shown and the item's link
  // agree. Without a path for it, the words from "for" to the colon are left out.
  const [coordinate] = repositoriesOf(event);
  const repositoryPath = useRepositoryPathFromCoordinate(coordinate);
  return (
    <ActivityEventRow event={event} to={path}>
      <StatusIcon status={summary?.status ?? "open"} variant={variant} />
      <span className="text-muted">
        {name}
        {repositoryPath !== undefined && (
          <>
            {" for "}
            <Link
              to={repositoryPath}
              className="text-ink underline decoration-line-strong underline-offset-2 hover:decoration-current"
            >
              {decodeRepoCoordinate(coordinate)?.identifier}
            </Link>
            :
          </>
        )}
      </span>
      <CardLink to={path}>{nameText(summary?.currentSubject ?? getItemSubject(event))}</CardLink>
    </ActivityEventRow>
  );
}

function RepositoryCard({ event }: { event: NostrEvent }) {
  // A missing "d" tag is treated like an empty one: the coordinate is still built from it, and the
  // card says "(unnamed)" so that its link has text to click.
  const identifier = tagValue(event, "d") ?? "";
  const path = useRepositoryPathFromCoordinate(repoCoordinate(event.pubkey, identifier)) ?? ownPath(event);
  return (
    <ActivityEventRow event={event} to={path}>
      <span className="text-muted">Git Repository:</span>
      <CardLink to={path}>{identifier || "(unnamed)"}</CardLink>
    </ActivityEventRow>
  );
}

function CommentCard({ event }: { event: NostrEvent }) {
  const [id] = itemsOf(event);
  const root = useEventByPointer(id === undefined ? undefined : missingEvent(id, [event]));
  // Also called while the root is unknown, to keep the hooks in order; the result is used only
  // after the check below.
  const rootPath = useItemPath(root);
  const isIssue = root?.kind === ISSUE_KIND;
  // Covers a comment that names no item, one whose item is not at hand, and one on some other kind
  // of event. TypeScript also relies on this line to know that root is defined further down.
  if (!root || !(isIssue || PATCH_PR_KINDS.includes(root.kind))) return <GenericCard event={event} />;
  const [coordinate] = repositoriesOf(root);
  // For " Why? \nBecause" these are "Why?". A comment with no words gets no link, as it would be
  // an empty one; the time in the row still leads to its page.
  const words = firstWords(event.content);
  return (
    <span className="block space-y-1">
      <span className="flex flex-wrap items-center gap-x-1.5 text-muted">
        Comment on {coordinate && <RepoCoordinateChip coord={coordinate} />}
        {isIssue ? "issue" : "pull request"}
        <CardLink to={rootPath}>{nameText(getItemSubject(root))}</CardLink>
      </span>
      <ActivityEventRow event={event} to={ownPath(event)}>
        {words !== "" && (
          <CardLink to={ownPath(event)}>
            <Excerpt text={words} />
          </CardLink>
        )}
      </ActivityEventRow>
    </span>
  );
}

function GenericCard({ event }: { event: NostrEvent }) {
  const { id, kind, pubkey: author } = event;
  // The kind and author go into the identifier along with the id, and so do the private relays,
  // which help to find the event when the link is opened elsewhere.
  const path = `/${neventEncode({ id, kind, author, relays: privateRelaysOf(event) })}`;
  // A note of 200 letters is cut to 120 and an ellipsis. One of blanks alone gives an empty
  // excerpt, and the card shows just the kind, the author and the time.
  const excerpt = excerptOf(event.content);
  return (
    <ActivityEventRow event={event} to={path}>
      <span className="font-mono text-xs text-muted">kind:{event.kind}</span>
      {excerpt !== "" && <CardLink to={path}>{excerpt}</CardLink>}
    </ActivityEventRow>
  );
}
