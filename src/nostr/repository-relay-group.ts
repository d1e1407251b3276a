import type { Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { BehaviorSubject, concat, NEVER, Observable, of, Subscription } from "rxjs";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import { MOST_ADDRESSES } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoRelays } from "@/events/repository/announcement";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { relaysOfPrivateRepository } from "./where-to-ask";

/** The addresses of relays that belong together. More may join while they are in use; none leaves. */
export type LiveRelayGroup = BehaviorSubject<readonly string[]>;

export function createRelayGroup(relayUrls: Iterable<string> = []): LiveRelayGroup {
  return new BehaviorSubject<readonly string[]>(uniqueWebSocketRelayUrls(relayUrls));
}

/** Texts that are no relay address are left out: announcements hold whatever people typed. */
export function addRelayUrlsToGroup(group: LiveRelayGroup, relayUrls: Iterable<string>): void {
  const urls = uniqueWebSocketRelayUrls([...group.value, ...relayUrls]);
  if (urls.length > group.value.length) group.next(urls);
}

export function observeRelayGroupUrls(group: LiveRelayGroup | undefined): Observable<readonly string[]> {
  return group ?? concat(of([]), NEVER);
}

/**
 * The relays of a repository: those that its owner's announcement names. The announcements of others who
 * matter there are followed too, so that they get loaded; the group comes again with each change of them.
 */
export function RepoRelayGroupModel(owner: string, identifier: string): Model<LiveRelayGroup> {
  return (store) =>
    new Observable((subscriber) => {
      const group = createRelayGroup();
      const current = new Map<string, NostrEvent | undefined>();
      const announcements = new Subscription();
      const follow = (pubkey: string) => {
        if (current.has(pubkey)) return;
        current.set(pubkey, undefined);
        const relays = relaysOfPrivateRepository(owner, identifier);
        if (relays?.length === 0) return;
        const announcement$ = store.addressable({
          kind: REPO_ANNOUNCEMENT_KIND,
          pubkey,
          identifier,
          ...(relays && { relays: [...relays] }),
        });
        announcements.add(
          announcement$.subscribe((announcement) => {
            if (!announcement) return;
            current.set(pubkey, announcement);
            if (pubkey === owner)
              addRelayUrlsToGroup(group, getRepoRelays(announcement).slice(0, MOST_ADDRESSES));
            for (const person of peopleOfRepository(owner, (author) => current.get(author))) follow(person);
            subscriber.next(group);
          }),
        );
      };
      subscriber.next(group);
      follow(owner);
      return announcements;
    });
}
