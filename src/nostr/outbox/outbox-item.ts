import type { NostrEvent } from "applesauce-core/helpers/event";
import { classifyPublishFailure, type TransientSubkind } from "./publish-failure";
import { isBestEffort, type RelayGroupId } from "./relay-group-id";

/** One answer of one relay. */
export interface PublishAttempt {
  /** Unix seconds. */
  at: number;
  ok: boolean;
  message: string;
}

export interface OutboxRelayEntry {
  /** In normal form, once in an item. */
  url: string;
  /** The groups that led to this relay. */
  groups: RelayGroupId[];
  status: "pending" | "success" | "permanent" | "retrying" | "failed";
  /** What the relay said last. */
  message: string;
  /** Oldest first, kept across retries. */
  attempts: PublishAttempt[];
  /** Unix seconds at which the next automatic retry is due. */
  retryAfter?: number;
  /** Unix seconds at which the event was sent, while the relay has not answered. */
  inFlightSince?: number;
  permanentReason?: string;
  transientSubkind?: TransientSubkind;
}

/** One event on its way to its relays. */
export interface OutboxItem {
  /** The event's id. */
  id: string;
  event: NostrEvent;
  /** Whether every group that must have the event has it on one relay at least. */
  broadlySent: boolean;
  relays: OutboxRelayEntry[];
  /** Unix seconds at which the outbox took the event, whatever time the event itself bears. */
  createdAt: number;
  relayGroupDefs: RelayGroupId[];
  /** Delivered like any other, but shown nowhere. */
  hidden?: true;
  /** Its author stays unnamed: no relay may tie it to anything else that this device asks or sends. */
  isAnonymous?: true;
  /** Its author has logged out of this device: it shows again once they are back. */
  authorLeft?: true;
  /** Its relays are still being looked up; known in memory only. */
  resolving?: true;
}

/** Delay before the automatic retry that follows a relay's first, second and third attempt. */
export const OUTBOX_RETRY_DELAYS_MS = [65_000, 300_000, 3_600_000];

export function computeBroadlySent(
  relays: readonly OutboxRelayEntry[],
  groupIds: readonly RelayGroupId[],
): boolean {
  const accepted = new Set(relays.flatMap((relay) => (relay.status === "success" ? relay.groups : [])));
  // An author's own relays and the fallback relays stand in for each other.
  const authorGroups = groupIds.filter((id) => id.startsWith("outbox:"));
  const joined: RelayGroupId[] =
    authorGroups.length > 0 && groupIds.includes("fallback-relays")
      ? [...authorGroups, "fallback-relays"]
      : [];
  if (joined.length > 0 && !joined.some((id) => accepted.has(id))) return false;
  return groupIds.every((id) => joined.includes(id) || isBestEffort(id) || accepted.has(id));
}

/** Whether nobody knows yet where a group is that must have the event. */
export function lacksRelays({ relayGroupDefs, relays }: OutboxItem): boolean {
  const known = new Set(relays.flatMap(({ groups }) => groups));
  return relayGroupDefs.some((id) => !isBestEffort(id) && !known.has(id));
}

function withRelays(item: OutboxItem, relays: OutboxRelayEntry[]): OutboxItem {
  return { ...item, relays, broadlySent: computeBroadlySent(relays, item.relayGroupDefs) };
}

function withRelay(
  item: OutboxItem,
  url: string,
  change: (relay: OutboxRelayEntry) => OutboxRelayEntry,
): OutboxItem {
  return withRelays(
    item,
    item.relays.map((relay) => (relay.url === url ? change(relay) : relay)),
  );
}

/** Adds what the item's groups have come to mean; relays once chosen stay. */
export function withResolvedGroups(
  item: OutboxItem,
  urlsByGroup: ReadonlyMap<RelayGroupId, readonly string[]>,
): OutboxItem {
  const relays = new Map(item.relays.map((relay) => [relay.url, relay]));
  for (const group of item.relayGroupDefs) {
    for (const url of urlsByGroup.get(group) ?? []) {
      const relay = relays.get(url);
      if (!relay) relays.set(url, { url, groups: [group], status: "pending", message: "", attempts: [] });
      else if (!relay.groups.includes(group)) relays.set(url, { ...relay, groups: [...relay.groups, group] });
    }
  }
  const isKnown = [...relays.values()].every((relay, i) => relay === item.relays[i]);
  if (isKnown && !item.resolving) return item;
  const { resolving: _, ...resolved } = item;
  return withRelays(resolved, [...relays.values()]);
}

export function withRelayInFlight(item: OutboxItem, url: string, now: number): OutboxItem {
  return withRelay(item, url, (relay) => ({ ...relay, inFlightSince: relay.inFlightSince ?? now }));
}

export function withAnswer(
  item: OutboxItem,
  url: string,
  answer: { ok: boolean; message?: string },
  now: number,
): OutboxItem {
  return withRelay(
    item,
    url,
    ({ inFlightSince: _, transientSubkind: __, permanentReason: ___, ...relay }) => {
      if (relay.status === "success") return relay;
      const message = answer.message ?? (answer.ok ? "OK" : "unknown error");
      const attempts = [...relay.attempts, { at: now, ok: answer.ok, message }];
      if (answer.ok) return { ...relay, attempts, status: "success", message };

      const failure = classifyPublishFailure(message);
      switch (failure.kind) {
        case "duplicate":
        case "outdated":
          return { ...relay, attempts, status: "success", message: failure.kind };
        case "permanent":
          return { ...relay, attempts, status: "permanent", message, permanentReason: failure.reason };
        case "transient": {
          const delay = OUTBOX_RETRY_DELAYS_MS[attempts.length - 1];
          const transient = { ...relay, attempts, message, transientSubkind: failure.subkind };
          if (delay === undefined) return { ...transient, status: "failed" };
          return { ...transient, status: "retrying", retryAfter: now + Math.ceil(delay / 1000) };
        }
        case "unknown":
          return { ...relay, attempts, status: "failed", message };
      }
    },
  );
}

/** The relay's entry as if nothing had been sent yet, but for the attempts it remembers. */
export function withRelayReset(item: OutboxItem, url: string): OutboxItem {
  return withRelay(item, url, ({ retryAfter: _, inFlightSince: __, ...relay }) => ({
    ...relay,
    status: "pending",
    message: "",
  }));
}

/** The relays that have this very event; those with a later version don't. */
export function relaysWithEvent(item: OutboxItem): string[] {
  return item.relays.flatMap(({ url, status, message }) =>
    status === "success" && message !== "outdated" ? url : [],
  );
}

/** The item's state in one word, for the outbox page. */
export function outboxItemStatus(
  item: OutboxItem,
): "success" | "partial" | "pending" | "permanent" | "failed" | "no relay known" {
  if (item.broadlySent) return "success";
  if (item.resolving) return "pending";
  if (item.relays.length === 0) return "no relay known";
  const has = (...statuses: OutboxRelayEntry["status"][]) =>
    item.relays.some((relay) => statuses.includes(relay.status));
  if (has("success")) return "partial"; // also where the others refused it: some relays have it
  if (has("pending", "retrying")) return "pending";
  return item.relays.every((relay) => relay.status === "permanent") ? "permanent" : "failed";
}

export type DeliveryStatus = "broadly-published" | "publishing" | "partial" | "failed" | "no relay known";

/** The same state for the badge beside an event. */
export function deliveryStatusOf(item: OutboxItem): DeliveryStatus {
  const status = outboxItemStatus(item);
  switch (status) {
    case "success":
      return "broadly-published";
    case "pending":
      return "publishing";
    case "permanent":
      return "failed";
    default:
      return status;
  }
}
