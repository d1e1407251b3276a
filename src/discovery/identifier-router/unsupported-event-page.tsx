/*
 * Shows an event that can't be placed on a repository's page: its kind, author, time and, where
 * readable, its text. Patches, pull requests and issues that name no repository get their own
 * heading and subject; other kinds are explained as outside what the app displays. Events that
 * aren't private also get a link to a general-purpose viewer, which would learn the event's id
 * from it.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { ExternalLink } from "lucide-react";
import { neventEncode } from "nostr-tools/nip19";
import { EVENT_VIEWER_URL } from "@/device/built-in-services";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { GIT_ROOT_KINDS, ISSUE_KIND, PATCH_KIND, PR_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { UserLink } from "@/identity/people/user-link";
import { readableName } from "@/lib/readable-name";
import { encodableRelays } from "@/links/event-reference";
import { NoteContent } from "@/markdown/note-content";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { PageHead } from "@/ui/page-head";
import { RelativeTime } from "@/ui/ticking-time";

/**
 * Needed only for display. A kind that is missing here still works and is shown by its number.
 */
const KIND_NAMES: ReadonlyMap<number, string> = new Map([
  [0, "Profile metadata"],
  [1, "Text note"],
  [3, "Contact list"],
  [4, "Direct message"],
  [5, "Deletion"],
  [6, "Repost"],
  [7, "Reaction"],
  [9735, "Zap receipt"],
  [PATCH_KIND, "Patch"],
  [PR_KIND, "Pull request"],
  [ISSUE_KIND, "Issue"],
  [10002, "Relay list"],
  [30023, "Long-form article"],
]);

function eventKindDisplayName(kind: number): string {
  // Kind 1 gives "Text note", while kind 1234, which has no entry, gives "kind:1234".
  return KIND_NAMES.get(kind) ?? `kind:${kind}`;
}

interface UnsupportedEventPageProps {
  event: NostrEvent;
  relayHints: readonly string[];
}

/** An event that no repository shows: what it is, and where it can be seen. */
export function UnsupportedEventPage({ event, relayHints }: UnsupportedEventPageProps) {
  const { id, kind, pubkey, created_at } = event;
  // Trimmed so that the checks below see the first real character. Content that begins with "{" is
  // taken for JSON and left out, as with profile metadata, and so is content of nothing but
  // whitespace.
  const content = event.content.trim();
  const isItem = GIT_ROOT_KINDS.includes(kind);
  // False for other kinds and possibly an empty string for an item without a subject. Both are
  // falsy, so no subject heading is rendered then.
  const subject = isItem && readableName(tagValue(event, "subject") ?? "");
  // Only the host is shown to the visitor, without scheme or path.
  const viewer = new URL(EVENT_VIEWER_URL).host;
  // Author and kind go into the link beside the id, so a viewer has more to find the event by. At
  // most two relays are added, because each one makes the encoded string longer. The result is
  // used only in the block for events that aren't private.
  const nevent = neventEncode({ id, kind, author: pubkey, relays: encodableRelays(relayHints).slice(0, 2) });
  return (
    <div className="mx-auto flex max-w-2xl flex-col gap-4 px-4 py-10 max-md:py-6">
      <PageHead title={eventKindDisplayName(kind)} />
      <div>
        <h1 className="text-xl font-semibold">
          {isItem ? `${eventKindDisplayName(kind)} without a repository` : "Unsupported event type"}
        </h1>
        <p className="mt-1 text-muted">
          {isItem
            ? "It doesn't say which repository it is about. What its author wrote is below."
            : "This app is focused on Git collaboration. This event isn't something it can display natively, but you can view it in a general-purpose Nostr client."}
        </p>
      </div>
      <Card className="p-4 shadow-none">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
          <Badge variant="secondary">{eventKindDisplayName(kind)}</Badge>
          <UserLink pubkey={pubkey} />
          <RelativeTime unixSeconds={created_at} />
        </div>
        {subject && <h2 className="mt-3 font-semibold wrap-anywhere">{subject}</h2>}
        {content !== "" && !content.startsWith("{") && <NoteContent event={event} className="mt-3" />}
      </Card>
      {!isPrivateEvent(event) && (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
          <Button asChild>
            <a href={`${EVENT_VIEWER_URL}/${nevent}`} target="_blank" rel="noopener noreferrer">
              View on {viewer}
              <ExternalLink />
            </a>
          </Button>
          <p className="text-sm text-muted">{viewer} is a general-purpose Nostr event viewer</p>
        </div>
      )}
    </div>
  );
}
