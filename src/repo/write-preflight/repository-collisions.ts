import type { Filter } from "applesauce-core/helpers/filter";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { isRepositoryAnnouncementEvent } from "@/events/repository/announcement";
import { isRepositoryStateEvent } from "@/events/repository/state-event";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { storedAnnouncementMatching } from "@/nostr/loaders/current-replaceable";
import { askRelays } from "@/nostr/read-before-write/ask-relays";

const COLLISION_CHECK_TIMEOUT_MS = 10_000;

interface NamedRelays {
  /** What messages call them. */
  readonly name: string;
  readonly relays: readonly string[];
}

/**
 * Brings into the store whatever exists at a repository coordinate that is to be new. Done when at least one relay of
 * each set has told all it knows.
 */
export async function checkRepositoryCollisions(
  filters: Filter[],
  sets: readonly NamedRelays[],
): Promise<void> {
  const required = sets.map(({ name, relays }) => ({ name, relays: uniqueWebSocketRelayUrls(relays) }));
  for (const { name, relays } of required) {
    if (relays.length > 0) continue;
    throw new Error(
      `No ${name} are available to check this new repository coordinate. Add your relays in the settings, then try again.`,
    );
  }
  const silentSets = (toldBy: ReadonlySet<string>) =>
    required.filter(({ relays }) => !relays.some((relay) => toldBy.has(relay)));
  const { events, toldBy, problem } = await askRelays(
    required.flatMap(({ relays }) => relays),
    filters,
    {
      deadline: Date.now() + COLLISION_CHECK_TIMEOUT_MS,
      retryCount: 1,
      isEnough: (told) => silentSets(told).length === 0,
    },
  );
  for (const event of events) eventStore.add(event);
  if (problem === undefined) return;
  if (problem === "late") {
    const names = silentSets(toldBy).map(({ name }) => name);
    throw new Error(
      `Repository collision checks did not settle on ${names.join(" and ")}. Please check those relays and try again.`,
    );
  }
  const outcome = problem === "ended" ? "ended" : "failed";
  throw new Error(`Repository collision checks ${outcome} before the required relay frontiers settled.`);
}

/** The announcement and state of an earlier attempt to create the same repository. */
export interface PendingCreation {
  readonly announcementId?: string;
  readonly stateId?: string;
}

/** Refuses an identifier under which the person already has another repository, as far as the store knows. */
export function assertRepositoryIdentifierFree(
  pubkey: string,
  identifier: string,
  cloneUrls: readonly string[],
  relays: readonly string[],
  expected: PendingCreation = {},
): void {
  const state = eventStore.getReplaceable(REPO_STATE_KIND, pubkey, identifier);
  const stored = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  const announcement = stored && isRepositoryAnnouncementEvent(stored) ? stored : undefined;
  const isAnothers = announcement !== undefined && announcement.id !== expected.announcementId;
  if (isAnothers && !storedAnnouncementMatching(pubkey, identifier, cloneUrls, relays)) {
    throw new Error(
      "This repository identifier already belongs to a different repository frontier. Choose another identifier.",
    );
  }
  if (!state || !isRepositoryStateEvent(state)) return;
  // Some clients leave it behind when they delete a repository.
  if (deletionTombstones.isAddressDeleted(repoCoordinate(pubkey, identifier), state.created_at)) return;
  if (state.id !== expected.stateId || isAnothers)
    throw new Error("This repository identifier already has published state. Choose another identifier.");
}
