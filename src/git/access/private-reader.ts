import { combineLatest, distinctUntilChanged, from, map, type Observable, startWith } from "rxjs";
import { addPrivateHintRelay } from "@/device/private-repository-registry";
import { accounts } from "@/identity/accounts/accounts";
import { accountsRestored } from "@/identity/accounts/saved-accounts";
import { type PrivateGitRelayListState, privateGitRelayListState } from "./private-relay-session";

/** Who is signed in, if anybody, and the relays on which they keep private repositories. */
export interface PrivateReader {
  readonly account: { readonly id: string; readonly pubkey: string } | undefined;
  readonly list: PrivateGitRelayListState;
}

/** Undefined while it isn't known whether somebody is signed in, and until their session has begun. */
export const privateReader$: Observable<PrivateReader | undefined> = combineLatest([
  from(accountsRestored).pipe(
    map(() => true),
    startWith(false),
  ),
  accounts.active$,
  privateGitRelayListState,
]).pipe(
  map(([areAccountsKnown, account, list]) =>
    areAccountsKnown && (!account || list.pubkey === account.pubkey) ? { account, list } : undefined,
  ),
  distinctUntilChanged((a, b) => a?.account === b?.account && a?.list === b?.list),
);

/** Lets the signed-in person's session use private services that are not on their list. */
export function admitPrivateServices({ account, list }: PrivateReader, relays: Iterable<string>): void {
  for (const relay of relays) {
    if (!account || !addPrivateHintRelay(account.id, account.pubkey, list.generation, relay))
      throw new Error("The active account changed during private repository discovery");
  }
}
