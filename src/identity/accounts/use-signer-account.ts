import { use$ } from "applesauce-react/hooks/use-$";
import type { ISigner } from "applesauce-signers";
import { useMemo } from "react";
import { accounts } from "./accounts";

export interface SignerAccount {
  pubkey: string;
  signer: ISigner;
}

export function useActivePubkey(): string | undefined {
  return use$(accounts.active$)?.pubkey;
}

/** Who signs, or nothing when nobody is signed in. */
export function useSignerAccount(): SignerAccount | undefined {
  const account = use$(accounts.active$);
  // The account itself signs: it queues its requests and refuses a signer that has changed hands.
  return useMemo(() => account && { pubkey: account.pubkey, signer: account }, [account]);
}
