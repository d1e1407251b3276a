import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer } from "applesauce-core/helpers/pointers";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { map, of } from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { privateGitRelayListState } from "@/git/access/private-relay-session";
import { usePlacesToAsk } from "@/git/access/use-places-to-ask";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { findLikelyRelays, missingEvent, type Whereabouts } from "@/nostr/loaders/missing-event";
import { useEventById, useStoredEventByAddress } from "@/nostr/use-event";
import { type PlacesToAsk, privateRelaysOf } from "@/nostr/where-to-ask";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import type { EventSearchTarget } from "@/repo/event-search/event-search-state";
import { eventFinderAuthor, hasConcluded } from "@/repo/event-search/event-search-state";
import type { RelaySearchGroup } from "@/repo/event-search/find-event";
import { useEventSearch } from "@/repo/event-search/use-event-search";
import { itemEventIndex } from "@/repo/items/item-event-index";
import { PrivateRepoUnavailablePage } from "@/repo/private-repository-unavailable";
import { LoadingMessage } from "@/ui/loading-message";
import { NotFoundPage } from "@/ui/not-found-page";
import { PageHead } from "@/ui/page-head";
import { useIsLate } from "@/ui/use-is-late";
import { type EventRoad, eventDestination } from "./event-destination";
import { CoordinateRedirect, RepositoryCoordinateRedirect } from "./repository-redirects";
import {
  ReleaseAssetRedirect,
  ReleaseEventRedirect,
  SoftwareApplicationRedirect,
} from "./software-redirects";
import { UnsupportedEventPage } from "./unsupported-event-page";

interface EventRouterProps extends EventRoad {
  eventId: string;
  authorPubkey?: string | undefined;
}

/** Finds an event and goes on to the page that shows it, over as many others as that takes. */
export function EventRouter({ eventId, authorPubkey, ...road }: EventRouterProps) {
  const event = useEventById(eventId);
  if (event) return <RoutedEvent event={event} {...road} />;
  const target = { type: "event", id: eventId, authorPubkey } as const;
  return <MissingEvent key={eventId} target={target} hintRelays={road.hintRelays} />;
}

/** The same for an event that is named by its address, which outlives each of its versions. */
export function AddressRouter({ pointer }: { pointer: AddressPointer }) {
  const event = useStoredEventByAddress(pointer);
  const { kind, pubkey, identifier, relays = [] } = pointer;
  if (event) return <RoutedEvent event={event} hintRelays={relays} />;
  const target = { type: "address", kind, pubkey, identifier } as const;
  return <MissingEvent key={`${kind}:${pubkey}:${identifier}`} target={target} hintRelays={relays} />;
}

function RoutedEvent({ event, ...road }: EventRoad & { event: NostrEvent }) {
  const destination = eventDestination(event, road);
  const heldBy = privateRelaysOf(event);
  switch (destination.page) {
    case "event": {
      const { page, id, ...onwards } = destination;
      // What a private event is about is private too, and its own relays have it.
      return <EventRouter eventId={id} {...onwards} hintRelays={heldBy ?? onwards.hintRelays} />;
    }
    case "repository": {
      const { coordinates, subPath, stargazerPubkey } = destination;
      const [coordinate] = coordinates;
      const hintRelays = heldBy ?? destination.hintRelays;
      const onwards = { hintRelays, subPath, stargazerPubkey };
      // The repository of a private event may be private too; its own page finds that out before it asks for it.
      if ((subPath === "" || heldBy) && coordinate)
        return <CoordinateRedirect coord={coordinate} {...onwards} />;
      return <RepositoryCoordinateRedirect coords={coordinates} {...onwards} />;
    }
    case "application":
      return <SoftwareApplicationRedirect application={event} hintRelays={road.hintRelays} />;
    case "release":
      return <ReleaseEventRedirect release={event} hintRelays={road.hintRelays} />;
    case "asset":
      return <ReleaseAssetRedirect asset={event} hintRelays={road.hintRelays} />;
    case "unsupported":
      return <UnsupportedEventPage event={road.originalEvent ?? event} relayHints={road.hintRelays} />;
    case "nowhere":
      return <NotFoundPage />;
  }
}

type MissingTarget = Exclude<EventSearchTarget, { type: "profile" }>;

/** What is said here of something that a link names: whoever follows one has often been told of it before. */
function useWhereabouts(target: MissingTarget): Whereabouts {
  const eventId = target.type === "event" ? target.id : undefined;
  const author = eventFinderAuthor(target);
  const self = useActivePubkey();
  return useMemo(() => {
    const said = eventId ? missingEvent(eventId, itemEventIndex(eventStore).of(eventId)) : { people: [] };
    return { ...said, people: [author ?? [], self ?? [], said.people ?? []].flat() };
  }, [eventId, author, self]);
}

/** A slow relay must not make "not found" flash by. */
const NOT_FOUND_DELAY_MS = 2000;

function MissingEvent({ target, hintRelays }: { target: MissingTarget; hintRelays: readonly string[] }) {
  const eventId = target.type === "event" ? target.id : undefined;
  const whereabouts = useWhereabouts(target);
  const privateRelays = whereabouts.relays?.filter(isPrivateRelay) ?? [];
  const known = usePlacesToAsk({
    ...(target.type === "event"
      ? { id: target.id }
      : { kind: target.kind, pubkey: target.pubkey, identifier: target.identifier }),
    relays: [...hintRelays, ...privateRelays],
  });
  // Nobody may hear of what a private event speaks of, also while none of its relays is known.
  const places = whereabouts.isPrivate && known === "anywhere" ? [] : known;
  const session = use$(privateGitRelayListState);
  const isPrivate = typeof places !== "string";
  const isClosed = isPrivate && session.status === "logged-out";
  const search = useEventSearch(
    places === "undecided" || isClosed ? undefined : target,
    searchGroups(places, hintRelays, whereabouts),
    isPrivate ? session.generation : undefined, // each session connects to private relays anew
  );
  const isLate = useIsLate(NOT_FOUND_DELAY_MS);
  if (isClosed)
    return <PrivateRepoUnavailablePage reason="Log in to open a repository on a private Git service." />;
  if (search && !search.found && (isLate || hasConcluded(search)))
    return (
      <>
        <PageHead title="Event" />
        <EventNotFoundPanel search={search} eventId={eventId} itemLabel="Event" />
      </>
    );
  return <LoadingMessage message="Fetching event…" />;
}

/** Whoever says something about an event may name hundreds, and the page connects to all of them. */
const MOST_RELAYS_FOR_ONE_REASON = 10;

function searchGroups(
  places: PlacesToAsk,
  hintRelays: readonly string[],
  whereabouts: Whereabouts,
): RelaySearchGroup[] {
  if (typeof places !== "string") return [{ label: "hint relays", relays$: of(places) }];
  return [
    ...(hintRelays.length > 0 ? [{ label: "hint relays", relays$: of(hintRelays) }] : []),
    {
      label: "relays of people involved",
      relays$: findLikelyRelays(whereabouts).pipe(
        map((lists) => unique(lists.flatMap((relays) => relays.slice(0, MOST_RELAYS_FOR_ONE_REASON)))),
      ),
    },
    { label: "git index", relays$: gitIndexRelaysSetting },
    { label: "fallback relays", relays$: extraRelaysSetting, deferred: true },
  ];
}
