import { type RepoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { normalizeRelayUrlList, sortedRelayUrlSet } from "@/lib/relay-url";

const RELAY_LISTS = ["fallback-relays", "index-relays", "git-index", "bootstrap-relays"] as const;

type FixedRelayGroupId = `fixed-relays:${string}`;
type NeededRelayGroupId =
  `outbox:${string}` | `inbox:${string}` | RepoCoordinate | FixedRelayGroupId | (typeof RELAY_LISTS)[number];

/**
 * Names a set of relays, which the outbox looks up each time it sends: what a person writes to ("outbox:") or
 * reads from ("inbox:"), the relays of a repository (its coordinate), relays listed in the name itself
 * ("fixed-relays:"), or one of the app's own lists. Behind "best-effort:" the group need not take the event.
 */
export type RelayGroupId = NeededRelayGroupId | `best-effort:${NeededRelayGroupId}`;

export type RelayGroup =
  | { readonly type: "outbox" | "inbox"; readonly pubkey: string }
  | { readonly type: "repository"; readonly coordinate: RepoCoordinate }
  | { readonly type: "fixed"; readonly relays: readonly string[] }
  | { readonly type: "list"; readonly name: (typeof RELAY_LISTS)[number] };

/** Events go to such a group as well, and are "sent" without it. */
export function isBestEffort(id: RelayGroupId): boolean {
  return id.startsWith("best-effort:");
}

/** Nothing when the id can't be read: its event was queued by another version, or names nobody. */
export function readRelayGroupId(id: RelayGroupId): RelayGroup | undefined {
  const text = id.replace(/^best-effort:/, "");
  const name = RELAY_LISTS.find((list) => list === text);
  if (name) return { type: "list", name };
  const coordinate = toRepoCoordinate(text);
  if (coordinate) return { type: "repository", coordinate };
  const [, type, rest = ""] = /^(outbox|inbox|fixed-relays):(.*)$/.exec(text) ?? [];
  if (type === "fixed-relays") return { type: "fixed", relays: readRelayUrls(rest) };
  if ((type !== "outbox" && type !== "inbox") || !LOWER_HEX64_PATTERN.test(rest)) return undefined;
  return { type, pubkey: rest };
}

/** The same relays always give the same id; none give none. */
export function fixedRelayGroupId(relayUrls: Iterable<string>): FixedRelayGroupId | undefined {
  const urls = sortedRelayUrlSet(relayUrls);
  return urls.length === 0 ? undefined : `fixed-relays:${encodeURIComponent(JSON.stringify(urls))}`;
}

function readRelayUrls(text: string): string[] {
  try {
    const urls: unknown = JSON.parse(decodeURIComponent(text));
    return Array.isArray(urls) && urls.every((url) => typeof url === "string")
      ? normalizeRelayUrlList(urls)
      : [];
  } catch {
    return [];
  }
}
