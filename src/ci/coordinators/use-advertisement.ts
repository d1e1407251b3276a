/*
 * Follows what a CI service last published about itself, for coordinators and providers alike. One
 * stream merges two event stores, picks the newest event and decodes it; the hooks bind that
 * stream to a kind and its reader. The plain hooks only watch the stores, while the state hooks
 * also report how far the service's identity events have been read, so that a caller can tell
 * "none found" from "not found yet".
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { combineLatest, distinctUntilChanged, map, type Observable } from "rxjs";
import {
  type CiCoordinatorAdvertisement,
  type CiProviderAdvertisement,
  readCoordinatorAdvertisements,
  readProviderAdvertisements,
} from "@/events/ci/coordinator-records";
import { CI_COORDINATOR_ADVERTISEMENT_KIND, CI_PROVIDER_ADVERTISEMENT_KIND } from "@/events/event-kinds";
import { newestEventOf } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { watchCiIdentityEvents } from "../ci-relay-queries";
import { ciRecordStore } from "../expired-ci-records";
import { useStreamOf } from "../use-stream-of";

/** What a CI service last said of itself, though it may have expired. */
interface AdvertisementState<Advertisement> {
  readonly advertisement: Advertisement | undefined;
  /**
   * An undefined advertisement is to be judged by this: while it is "loading", one may still
   * arrive.
   */
  readonly reading: Reading;
}

/** The last valid record of the kind that somebody signed, as far as it has been received. */
export function watchLastRecord<Record>(
  pubkey: string,
  kind: number,
  read: (events: readonly NostrEvent[]) => Record[],
): Observable<Record | undefined> {
  const filters = [{ kinds: [kind], authors: [pubkey] }];
  // Pages that aren't about CI bring advertisements into the event store alone.
  const stores = [ciRecordStore, eventStore].map((store) => watchStoredEvents(store, filters));
  // Emits only once both stores have given their first list, so a record found in one is never
  // shown before the other was looked at.
  return combineLatest(stores).pipe(
    map((events) => {
      // The stores may hold different versions, so the newest is chosen across both before
      // anything is decoded. If `read` yields nothing for it, the result is undefined and no older
      // event is tried.
      const newest = newestEventOf(events.flat());
      return newest && read([newest])[0];
    }),
    distinctUntilChanged(),
  );
}

export function useCoordinatorAdvertisement(
  pubkey: string | undefined,
): CiCoordinatorAdvertisement | undefined {
  return useStreamOf(pubkey, () =>
    watchLastRecord(pubkey ?? "", CI_COORDINATOR_ADVERTISEMENT_KIND, readCoordinatorAdvertisements),
  );
}

export function useProviderAdvertisement(pubkey: string | undefined): CiProviderAdvertisement | undefined {
  return useStreamOf(pubkey, () =>
    watchLastRecord(pubkey ?? "", CI_PROVIDER_ADVERTISEMENT_KIND, readProviderAdvertisements),
  );
}

export function useCoordinatorAdvertisementState(
  pubkey: string | undefined,
): AdvertisementState<CiCoordinatorAdvertisement> {
  return { advertisement: useCoordinatorAdvertisement(pubkey), reading: useIdentityReading(pubkey) };
}

export function useProviderAdvertisementState(
  pubkey: string | undefined,
): AdvertisementState<CiProviderAdvertisement> {
  return { advertisement: useProviderAdvertisement(pubkey), reading: useIdentityReading(pubkey) };
}

function useIdentityReading(pubkey: string | undefined): Reading {
  const reading = useStreamOf(pubkey, () => watchCiIdentityEvents(pubkey ?? ""));
  // Without a pubkey there is nothing to wait for, hence "unread"; "loading" stands for a stream
  // that has not emitted yet.
  return pubkey === undefined ? "unread" : (reading ?? "loading");
}
