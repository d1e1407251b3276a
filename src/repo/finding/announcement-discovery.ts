import type { EventStore } from "applesauce-core/event-store";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { Observable } from "rxjs";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedUnique } from "@/lib/sets";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import type { RelaySettlement } from "@/nostr/subscriptions/relay-settlement";
import { storedAnnouncements } from "./stored-announcements";

export interface AnnouncementDiscovery {
  /** Some relay has told which announcements it holds now. */
  readonly firstFreshEose: boolean;
  readonly settlement: RelaySettlement;
}

export interface AnnouncementDiscoveryInput {
  readonly pool: RelayPool;
  readonly store: EventStore;
  readonly pubkey: string;
  readonly identifier: string;
  readonly primaryRelays: readonly string[];
  /** Asked when no primary relay has answered, or none knows the repository. */
  readonly deferredRelays: readonly string[];
}

/** Brings every announcement of a repository into the store, and the deletions of them. Ends when that is done. */
export function discoverRepositoryAnnouncements({
  pool,
  store,
  pubkey,
  identifier,
  ...relays
}: AnnouncementDiscoveryInput): Observable<AnnouncementDiscovery> {
  return new Observable((subscriber) => {
    const asked = uniqueWebSocketRelayUrls(relays.primaryRelays);
    const deferred = uniqueWebSocketRelayUrls(relays.deferredRelays).filter((url) => !asked.includes(url));
    const failed = new Set<string>();
    let firstFreshEose = false;
    const tell = (settled = false) =>
      subscriber.next({
        firstFreshEose,
        settlement: { settled, relayCount: asked.length, failedRelayCount: failed.size },
      });

    /** Done when the relays have answered well enough. What the slower ones send still counts until the run ends. */
    const ask = (urls: readonly string[], filters: Filter[], onAnswer?: () => void) =>
      new Promise<void>((resolve) => {
        subscriber.add(
          resilientRequest(pool, urls, filters, {
            onRelayEose: onAnswer,
            onRelayError: (relay) => {
              failed.add(relay);
              tell();
            },
          }).subscribe({
            next: (item) => {
              if (item === "EOSE") resolve();
              else store.add(item);
            },
            error: () => resolve(),
            complete: resolve,
          }),
        );
      });
    const askForAnnouncements = (urls: readonly string[]) =>
      ask(urls, [{ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] }], () => {
        if (firstFreshEose) return;
        firstFreshEose = true;
        tell();
      });
    const viewOf = () =>
      resolveRepositoryView(storedAnnouncements(store, pubkey, identifier), pubkey, identifier);

    async function run() {
      tell();
      await askForAnnouncements(asked);
      if (deferred.length > 0 && !(firstFreshEose && viewOf())) {
        asked.push(...deferred);
        tell();
        await askForAnnouncements(deferred);
      }
      const view = viewOf();
      if (view && !subscriber.closed) {
        const authors = sortedUnique([pubkey, ...view.discoveryPubkeys, ...view.historyPubkeys]);
        const announcements = [...view.discoveredAnnouncements, ...view.historicalAnnouncements];
        const deletionsBy = { kinds: [DELETION_KIND], authors };
        await ask(asked, [
          { ...deletionsBy, "#a": authors.map((author) => repoCoordinate(author, identifier)) },
          { ...deletionsBy, "#e": sortedUnique(announcements.map(({ id }) => id)) },
        ]);
      }
      tell(true);
      subscriber.complete();
    }
    void run();
  });
}
