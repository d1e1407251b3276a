import { getZapRequest } from "applesauce-common/helpers/zap";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RepoCoordinate } from "@/events/coordinates";
import { getZapEntry } from "@/events/discussion/zap-events";
import {
  COMMENT_KIND,
  GIT_ROOT_KINDS,
  REACTION_KIND,
  REPO_ANNOUNCEMENT_KIND,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { filtersOfAddressed } from "@/events/items/addressed-events";
import { isItem, itemsOf } from "@/events/items/item-events";
import { tagValue } from "@/events/tag-values";
import { getReplyParentId } from "@/events/threads/reply-tree";
import { zapStanding } from "@/identity/wallet/zap-standing";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { isYetToCome } from "../trusted-times";

// Which events tell somebody of something, who did it, and to which thread it belongs.

const ROOT_KINDS = GIT_ROOT_KINDS.map(String);
/** What is newest of everything that addresses the person. */
export function notificationPollFilters(pubkey: string): Filter[] {
  return filtersOfAddressed(pubkey, 10);
}

export function notificationHistoryFilters(pubkey: string): Filter[] {
  return filtersOfAddressed(pubkey, 50);
}

export function repoStarFilter(coordinates: readonly RepoCoordinate[]): Filter {
  return {
    kinds: [REACTION_KIND],
    "#k": [String(REPO_ANNOUNCEMENT_KIND)],
    "#a": [...coordinates],
    limit: 50,
  };
}

export function repoZapFilter(coordinates: readonly RepoCoordinate[]): Filter {
  return { kinds: [ZAP_RECEIPT_KIND], "#a": [...coordinates], limit: 50 };
}

/** All that a person with these repositories is told of. */
export function notificationFilters(pubkey: string, coordinates: readonly RepoCoordinate[]): Filter[] {
  const ofRepositories =
    coordinates.length > 0 ? [repoStarFilter(coordinates), repoZapFilter(coordinates)] : [];
  return [...notificationHistoryFilters(pubkey), ...ofRepositories];
}

/** Who did it. Of a zap only the request is signed by the sender: what its receipt says beside that proves nothing. */
export function notificationActor(event: NostrEvent): string {
  return getZapEntry(event)?.sender ?? event.pubkey;
}

function isOwnNotificationEvent(event: NostrEvent, pubkey: string): boolean {
  return notificationActor(event) === pubkey;
}

/** Whether the person is told of it: others did it, and not in a time to come. */
export function isNotificationFor(event: NostrEvent, pubkey: string): boolean {
  return !isOwnNotificationEvent(event, pubkey) && !isYetToCome(event);
}

/** A receipt for a payment that the person has not had, as far as their wallet service says. */
export function isUnprovenZap(event: NostrEvent, pubkey: string): boolean {
  return event.kind === ZAP_RECEIPT_KIND && zapStanding(event, { pubkey, tags: [] }) !== "confirmed";
}

/** Finds an event among those at hand. Whoever sorts events into threads passes the event store's, so that all agree. */
export type EventLookUp = (id: string) => NostrEvent | undefined;

/** Follows an answer up to the issue, pull request or first patch that it belongs to, as far as the events are known. */
function resolveThreadRoot(id: string, lookUp: EventLookUp): string {
  const visited = new Set<string>();
  for (let current = id; ; ) {
    if (visited.has(current)) return id;
    visited.add(current);
    const event = lookUp(current);
    if (!event || isItem(event)) return current;
    const parent = getReplyParentId(event);
    if (!parent) return current;
    current = parent;
  }
}

/** The kind of what was zapped, as the sender or else the wallet service wrote it. */
export function zappedKind(receipt: NostrEvent): string | undefined {
  const request = getZapRequest(receipt);
  return (request && tagValue(request, "k")) ?? tagValue(receipt, "k");
}

function zappedThread(receipt: NostrEvent, lookUp: EventLookUp): string | undefined {
  const [zapped] = itemsOf(receipt);
  if (!zapped || tagValue(receipt, "a") !== undefined) return undefined;
  const kind = zappedKind(receipt);
  if (kind !== undefined && ROOT_KINDS.includes(kind)) return zapped;
  return kind === undefined || kind === String(COMMENT_KIND) ? resolveThreadRoot(zapped, lookUp) : undefined;
}

function threadRootOf(event: NostrEvent, lookUp: EventLookUp): string | undefined {
  if (event.kind === ZAP_RECEIPT_KIND) return zappedThread(event, lookUp);
  if (event.kind === COMMENT_KIND && !tagValue(event, "K")) return undefined;
  const [item] = itemsOf(event);
  if (item) return resolveThreadRoot(item, lookUp);
  return GIT_ROOT_KINDS.includes(event.kind) ? event.id : undefined;
}

/** The id of the issue, pull request or first patch whose thread the event belongs to; none for what has no thread. */
export function notificationThreadKey(event: NostrEvent, lookUp: EventLookUp): string | undefined {
  const root = threadRootOf(event, lookUp);
  return root && LOWER_HEX64_PATTERN.test(root) ? root : undefined; // tags may hold any text
}
