import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import {
  GIT_INDEX_KINDS,
  PERSONAL_REPLACEABLE_KINDS,
  REQUIRED_INDEX_RELAY_KINDS,
} from "@/events/event-kinds";
import { unique } from "@/lib/sets";
import type { RelayGroupId } from "./relay-group-id";

/** Where an event about repositories or their items goes: to its author's relays, theirs, and whom it concerns. */
export function buildPublishGroups(
  self: string,
  repoCoords: readonly RepoCoordinate[] = [],
  concerned: readonly (string | undefined)[] = [],
): RelayGroupId[] {
  const others = unique(concerned.flatMap((pubkey) => (pubkey && pubkey !== self ? pubkey : [])));
  return [`outbox:${self}`, ...repoCoords, ...others.map((pubkey) => `inbox:${pubkey}` as const)];
}

/** Where any other event goes: what people say about themselves must be found by everybody. */
export function publicationGroups(
  event: Pick<NostrEvent, "kind" | "pubkey">,
  extraGroups: readonly RelayGroupId[] = [],
): RelayGroupId[] {
  const groups: RelayGroupId[] = [`outbox:${event.pubkey}`, "fallback-relays", ...extraGroups];
  const isIndexed = groups.includes("index-relays") || groups.includes("best-effort:index-relays");
  if (PERSONAL_REPLACEABLE_KINDS.includes(event.kind) && !isIndexed) {
    const isRequired = REQUIRED_INDEX_RELAY_KINDS.has(event.kind);
    groups.push(isRequired ? "index-relays" : "best-effort:index-relays");
  }
  if (GIT_INDEX_KINDS.has(event.kind) && !groups.includes("git-index")) groups.push("git-index");
  return groups;
}
