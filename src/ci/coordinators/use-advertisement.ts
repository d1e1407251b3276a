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
import type { RelaySettlement } from "@/nostr/subscriptions/relay-settlement";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { watchCiIdentityEvents } from "../ci-relay-queries";
import { ciRecordStore } from "../expired-ci-records";
import { toldBy } from "../settled-answers";
import { useStreamOf } from "../use-stream-of";

/** What a CI service last said of itself, though it may have expired; with it, how complete the answer is. */
export interface AdvertisementState<Advertisement> {
  readonly advertisement: Advertisement | undefined;
  readonly settled: boolean;
  readonly partial: boolean;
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
  return combineLatest(stores).pipe(
    map((events) => {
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
  return { advertisement: useCoordinatorAdvertisement(pubkey), ...useIdentityAnswer(pubkey) };
}

export function useProviderAdvertisementState(
  pubkey: string | undefined,
): AdvertisementState<CiProviderAdvertisement> {
  return { advertisement: useProviderAdvertisement(pubkey), ...useIdentityAnswer(pubkey) };
}

const NOBODY_ASKED: RelaySettlement = { settled: true, relayCount: 0, failedRelayCount: 0 };

function useIdentityAnswer(pubkey: string | undefined): { settled: boolean; partial: boolean } {
  const settlement = useStreamOf(pubkey, () => watchCiIdentityEvents(pubkey ?? ""));
  if (pubkey === undefined) return toldBy([NOBODY_ASKED]);
  return settlement ? toldBy([settlement]) : { settled: false, partial: false };
}
