import type { EventStore } from "applesauce-core/event-store";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import { firstValueFrom, Observable } from "rxjs";
import { knownAnnouncements } from "@/events/authority/maintainer-graph";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sortedUnique, without } from "@/lib/sets";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "@/nostr/subscriptions/relay-progress";
import { storedPeople, storedRepository } from "./stored-announcements";

/**
 * "told" as soon as some relay has said which announcements it holds now, "read" once their deletions were looked for as
 * well; "unread" when no relay could tell.
 */
export type AnnouncementReading = "loading" | "told" | "read" | "unread";

interface AnnouncementDiscoveryInput {
  readonly pool: RelayPool;
  readonly store: EventStore;
  readonly pubkey: string;
  readonly identifier: string;
  readonly primaryRelays: readonly string[];
  /** Asked when no primary relay has answered, or none knows the repository. */
  readonly deferredRelays: readonly string[];
}

/**
 * Asks for all announcements of a name, and for those of the people who matter by their keys: relays give some hundred
 * events for one question, and anybody can announce more repositories of the same name.
 */
export function filtersForAnnouncements(identifier: string, people: Iterable<string>): Filter[] {
  const ofName = { kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] };
  const authors = [...people];
  return authors.length > 0 ? [ofName, { ...ofName, authors }] : [ofName];
}

/** Brings every announcement of a repository into the store, and the deletions of them. Ends when that is done. */
export function discoverRepositoryAnnouncements({
  pool,
  store,
  pubkey,
  identifier,
  ...relays
}: AnnouncementDiscoveryInput): Observable<AnnouncementReading> {
  return new Observable((subscriber) => {
    const asked = uniqueWebSocketRelayUrls(relays.primaryRelays);
    const deferred = without(uniqueWebSocketRelayUrls(relays.deferredRelays), asked);
    let reading: AnnouncementReading = "loading";
    const tell = (latest: AnnouncementReading) => {
      reading = latest;
      subscriber.next(reading);
    };

    /** Done when the relays have answered well enough. What the slower ones send still counts until the run ends. */
    async function ask(urls: readonly string[], filters: Filter[], onTold?: () => void): Promise<void> {
      const progress = new RelayProgress();
      const answered = firstValueFrom(whenAnswered(progress));
      subscriber.add(
        progress.changes$.subscribe(() => {
          if (progress.hasAnyTold) onTold?.();
        }),
      );
      subscriber.add(
        resilientRequest(pool, urls, filters, { progress }).subscribe((event) => store.add(event)),
      );
      await answered;
    }
    const askForAnnouncements = (urls: readonly string[]) =>
      ask(urls, filtersForAnnouncements(identifier, storedPeople(store, pubkey, identifier)), () => {
        if (reading === "loading") tell("told");
      });
    const viewOf = () => storedRepository(store, pubkey, identifier);

    async function run() {
      subscriber.next(reading);
      await askForAnnouncements(asked);
      if (deferred.length > 0 && !(reading === "told" && viewOf())) {
        asked.push(...deferred);
        await askForAnnouncements(deferred);
      }
      const view = viewOf();
      if (view && !subscriber.closed) {
        const authors = sortedUnique([pubkey, ...view.discoveryPubkeys, ...view.historyPubkeys]);
        const deletionsBy = { kinds: [DELETION_KIND], authors };
        await ask(asked, [
          { ...deletionsBy, "#a": authors.map((author) => repoCoordinate(author, identifier)) },
          { ...deletionsBy, "#e": sortedUnique(knownAnnouncements(view).map(({ id }) => id)) },
        ]);
      }
      tell(reading === "told" ? "read" : "unread");
      subscriber.complete();
    }
    void run();
  });
}
