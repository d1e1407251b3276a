import { use$ } from "applesauce-react/hooks/use-$";
import { combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import {
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
  FOLLOW_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GIT_AUTHORS_LIST_KIND,
  PINNED_REPOSITORIES_KIND,
  PROFILE_KIND,
  REACTION_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
} from "@/events/event-kinds";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchOutboxRelays } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import { settledEventQuery } from "@/nostr/subscriptions/relay-settlement";
import { getSharedQuery } from "@/nostr/subscriptions/shared-query";

const PROFILE_KINDS = [
  PROFILE_KIND,
  FOLLOW_LIST_KIND,
  RELAY_LIST_KIND,
  GIT_AUTHORS_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  PINNED_REPOSITORIES_KIND,
  CI_COORDINATOR_ADVERTISEMENT_KIND,
  CI_PROVIDER_ADVERTISEMENT_KIND,
];

export const starredRepositoriesFilter = (pubkey: string) => ({
  kinds: [REACTION_KIND],
  authors: [pubkey],
  "#k": [String(REPO_ANNOUNCEMENT_KIND)],
});

const queries = new Map<string, Observable<boolean>>();

/** Brings what somebody tells about themselves into the event store. True once device and relays have told it all. */
function readUserData(pubkey: string): Observable<boolean> {
  const ask = (relays: readonly string[]) =>
    relays.length === 0
      ? of(true)
      : settledEventQuery(
          relayPool,
          relays,
          [{ kinds: PROFILE_KINDS, authors: [pubkey] }, starredRepositoriesFilter(pubkey)],
          eventStore,
        );
  const wellKnown = normalizeRelayUrlList([...gitIndexRelaysSetting.value, ...lookupRelaysSetting.value]);
  const outboxes$ = watchOutboxRelays(eventStore, pubkey).pipe(
    map((outboxes = []) => outboxes.filter((relay) => !wellKnown.includes(relay))),
    distinctUntilChanged(sameStringList),
  );
  return combineLatest([ask(wellKnown), outboxes$.pipe(switchMap(ask))]).pipe(
    map((answers) => answers.every(Boolean)),
    distinctUntilChanged(),
  );
}

/** Whether all that somebody tells about themselves has been read: what is missing then doesn't exist. */
export function useUserDataLoader(pubkey: string | undefined): boolean {
  const isRead = use$(
    () => (pubkey === undefined ? undefined : getSharedQuery(queries, pubkey, () => readUserData(pubkey))),
    [pubkey],
  );
  return isRead ?? false;
}
