/*
 * Waits until the page is drawn, then follows the profiles of the given people in the event store
 * and asks for the address in each one that arrives.
 */
import { useEffect } from "react";
import { from, merge, switchMap } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { pageDrawn } from "@/lib/page-drawn";
import { eventStore } from "@/nostr/event-store";
import { askForAddress } from "./confirmed-address";

/** Has the NIP-05 addresses of these people verified early, so that names and links can use them. */
export function usePrefetchNip05Identities(pubkeys: readonly string[]): void {
  // Callers may pass a new array on each render; the joined text changes only with its content, so
  // the subscriptions survive. An empty list gives "", which splits into one empty entry that the
  // filter drops.
  const key = pubkeys.join(",");
  useEffect(() => {
    const profiles = key
      .split(",")
      .filter(Boolean)
      .map((pubkey) => eventStore.replaceable(PROFILE_KIND, pubkey));
    const profileChanges = from(pageDrawn()).pipe(switchMap(() => merge(...profiles)));
    const requests = profileChanges.subscribe((event) => askForAddress(event && readProfile(event)));
    return () => requests.unsubscribe();
  }, [key]);
}
