/*
 * Finds out whether the visitor can pay somebody, by joining the checks that need no profile with
 * the lightning address in it. Relays are searched only for a profile that isn't there yet and
 * only if no refusal stands already.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { lightningAddressOf } from "@/events/profile";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useProfile } from "@/identity/people/use-profile";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { searchProfile } from "./search-profile";
import { type ZapRefusal, zapRefusal } from "./zap-recipient";

interface ZapRecipient {
  /** Undefined where there is none, and as long as it is being looked for. */
  readonly address: string | undefined;
  /**
   * May stand beside an address, as for one's own pubkey, so look at it first. With both
   * undefined, the answer isn't known yet.
   */
  readonly refusal: ZapRefusal | undefined;
}

/** Where somebody can be paid, or why the visitor can't pay them. */
export function useZapRecipient(pubkey: string | undefined, isPrivate = false): ZapRecipient {
  const visitor = useActivePubkey();
  const profile = useProfile(pubkey);
  const refusal = pubkey === undefined ? undefined : zapRefusal(visitor, pubkey, isPrivate);
  const isWanted = pubkey !== undefined && profile === undefined && refusal === undefined;
  const reading = use$(() => (isWanted ? searchProfile(pubkey) : undefined), [isWanted, pubkey]);
  const address = lightningAddressOf(profile);
  if (pubkey === undefined || refusal || address !== undefined) return { address, refusal };
  // Before the search first emits, it counts as loading. A profile that is there but names no
  // address gives "no-address" at once.
  return { address, refusal: whyNoAddress(isWanted ? (reading ?? "loading") : "read") };
}

function whyNoAddress(profile: Reading): ZapRefusal | undefined {
  if (profile === "loading") return undefined;
  return profile === "read" ? "no-address" : "unread-profile";
}
