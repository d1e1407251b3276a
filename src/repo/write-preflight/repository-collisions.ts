import type { Filter } from "applesauce-core/helpers/filter";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { isRepositoryAnnouncementEvent } from "@/events/repository/announcement";
import { isRepositoryStateEvent } from "@/events/repository/state-event";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { storedAnnouncementMatching } from "@/nostr/loaders/current-replaceable";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";

const COLLISION_CHECK_TIMEOUT_MS = 10_000;

export interface NamedRelays {
  /** What messages call them. */
  readonly name: string;
  readonly relays: readonly string[];
}

/**
 * Brings into the store whatever exists at a repository coordinate that is to be new. Done when at least one relay of
 * each set has told all it knows.
 */
export function checkRepositoryCollisions(filters: Filter[], sets: readonly NamedRelays[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const named = sets.map(({ name, relays }) => ({ name, relays: uniqueWebSocketRelayUrls(relays) }));
    const without = named.find(({ relays }) => relays.length === 0);
    if (without) {
      reject(
        new Error(
          `No ${without.name} are available to check this new repository coordinate. Add your relays in the settings, then try again.`,
        ),
      );
      return;
    }
    const progress = new RelayProgress();
    const unfinished = () => named.filter(({ relays }) => !relays.some(progress.isUpToDate));
    const watching = progress.changes$.subscribe(() => {
      if (unfinished().length === 0) end();
    });
    const end = (failure?: string) => {
      clearTimeout(timer);
      watching.unsubscribe();
      // Not in the turn in which the request is made: it may end before there is anything to unsubscribe.
      queueMicrotask(() => request.unsubscribe());
      if (failure === undefined) resolve();
      else reject(new Error(failure));
    };
    const timer = setTimeout(() => {
      const names = unfinished().map(({ name }) => name);
      end(
        `Repository collision checks did not settle on ${names.join(" and ")}. Please check those relays and try again.`,
      );
    }, COLLISION_CHECK_TIMEOUT_MS);
    const relays = named.flatMap((set) => set.relays);
    for (const relay of relays) relayPool.relay(relay).connectNow(); // somebody is waiting
    const request = resilientRequest(relayPool, relays, filters, { retryCount: 1, progress }).subscribe({
      next: (event) => eventStore.add(event),
      error: () => end("Repository collision checks failed before the required relay frontiers settled."),
      complete: () => end("Repository collision checks ended before the required relay frontiers settled."),
    });
  });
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
  if (state && isRepositoryStateEvent(state) && (state.id !== expected.stateId || isAnothers))
    throw new Error("This repository identifier already has published state. Choose another identifier.");
  if (isAnothers && !storedAnnouncementMatching(pubkey, identifier, cloneUrls, relays)) {
    throw new Error(
      "This repository identifier already belongs to a different repository frontier. Choose another identifier.",
    );
  }
}
