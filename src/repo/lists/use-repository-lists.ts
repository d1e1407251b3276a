import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { concat, delay, EMPTY, map, type Observable } from "rxjs";
import { isPrivateCoordinate, privateRegistryVersion } from "@/device/private-repository-registry";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import {
  admitPrivateRelayEvent,
  type PrivateGitRelayListState,
  privateGitRelayListState,
} from "@/git/access/private-relay-session";
import { accounts } from "@/identity/accounts/accounts";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { loadCachedEvents, readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { type ListReading, type Reading, whatIsKnown } from "@/nostr/subscriptions/relay-progress";
import { repositoriesByAuthorModel } from "./repository-list-models";

const NO_RELAYS: readonly string[] = [];

/** What arrived before the relays' answer ended still takes a moment to be listed. */
const LISTED_WITHIN_MS = 300;

/** Brings all announcements on the relays into the store, or those of one person. */
function useAnnouncementsOf(
  author: string | undefined,
  relays: readonly string[],
  { relayUrls: privateRelays, generation }: PrivateGitRelayListState,
): Reading {
  const subject = [author, ...relays].join(" ");
  const latest = use$(() => {
    const announcements = { kinds: [REPO_ANNOUNCEMENT_KIND], ...(author && { authors: [author] }) };
    const admitted = {
      add: (event: NostrEvent) =>
        admitPrivateRelayEvent(event, privateRelays) ? eventStore.add(event) : null,
    };
    return readFromRelays(relayPool, relays, [announcements], admitted, { paginate: true }).pipe(
      delay(LISTED_WITHIN_MS),
      map((reading) => ({ subject, reading })),
    );
  }, [subject, generation]);
  // For a moment there is only what was said of somebody else, or by other relays.
  return latest?.subject === subject ? latest.reading : "loading";
}

/** What the device remembers of somebody's announcements comes first: the list is put together from all of it at once. */
function watchRepositoriesBy(author: string): Observable<RepositoryView[]> {
  const announcements = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: [author] };
  const isAnyKnown = eventStore.getByFilters(announcements).length > 0;
  return concat(
    isAnyKnown ? EMPTY : loadCachedEvents([announcements], eventStore),
    eventStore.model(repositoriesByAuthorModel, author, false),
  );
}

/** The repositories of which somebody is a confirmed member. */
export function useRepositoriesByAuthor(pubkey: string): ListReading<RepositoryView> {
  const indexRelays = use$(gitIndexRelaysSetting);
  const account = use$(accounts.active$);
  const list = use$(privateGitRelayListState);
  const privateRelays = account && list.pubkey === account.pubkey ? list.relayUrls : NO_RELAYS;
  const relays = useMemo(
    () => normalizeRelayUrlList([...indexRelays, ...privateRelays]),
    [indexRelays, privateRelays],
  );
  const reading = useAnnouncementsOf(pubkey, relays, list);
  const known = use$(() => watchRepositoriesBy(pubkey), [pubkey]);
  // Whose member somebody is others tell: there is no repository only once these were looked for.
  const seemsToHaveNone = reading === "read" && known?.length === 0;
  const settled = use$(
    () => (seemsToHaveNone ? eventStore.model(repositoriesByAuthorModel, pubkey) : undefined),
    [pubkey, seemsToHaveNone],
  );
  return whatIsKnown(seemsToHaveNone ? settled : known, reading);
}

interface PrivateServiceRepositories {
  /** "loading" also while the services aren't known, and for anybody but the signed-in person. */
  readonly repos: ListReading<RepositoryView>;
  readonly state: PrivateGitRelayListState;
}

/** The repositories that the signed-in person can read on their private git services. */
export function usePrivateServiceRepositories(pubkey: string): PrivateServiceRepositories {
  const state = use$(privateGitRelayListState);
  const version = use$(privateRegistryVersion);
  const isOwn = state.pubkey === pubkey;
  const relays = isOwn ? state.relayUrls : NO_RELAYS;
  const reading = useAnnouncementsOf(undefined, relays, state);
  const all = use$(
    () => (relays.length > 0 ? eventStore.model(repositoriesByAuthorModel, undefined, false) : undefined),
    [relays.length > 0],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for what the registry answers
  const repos = useMemo(() => {
    if (relays.length === 0) return isOwn && state.status === "ready" ? [] : "loading";
    const found = all?.filter((repo) => repo.confirmedMemberCoordinates.some(isPrivateCoordinate));
    return whatIsKnown(found, reading);
  }, [all, relays, isOwn, state.status, version, reading]);
  return { repos, state };
}
