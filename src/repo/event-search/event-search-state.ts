import type { Filter } from "applesauce-core/helpers/filter";
import { DELETION_KIND, PROFILE_KIND, VANISH_REQUEST_KIND } from "@/events/event-kinds";
import type { ProgressByRelay, Reading } from "@/nostr/subscriptions/relay-progress";

/** The one event that is looked for. */
export type EventSearchTarget =
  | { type: "event"; id: string; authorPubkey?: string | undefined }
  | { type: "address"; kind: number; pubkey: string; identifier: string }
  | { type: "profile"; pubkey: string };

/** How a search stands, for the screen that explains it. */
export interface EventSearchState {
  /** The relays that have been asked for it, under the labels of their groups. */
  readonly groups: readonly { readonly label: string; readonly relays: ProgressByRelay }[];
  /** Of all these relays, asked for the event and for its deletion. They are asked on, whatever this is. */
  readonly reading: Reading;
  /** The relays that are asked first have answered, or had their time. */
  readonly settled: boolean;
  readonly found: boolean;
  /** The author asked for the target's deletion. */
  readonly deleted: boolean;
  /** The author asked the searched relays to delete everything of theirs. */
  readonly vanished: boolean;
}

/** A running search, as screens get it. */
export type EventSearch = EventSearchState & { readonly retry: () => void };

/** There is nothing left to wait for, though it may still turn up. */
export function hasConcluded({ reading, found, deleted, vanished }: EventSearchState): boolean {
  return !found && (reading !== "loading" || deleted || vanished);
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
