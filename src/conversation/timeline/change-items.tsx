/*
 * Renders the timeline rows for what happened to an issue, patch or pull request: a changed title,
 * labels, a zap or a new status. Each exported item fills a TimelineRow with an icon, a sentence
 * and, where there is more to say, details below it. Whether a label or status change counts is
 * decided by the caller and arrives as `authorised`; the rows only word it as done or as proposed.
 * Status rows also read from the event which commits and which related event caused the change.
 * The related event is looked up by its id, so its link starts out generic and gains a kind and
 * title once the event is there.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { CircleHelp, Pencil, Tag, Zap } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { DeletionRequestDialog } from "@/conversation/comments/deletion-dialog";
import type { RepoCoordinate } from "@/events/coordinates";
import { ISSUE_KIND, PATCH_KIND, PR_KIND } from "@/events/event-kinds";
import { ISSUE_RESOLUTION_ALT, parseIssueResolutionCommits } from "@/events/items/issue-resolution-event";
import { getItemSubject } from "@/events/items/item-readers";
import type { StatusName } from "@/events/items/status-event";
import { tagValue } from "@/events/tag-values";
import { briefCommitId } from "@/git/objects/commit-ids";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink, UserName } from "@/identity/people/user-link";
import { isDatedAhead } from "@/lib/newest-first";
import { formatCount } from "@/lib/number-text";
import { toNevent } from "@/links/event-reference";
import { CommitChip } from "@/markdown/commit-chip";
import { CompactMarkdown } from "@/markdown/compact-markdown";
import { useRelaysToAsk } from "@/markdown/embedded-event";
import { useEventByPointer } from "@/nostr/use-event";
import { EventActionBar } from "@/repo/event-action-bar";
import { ItemStatusBadge, ItemStatusIcon } from "@/repo/items/item-status";
import { Badge } from "@/ui/controls/badge";
import { LabelBadges } from "@/ui/label-badge";
import { nameText } from "@/ui/name";
import { EventTime, TimelineRow } from "./timeline-row";

/**
 * Shared by the title, label and status rows. Without `repoCoords` the row offers no deletion,
 * even to the event's own author.
 */
interface ChangeProps {
  event: NostrEvent;
  /** Where its author may take it back. */
  repoCoords?: readonly RepoCoordinate[] | undefined;
}

function ChangeActions({ event, repoCoords, noun }: ChangeProps & { noun: string }) {
  // The active account's key is undefined when nobody is signed in, which equals no event's
  // pubkey, so deletion stays hidden then.
  const isOwn = useActivePubkey() === event.pubkey;
  return (
    <>
      {isOwn && repoCoords && <DeletionRequestDialog event={event} repoCoords={repoCoords} label={noun} />}
      <EventActionBar event={event} />
    </>
  );
}

/** Said of what somebody did who may only propose it, or whose clock is wrong: then it doesn't count either. */
function NotApplied({ event, what }: { event: NostrEvent; what: string }) {
  // The date is checked first, so a maintainer whose event is dated ahead isn't told that they are
  // no maintainer. The second reason is what remains, which holds as long as callers render this
  // just for changes that aren't authorised.
  const reason = isDatedAhead(event) ? "Dated in the future" : "User is not a maintainer";
  return (
    <p className="text-xs text-muted">
      {reason} — {what} change not applied
    </p>
  );
}

export function TitleChangeItem({
  event,
  oldSubject,
  newSubject,
  repoCoords,
}: ChangeProps & { oldSubject: string; newSubject: string }) {
  return (
    <TimelineRow
      icon={<Pencil aria-hidden />}
      actions={<ChangeActions event={event} repoCoords={repoCoords} noun="title change" />}
      details={
        <p className="wrap-anywhere">
          <del dir="auto" className="text-muted">
            {nameText(oldSubject || "(untitled)")}
          </del>{" "}
          <span aria-hidden>→</span>{" "}
          <ins dir="auto" className="font-medium no-underline">
            {nameText(newSubject)}
          </ins>
        </p>
      }
    >
      <UserLink pubkey={event.pubkey} /> changed the title <EventTime event={event} />
    </TimelineRow>
  );
}

export function LabelChangeItem({
  event,
  labels,
  authorised,
  repoCoords,
}: ChangeProps & { labels: readonly string[]; authorised: boolean }) {
  // Icon, details and verb all follow `authorised`: a proposal gets the question mark, the reason
  // it wasn't applied and the word "proposed". The plural is used for any count but one, so an
  // empty list reads "labels".
  return (
    <TimelineRow
      icon={authorised ? <Tag aria-hidden /> : <CircleHelp aria-hidden />}
      actions={<ChangeActions event={event} repoCoords={repoCoords} noun="label change" />}
      details={!authorised && <NotApplied event={event} what="label" />}
    >
      <UserLink pubkey={event.pubkey} /> {authorised ? "added" : "proposed"} label
      {labels.length === 1 ? "" : "s"}
      <LabelBadges labels={labels} />
      <EventTime event={event} />
    </TimelineRow>
  );
}

export function ZapReceiptItem({
  event,
  sender,
  amountSats,
  message,
}: {
  event: NostrEvent;
  /**
   * Undefined where the zapper isn't known; the row then says "Anonymous" instead of linking to a
   * person.
   */
  sender: string | undefined;
  amountSats: number;
  message: string;
}) {
  // The message decides two things: an empty one leaves out the details line and also the time, so
  // a bare zap shows just who and how much.
  return (
    <TimelineRow
      icon={<Zap className="text-warning" aria-hidden />}
      actions={<EventActionBar event={event} />}
      details={message && <p className="wrap-anywhere">{message}</p>}
    >
      {sender ? <UserLink pubkey={sender} /> : "Anonymous"} zapped
      <Badge variant="outline" className="border-warning/25 bg-warning-soft text-warning">
        {formatCount(amountSats)} sats
      </Badge>
      {message && <EventTime event={event} />}
    </TimelineRow>
  );
}

interface StatusChangeProps extends ChangeProps {
  status: StatusName;
  authorised: boolean;
  /**
   * Passed on to the status icon and badge. Both status rows fall back to "issue" when it is left
   * out.
   */
  variant?: "issue" | "pr";
}

/**
 * Chooses between two wordings of the same change. An event whose "alt" tag equals the issue
 * resolution text exactly is told as the work of a commit; any other, including one without that
 * tag, is told as something its signer did. The choice has no bearing on whether the change
 * applies, since both rows still go by `authorised`.
 */
export function StatusChangeItem(props: StatusChangeProps) {
  const isAutomatic = tagValue(props.event, "alt") === ISSUE_RESOLUTION_ALT;
  return isAutomatic ? <AutomaticStatusChange {...props} /> : <StatusChange {...props} />;
}

function StatusChange({ event, status, authorised, variant = "issue", repoCoords }: StatusChangeProps) {
  const { triggeringCommit, mergeCommit } = causeOf(event);
  const related = relatedPointer(event);
  // Trimmed so that content of nothing but whitespace counts as no message and adds no empty block
  // to the details.
  const message = event.content.trim();
  return (
    <TimelineRow
      icon={<StatusChangeIcon status={status} authorised={authorised} variant={variant} />}
      actions={<ChangeActions event={event} repoCoords={repoCoords} noun="status change" />}
      details={
        <>
          {!authorised && <NotApplied event={event} what="status" />}
          {(related || triggeringCommit || mergeCommit) && (
            <p className="flex min-w-0 flex-wrap gap-x-2 text-muted">
              {related && (
                <span>
                  via <RelatedEventLink {...related} />
                </span>
              )}
              {triggeringCommit && (
                <span>
                  triggered by commit <CommitChip hash={triggeringCommit} />
                </span>
              )}
              {mergeCommit && (
                <span>
                  merged as <CommitChip hash={mergeCommit} />
                </span>
              )}
            </p>
          )}
          {message && <CompactMarkdown content={message} />}
        </>
      }
    >
      <UserLink pubkey={event.pubkey} /> {authorised ? "set status to" : "proposed status"}
      <ItemStatusBadge status={status} variant={variant} /> <EventTime event={event} />
    </TimelineRow>
  );
}

/** A commit message closed the issue; whoever merged it only signed that. */
function AutomaticStatusChange({
  event,
  status,
  authorised,
  variant = "issue",
  repoCoords,
}: StatusChangeProps) {
  // The same two readings as in StatusChange, but here the causes stand in the sentence itself and
  // the signer moves down to the details. The event's content isn't shown in this row.
  const { triggeringCommit, mergeCommit } = causeOf(event);
  const related = relatedPointer(event);
  return (
    <TimelineRow
      icon={<StatusChangeIcon status={status} authorised={authorised} variant={variant} />}
      actions={<ChangeActions event={event} repoCoords={repoCoords} noun="status change" />}
      details={
        <>
          {!authorised && <NotApplied event={event} what="status" />}
          <p className="flex flex-wrap items-center gap-x-1 text-xs text-muted">
            Status event signed by <UserName pubkey={event.pubkey} linkToProfile /> ·{" "}
            <EventTime event={event} />
          </p>
        </>
      }
    >
      <ItemStatusBadge status={status} variant={variant} />
      {authorised ? "automatically" : "proposed automatically"}
      {triggeringCommit && <Cause text="by commit">{shortCommitChip(triggeringCommit)}</Cause>}
      {related && (
        <Cause text="via">
          <RelatedEventLink {...related} />
        </Cause>
      )}
      {mergeCommit && <Cause text="merged as">{shortCommitChip(mergeCommit)}</Cause>}
    </TimelineRow>
  );
}

/**
 * Keeps a cause and its chip or link in one element, so that the row, which is a wrapping flex
 * box, treats them as one item rather than parting the words from what they introduce.
 */
function Cause({ text, children }: { text: string; children: ReactNode }) {
  return (
    <span className="min-w-0">
      {text} {children}
    </span>
  );
}

const shortCommitChip = (hash: string) => <CommitChip hash={hash} displayHash={briefCommitId(hash)} />;

function StatusChangeIcon({
  status,
  authorised,
  variant,
}: Required<Pick<StatusChangeProps, "status" | "authorised" | "variant">>) {
  // The status's own icon is kept for changes that count; a mere proposal gets the question mark,
  // whatever status it names.
  return authorised ? <ItemStatusIcon status={status} variant={variant} /> : <CircleHelp aria-hidden />;
}

/** The commits that a status names; the merge only where it is another one. */
function causeOf(event: NostrEvent) {
  const { triggeringCommit, mergeCommit } = parseIssueResolutionCommits(event);
  // With trigger abc and merge abc, the row says "triggered by commit abc" and nothing of a merge;
  // with trigger abc and merge def it names both.
  return { triggeringCommit, mergeCommit: mergeCommit === triggeringCommit ? undefined : mergeCommit };
}

/**
 * Exactly 64 lowercase hex digits. The anchors matter: without them a longer string that merely
 * contains an id would pass.
 */
const EVENT_ID = /^[0-9a-f]{64}$/;

interface RelatedPointer {
  id: string;
  relays?: string[];
}

/** The pull request or patch that brought the status about. */
function relatedPointer(event: NostrEvent): RelatedPointer | undefined {
  // The first "q" tag with a well-formed id wins, and "q" tags holding something else are skipped.
  // The default for `id` covers tags that have a name but no value, and the empty array leaves
  // `id` undefined when nothing matches.
  const [, id, relay] = event.tags.find(([name, id = ""]) => name === "q" && EVENT_ID.test(id)) ?? [];
  // An absent or empty relay hint spreads to nothing, so the `relays` key is left out altogether
  // rather than set to undefined or to a list with an empty entry.
  return id === undefined ? undefined : { id, ...(relay && { relays: [relay] }) };
}

const KIND_WORDS = new Map([
  [PR_KIND, "PR"],
  [PATCH_KIND, "patch"],
  [ISSUE_KIND, "issue"],
]);

function RelatedEventLink(pointer: RelatedPointer) {
  const relays = useRelaysToAsk(pointer);
  const event = useEventByPointer({ ...pointer, relays });
  // "event" stands both for one that hasn't been found and for one of a kind outside the map.
  const word = (event && KIND_WORDS.get(event.kind)) ?? "event";
  // The fallback uses `||`, so an empty subject is replaced too. An id beginning 0123456789 then
  // reads "#01234567".
  const title = (event && getItemSubject(event)) || `#${pointer.id.slice(0, 8)}`;
  return (
    <Link to={`/${toNevent(pointer.id, relays)}`} className="text-accent hover:underline">
      {word} <bdi>{nameText(title)}</bdi>
    </Link>
  );
}
