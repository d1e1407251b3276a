import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import { DELETION_KIND, PROFILE_KIND, VANISH_REQUEST_KIND } from "@/events/event-kinds";

/** The one event that is looked for. */
export type EventSearchTarget =
  | { type: "event"; id: string; authorPubkey?: string | undefined }
  | { type: "address"; kind: number; pubkey: string; identifier: string }
  | { type: "profile"; pubkey: string };

export type RelaySearchStatus =
  "connecting" | "searching" | "eose" | "found" | "timeout" | "connection-failed" | "error";

/** What happens during a search, relay by relay. */
export type EventSearchUpdate =
  | { type: "relay-connecting" | "relay-searching" | "relay-eose"; relay: string; group: string }
  | { type: "relay-found"; relay: string; group: string; event: NostrEvent }
  | {
      type: "relay-error";
      relay: string;
      group: string;
      kind: "timeout" | "connection-failed" | "error";
    }
  | { type: "group-exhausted"; group: string }
  | { type: "settled" }
  | { type: "deletion-found" | "vanish-found"; event: NostrEvent }
  | { type: "concluded-not-found" };

/** How a search stands, for the screen that explains it. */
export interface EventSearchState {
  /** By relay URL, in the order in which the relays were asked; `group` is the label of the relay's group. */
  readonly relayStatuses: ReadonlyMap<string, { status: RelaySearchStatus; group: string }>;
  /** The label of the group that is being searched. */
  readonly activeGroup?: string | undefined;
  readonly found: boolean;
  readonly event?: NostrEvent;
  /** The author asked for the target's deletion. */
  readonly deleted: boolean;
  readonly deletionEvent?: NostrEvent;
  /** The author asked the searched relays to delete everything of theirs. */
  readonly vanished: boolean;
  readonly vanishEvent?: NostrEvent;
  /** Every relay has had its turn, and none had the event. */
  readonly concludedNotFound: boolean;
  /** The relays that are asked first have answered, or had their time. */
  readonly settled: boolean;
}

/** A running search, as screens get it. */
export type EventSearch = EventSearchState & { readonly retry: () => void };

export const EVENT_FINDER_INITIAL_STATE: EventSearchState = {
  relayStatuses: new Map(),
  found: false,
  deleted: false,
  vanished: false,
  concludedNotFound: false,
  settled: false,
};

export function eventSearchReducer(state: EventSearchState, update: EventSearchUpdate): EventSearchState {
  const withStatus = (relay: string, group: string, status: RelaySearchStatus) => ({
    ...state,
    relayStatuses: new Map(state.relayStatuses).set(relay, { status, group }),
  });
  switch (update.type) {
    case "relay-connecting":
      return { ...withStatus(update.relay, update.group, "connecting"), activeGroup: update.group };
    case "relay-searching":
      return { ...withStatus(update.relay, update.group, "searching"), activeGroup: update.group };
    case "relay-eose":
      return withStatus(update.relay, update.group, "eose");
    case "relay-found":
      return { ...withStatus(update.relay, update.group, "found"), found: true, event: update.event };
    case "relay-error":
      return withStatus(update.relay, update.group, update.kind);
    case "group-exhausted":
      return state.activeGroup === update.group ? { ...state, activeGroup: undefined } : state;
    case "settled":
      return { ...state, settled: true };
    case "deletion-found":
      return { ...state, deleted: true, deletionEvent: update.event };
    case "vanish-found":
      return { ...state, vanished: true, vanishEvent: update.event };
    case "concluded-not-found":
      return { ...state, concludedNotFound: true, activeGroup: undefined };
  }
}

export function eventFinderFilter(target: EventSearchTarget): Filter {
  if (target.type === "event") return { ids: [target.id] };
  if (target.type === "profile") return { kinds: [PROFILE_KIND], authors: [target.pubkey] };
  return { kinds: [target.kind], authors: [target.pubkey], "#d": [target.identifier] };
}

export function eventFinderAuthor(target: EventSearchTarget): string | undefined {
  return target.type === "event" ? target.authorPubkey : target.pubkey;
}

/** What asks for the deletion requests that name the target. A profile is only ever replaced. */
export function eventFinderDeletionFilters(target: EventSearchTarget): Filter[] {
  if (target.type === "profile") return [];
  if (target.type === "address") {
    const { kind, pubkey, identifier } = target;
    return [{ kinds: [DELETION_KIND], authors: [pubkey], "#a": [`${kind}:${pubkey}:${identifier}`] }];
  }
  const { id, authorPubkey } = target;
  return [{ kinds: [DELETION_KIND], "#e": [id], ...(authorPubkey && { authors: [authorPubkey] }) }];
}

export function vanishRequestFilter(pubkey: string): Filter {
  return { kinds: [VANISH_REQUEST_KIND], authors: [pubkey] };
}
