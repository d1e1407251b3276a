/*
 * Reads a person's profile, lists, CI advertisements and repository stars into the event store,
 * and tells how far that reading has come. The hook looks up a query by public key in a map shared
 * by the whole module, and the query is built by a function that reads the device and the relays
 * with the same filters. Components get only the progress from here; the events themselves lie in
 * the store.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { map, type Observable } from "rxjs";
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
import { without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchOutboxes } from "@/nostr/loaders/find-mailboxes";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays, withDevice } from "@/nostr/subscriptions/read-from-relays";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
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

/**
 * Tag values are strings in Nostr events, so the kind number has to be turned into one to match.
 */
export const starredRepositoriesFilter = (pubkey: string) => ({
  kinds: [REACTION_KIND],
  authors: [pubkey],
  "#k": [String(REPO_ANNOUNCEMENT_KIND)],
});

const queries = new Map<string, Observable<Reading>>();

/** Brings what somebody tells about themselves into the event store, from the device and then from relays. */
function readUserData(pubkey: string): Observable<Reading> {
  const wellKnown = normalizeRelayUrlList([...gitIndexRelaysSetting.value, ...lookupRelaysSetting.value]);
  // Well-known relays come first, and outboxes add only what is new: [a, b] with outboxes [b, c]
  // gives [a, b, c].
  const relays$ = watchOutboxes([pubkey]).pipe(
    map((outboxes) => [...wellKnown, ...without(outboxes, wellKnown)]),
  );
  const filters = [{ kinds: PROFILE_KINDS, authors: [pubkey] }, starredRepositoriesFilter(pubkey)];
  return withDevice(readFromRelays(relayPool, relays$, filters, eventStore), filters, eventStore);
}

/** Whether all that somebody tells about themselves has been read: what is missing then doesn't exist. */
export function useUserDataLoader(pubkey: string | undefined): Reading {
  const state = use$(
    () => (pubkey === undefined ? undefined : getSharedQuery(queries, pubkey, () => readUserData(pubkey))),
    [pubkey],
  );
  // Without a public key there is no query, and the answer stays "loading".
  return state ?? "loading";
}
