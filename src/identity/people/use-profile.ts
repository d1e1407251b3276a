import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect } from "react";
import { ignoreElements, map, merge, type Observable, scan, startWith } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { type Profile, readProfile } from "@/events/profile";
import { eventStore } from "@/nostr/event-store";
import { addressLoader, quickAddressLoader } from "@/nostr/loaders/address-loaders";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import { useActivePubkey } from "../accounts/use-signer-account";

/** Nothing until the profile is in the event store; see `usePrefetchProfile`. */
export function useProfile(pubkey: string | undefined): Profile | undefined {
  const event = useReplaceableEvent(PROFILE_KIND, pubkey);
  return event && readProfile(event);
}

export function useActiveProfile(): Profile | undefined {
  return useProfile(useActivePubkey());
}

/** Asks relays for a profile that the event store lacks. Requests are gathered, so every row of a list may call it. */
export function usePrefetchProfile(pubkey: string | undefined): void {
  useEffect(() => {
    if (pubkey === undefined || eventStore.getReplaceable(PROFILE_KIND, pubkey)) return;
    const request = quickAddressLoader({ kind: PROFILE_KIND, pubkey }).subscribe();
    return () => request.unsubscribe();
  }, [pubkey]);
}

const NO_PROFILES: ReadonlyMap<string, Profile> = new Map();

/** The profiles of a whole list; those not at hand are loaded, and join as they arrive. */
export function useProfilesBatch(pubkeys: readonly string[]): ReadonlyMap<string, Profile> {
  const key = [...new Set(pubkeys)].sort().join(",");
  return use$(() => watchProfiles(key === "" ? [] : key.split(",")), [key]) ?? NO_PROFILES;
}

/** The same outside components. */
export function watchProfiles(pubkeys: readonly string[]): Observable<ReadonlyMap<string, Profile>> {
  const profiles = pubkeys.map((pubkey) =>
    eventStore
      .replaceable(PROFILE_KIND, pubkey)
      .pipe(map((event) => ({ pubkey, profile: event && readProfile(event) }))),
  );
  const missing = pubkeys.filter((pubkey) => !eventStore.getReplaceable(PROFILE_KIND, pubkey));
  const requests = missing.map((pubkey) =>
    addressLoader({ kind: PROFILE_KIND, pubkey }).pipe(ignoreElements()),
  );
  return merge(...profiles, ...requests).pipe(
    scan(
      (known, { pubkey, profile }) => (profile ? new Map(known).set(pubkey, profile) : known),
      NO_PROFILES,
    ),
    startWith(NO_PROFILES),
  );
}
