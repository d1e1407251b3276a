import { use$ } from "applesauce-react/hooks/use-$";
import type { ISigner } from "applesauce-signers";
import { useMemo, useSyncExternalStore } from "react";
import { accounts } from "./accounts";

export interface SignerAccount {
  pubkey: string;
  signer: ISigner;
}

const watchers = new Set<() => void>();
let isWatching = false;

/** Hundreds of avatars and buttons want to know: they share one subscription. */
function watchActiveAccount(watcher: () => void): () => void {
  watchers.add(watcher);
  if (!isWatching) {
    isWatching = true;
    accounts.active$.subscribe(() => {
      for (const tell of [...watchers]) tell();
    });
  }
  return () => watchers.delete(watcher);
}

const activePubkey = () => accounts.active?.pubkey;

export function useActivePubkey(): string | undefined {
  return useSyncExternalStore(watchActiveAccount, activePubkey);
}

/** Who signs, or nothing when nobody is signed in. */
export function useSignerAccount(): SignerAccount | undefined {
  const account = use$(accounts.active$);
  // The account itself signs: it queues its requests and refuses a signer that has changed hands.
  return useMemo(() => account && { pubkey: account.pubkey, signer: account }, [account]);
}
