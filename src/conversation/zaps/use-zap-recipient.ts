import { useEffect, useState } from "react";
import { PROFILE_KIND } from "@/events/event-kinds";
import { lightningAddressOf } from "@/events/profile";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useProfile } from "@/identity/people/use-profile";
import { eventStore } from "@/nostr/event-store";
import { quickAddressLoader } from "@/nostr/loaders/event-loaders";
import { type ZapRefusal, zapRefusal } from "./zap-recipient";

interface ZapRecipient {
  /** Undefined where there is none, and as long as it is being looked for. */
  readonly address: string | undefined;
  readonly refusal: ZapRefusal | undefined;
}

/** Where somebody can be paid, or why the visitor can't pay them. */
export function useZapRecipient(pubkey: string | undefined, isPrivate = false): ZapRecipient {
  const visitor = useActivePubkey();
  const profile = useProfile(pubkey);
  const [searched, setSearched] = useState<string>();
  useEffect(() => {
    if (pubkey === undefined || eventStore.getReplaceable(PROFILE_KIND, pubkey)) return;
    const search = quickAddressLoader({ kind: PROFILE_KIND, pubkey }).subscribe({
      complete: () => setSearched(pubkey),
    });
    return () => search.unsubscribe();
  }, [pubkey]);
  const address = lightningAddressOf(profile);
  const isSearching = profile === undefined && searched !== pubkey;
  const refusal =
    pubkey === undefined
      ? undefined
      : zapRefusal(visitor, pubkey, isSearching || address !== undefined, isPrivate);
  return { address, refusal };
}
