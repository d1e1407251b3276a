import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  GIT_INDEX_KINDS,
  PERSONAL_REPLACEABLE_KINDS,
  REQUIRED_INDEX_RELAY_KINDS,
} from "@/events/event-kinds";
import { unique } from "@/lib/sets";
import { bestEffortRelayGroupId, type RelayGroupId, unwrapRelayGroupId } from "./relay-group-id";

/** Where an event about repositories or their items goes: to its author's relays, theirs, and whom it concerns. */
export function buildPublishGroups(
  self: string,
  repoCoords: readonly string[] = [],
  concerned: readonly (string | undefined)[] = [],
): RelayGroupId[] {
  const others = unique(concerned.flatMap((pubkey) => (pubkey && pubkey !== self ? pubkey : [])));
  return [`outbox:${self}`, ...repoCoords, ...others.map((pubkey) => `inbox:${pubkey}`)];
}

/** Where any other event goes: what people say about themselves must be found by everybody. */
export function publicationGroups(
  event: Pick<NostrEvent, "kind" | "pubkey">,
  extraGroups: readonly RelayGroupId[] = [],
): RelayGroupId[] {
  const groups = [`outbox:${event.pubkey}`, "fallback-relays", ...extraGroups];
  const isIndexed = groups.some((id) => unwrapRelayGroupId(id).groupId === "index-relays");
  if (PERSONAL_REPLACEABLE_KINDS.includes(event.kind) && !isIndexed) {
    const isRequired = REQUIRED_INDEX_RELAY_KINDS.has(event.kind);
    groups.push(isRequired ? "index-relays" : bestEffortRelayGroupId("index-relays"));
  }
  if (GIT_INDEX_KINDS.has(event.kind) && !groups.includes("git-index")) groups.push("git-index");
  return groups;
}
