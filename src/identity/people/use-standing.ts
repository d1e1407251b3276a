import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { filter, merge, scan } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { calmly } from "@/lib/calmly";
import { eventStore } from "@/nostr/event-store";
import { useActivePubkey } from "../accounts/use-signer-account";
import { confirmedAddress } from "../names/confirmed-address";
import { dnsIdentityLoader } from "../names/nip05-loader";
import { useFollows } from "./follow-checks";

/** A number that grows as more addresses may have turned out to be somebody's. */
function useConfirmations(): number {
  const count = use$(() => {
    const profiles$ = eventStore.insert$.pipe(filter(({ kind }) => kind === PROFILE_KIND));
    return merge(profiles$, dnsIdentityLoader.answered$).pipe(
      calmly(200),
      scan((changes) => changes + 1, 0),
    );
  }, []);
  return count ?? 0;
}

/** 0 for people whom one follows, and oneself; 1 for those with a confirmed address; 2 for everybody else. */
export type Standing = 0 | 1 | 2;

/** Puts those first who are sooner meant, where names alone don't tell people from their copies. */
export function useStanding(): (pubkey: string) => Standing {
  const self = useActivePubkey();
  const { gitFollows, socialFollows } = useFollows();
  const confirmations = useConfirmations();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another function tells that the answers may differ
  return useMemo(
    () => (pubkey) => {
      if (pubkey === self || gitFollows.has(pubkey) || socialFollows.has(pubkey)) return 0;
      const event = eventStore.getReplaceable(PROFILE_KIND, pubkey);
      return confirmedAddress(pubkey, event && readProfile(event)) ? 1 : 2;
    },
    [self, gitFollows, socialFollows, confirmations],
  );
}
