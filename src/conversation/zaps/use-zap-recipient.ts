import { use$ } from "applesauce-react/hooks/use-$";
import { concat, defer, ignoreElements, type Observable, takeWhile } from "rxjs";
import { lookupRelaysSetting } from "@/device/settings";
import { PROFILE_KIND } from "@/events/event-kinds";
import { lightningAddressOf } from "@/events/profile";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useProfile } from "@/identity/people/use-profile";
import { eventStore } from "@/nostr/event-store";
import { quickAddressLoader } from "@/nostr/loaders/event-loaders";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { type MissingAddress, type ZapRefusal, zapRefusal } from "./zap-recipient";

interface ZapRecipient {
  /** Undefined where there is none, and as long as it is being looked for. */
  readonly address: string | undefined;
  readonly refusal: ZapRefusal | undefined;
}

/** Where somebody can be paid, or why the visitor can't pay them. */
export function useZapRecipient(pubkey: string | undefined, isPrivate = false): ZapRecipient {
  const visitor = useActivePubkey();
  const profile = useProfile(pubkey);
  const isMissing = pubkey !== undefined && profile === undefined;
  const reading = use$(() => (isMissing ? searchProfile(pubkey) : undefined), [isMissing, pubkey]);
  const address = lightningAddressOf(profile);
  const missing = address === undefined ? whyMissing(isMissing ? (reading ?? "loading") : "read") : undefined;
  const refusal = pubkey === undefined ? undefined : zapRefusal(visitor, pubkey, missing, isPrivate);
  return { address, refusal };
}

function whyMissing(reading: Reading): MissingAddress | undefined {
  if (reading === "loading") return undefined;
  return reading === "read" ? "no-address" : "unread-profile";
}

/** Requests for many people are gathered first. What that doesn't find is asked for until all relays have told. */
function searchProfile(pubkey: string): Observable<Reading> {
  const filters = [{ kinds: [PROFILE_KIND], authors: [pubkey] }];
  return concat(
    quickAddressLoader({ kind: PROFILE_KIND, pubkey }).pipe(ignoreElements()),
    defer(() => readFromRelays(relayPool, lookupRelaysSetting, filters, eventStore)).pipe(
      takeWhile((reading) => reading !== "read", true),
    ),
  );
}
