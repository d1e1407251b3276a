import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer, EventPointer } from "applesauce-core/helpers/pointers";
import { naddrEncode } from "nostr-tools/nip19";
import type { ComponentProps } from "react";
import { Link } from "react-router";
import { encodableRelays, toNevent } from "@/links/event-reference";
import { useEventById, useLookUp, useStoredEventByAddress } from "@/nostr/use-event";
import { useRepoRelays } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { useIsLate } from "@/ui/use-is-late";
import { useNearViewport } from "@/ui/use-near-viewport";
import type { EmbeddedEventCard } from "./event-cards";
import { useRepoMarkdownContext } from "./repository-markdown-context";

const eventCard = new LazyPart(async () => (await import("./event-cards")).EmbeddedEventCard);

function LazyEventCard(props: ComponentProps<typeof EmbeddedEventCard>) {
  const Card = useLazyPart(eventCard);
  return Card ? <Card {...props} /> : <EmbeddedEventSkeleton />;
}

// All of it is made of spans: a card may stand in the middle of a paragraph.

/** An event at hand as a small card. */
export function EmbeddedEvent({ event, className }: { event: NostrEvent; className?: string }) {
  return (
    <EmbeddedEventFrame className={className}>
      <LazyEventCard event={event} />
    </EmbeddedEventFrame>
  );
}

/** An event that is mentioned by its id. */
export function EmbeddedEventByPointer({
  pointer,
  className,
}: {
  pointer: EventPointer;
  className?: string;
}) {
  const relays = useRelaysToAsk(pointer);
  return (
    <MentionedEvent
      event={useEventById(pointer.id)}
      pointer={{ ...pointer, relays }}
      identifier={toNevent(pointer.id, relays)}
      className={className}
    />
  );
}

/** The newest version of an event that is mentioned by its address. */
export function EmbeddedEventByAddress({
  pointer,
  className,
}: {
  pointer: AddressPointer;
  className?: string;
}) {
  const relays = useRelaysToAsk(pointer);
  return (
    <MentionedEvent
      event={useStoredEventByAddress(pointer)}
      pointer={{ ...pointer, relays }}
      identifier={naddrEncode({ ...pointer, relays: encodableRelays(relays ?? []) })}
      className={className}
    />
  );
}

/** What the texts of a private repository mention is looked up on its own relays only: others would learn of it. */
export function useRelaysToAsk({ relays }: { relays?: string[] }): string[] | undefined {
  const own = useRepoRelays();
  return useRepoMarkdownContext()?.privateRepository ? [...own] : relays;
}

/** A few comments can mention thousands of events: only those that people come near are looked up. */
function MentionedEvent({
  event,
  pointer,
  identifier,
  className,
}: {
  event: NostrEvent | undefined;
  pointer: EventPointer | AddressPointer;
  identifier: string;
  className: string | undefined;
}) {
  const { ref, isNear } = useNearViewport<HTMLSpanElement>();
  useLookUp(isNear ? pointer : undefined);
  return (
    <EmbeddedEventFrame ref={ref} className={className}>
      {event ? (
        <LazyEventCard event={event} relayHints={pointer.relays} />
      ) : isNear ? (
        <AwaitedEvent identifier={identifier} />
      ) : (
        <EmbeddedEventSkeleton />
      )}
    </EmbeddedEventFrame>
  );
}

const LONGEST_SILENCE_MS = 6000;

function AwaitedEvent({ identifier }: { identifier: string }) {
  const isLate = useIsLate(LONGEST_SILENCE_MS);
  if (!isLate) return <EmbeddedEventSkeleton />;
  // It may not exist. Its own page looks further, and tells who was asked.
  return (
    <span className="text-muted">
      Still looking for{" "}
      <Link to={`/${identifier}`} className="font-mono text-xs text-ink hover:text-accent">
        {identifier.slice(0, 16)}…
      </Link>
    </span>
  );
}

function EmbeddedEventFrame({ className, ...props }: ComponentProps<"span">) {
  return (
    <span
      className={mergeClassNames(
        "my-1 block rounded-md border bg-surface px-3 py-2 text-sm whitespace-normal text-ink not-italic",
        className,
      )}
      {...props}
    />
  );
}

function EmbeddedEventSkeleton() {
  return (
    <span className="flex h-5 animate-pulse items-center gap-2">
      <span className="size-4 rounded-full bg-raised" />
      <span className="h-3 w-24 rounded-sm bg-raised" />
      <span className="h-3 w-40 rounded-sm bg-raised" />
    </span>
  );
}
