import type { IAccount } from "applesauce-accounts";
import { PasswordAccount, PrivateKeyAccount } from "applesauce-accounts/accounts";
import { nsecEncode } from "nostr-tools/nip19";
import { privateDraftTitles } from "@/conversation/drafts/draft-store";
import { accounts } from "@/identity/accounts/accounts";
import type { WrittenKey } from "@/identity/sign-in/key-copies";

/** What lies only on this device, and goes when an account logs out. */
export interface LogOutLosses {
  readonly account: IAccount;
  readonly key: WrittenKey | undefined;
  /** How the unsent texts for private repositories begin. */
  readonly texts: readonly string[];
}

/** Undefined for an account that can come back to all it had. */
export function lossesOnLogOut(account: IAccount): LogOutLosses | undefined {
  const { pubkey } = account;
  const text = keyTextOf(account);
  const staysSignedIn = accounts.getAccountsForPubkey(pubkey).length > 1;
  const texts = staysSignedIn ? [] : privateDraftTitles(pubkey);
  if (!text && texts.length === 0) return undefined;
  return { account, key: text ? { text, pubkey } : undefined, texts };
}

function keyTextOf(account: IAccount): string | undefined {
  if (account instanceof PrivateKeyAccount) return nsecEncode(account.signer.key);
  if (account instanceof PasswordAccount) return account.signer.ncryptsec;
  return undefined;
}
