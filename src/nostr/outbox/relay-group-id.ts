import { normalizeRelayUrlList, sortedRelayUrlSet } from "@/lib/relay-url";

/**
 * Names a set of relays, which the outbox looks up each time it sends: what a person writes to ("outbox:") or
 * reads from ("inbox:"), the relays of a repository (its coordinate), relays listed in the name itself
 * ("fixed-relays:"), or one of the app's own lists. Behind "best-effort:" the group need not take the event.
 */
export type RelayGroupId = string;

const BEST_EFFORT_PREFIX = "best-effort:";
const FIXED_RELAYS_PREFIX = "fixed-relays:";

export function bestEffortRelayGroupId(id: RelayGroupId): RelayGroupId {
  return BEST_EFFORT_PREFIX + id;
}

export function unwrapRelayGroupId(id: RelayGroupId): { groupId: RelayGroupId; bestEffort: boolean } {
  const bestEffort = id.startsWith(BEST_EFFORT_PREFIX);
  return { groupId: bestEffort ? id.slice(BEST_EFFORT_PREFIX.length) : id, bestEffort };
}

/** The same relays always give the same id; none give none. */
export function fixedRelayGroupId(relayUrls: Iterable<string>): RelayGroupId | undefined {
  const urls = sortedRelayUrlSet(relayUrls);
  return urls.length === 0 ? undefined : FIXED_RELAYS_PREFIX + encodeURIComponent(JSON.stringify(urls));
}

/** Nothing when the id names no fixed group; an empty list when it names one that can't be read. */
export function fixedRelayGroupUrls(id: RelayGroupId): string[] | undefined {
  if (!id.startsWith(FIXED_RELAYS_PREFIX)) return undefined;
  try {
    const urls: unknown = JSON.parse(decodeURIComponent(id.slice(FIXED_RELAYS_PREFIX.length)));
    return Array.isArray(urls) && urls.every((url) => typeof url === "string")
      ? normalizeRelayUrlList(urls)
      : [];
  } catch {
    return [];
  }
}
