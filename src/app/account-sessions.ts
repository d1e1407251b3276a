import type { IAccount } from "applesauce-accounts";
import {
  asapScheduler,
  distinctUntilChanged,
  EMPTY,
  map,
  Observable,
  observeOn,
  of,
  pairwise,
  switchMap,
} from "rxjs";
import { forgetAccountData } from "@/device/account-data";
import { startPrivateGitRelayListSession } from "@/git/access/private-relay-session";
import { accounts } from "@/identity/accounts/accounts";
import { clearNwcConnection } from "@/identity/wallet/stored-wallet";
import { pageDrawn } from "@/lib/page-drawn";
import { sameStringList } from "@/lib/sets";
import { watchListedOutboxes } from "@/nostr/loaders/find-mailboxes";
import { outboxStore } from "@/nostr/outbox/outbox";
import { watchOutboxesForReResolution } from "@/nostr/outbox/resolve-relay-group";
import { startUserIdentitySubscription } from "@/nostr/read-before-write/own-lists-subscription";
// Loaded with the start, since they keep something by account and have to forget it on whichever page somebody logs out.
import "@/conversation/drafts/draft-store";
import "@/notifications/read-state/forget-notifications";

interface AccountSession {
  account: IAccount;
  outboxes: string[];
}

/** Runs what belongs to the active account, and to it alone: whoever is signed out or switched away from has none. */
export function followActiveAccount(): void {
  const active$ = accounts.active$;

  active$
    .pipe(
      switchMap((account) =>
        account ? new Observable(() => watchOutboxesForReResolution(outboxStore, account.pubkey)) : EMPTY,
      ),
    )
    .subscribe();

  active$
    .pipe(
      switchMap((account) => (account ? sessionsOf(account) : of(undefined))),
      distinctUntilChanged(isSameSession),
      switchMap((session) => (session ? new Observable(() => startSession(session)) : EMPTY)),
    )
    .subscribe();

  active$.subscribe((account) => {
    if (account) finishMoves(account).catch(() => {}); // the next page will
  });

  // A remote signer that is connected anew replaces its account: only a moment later it shows who is really gone.
  accounts.accounts$.pipe(pairwise(), observeOn(asapScheduler)).subscribe(([before]) => {
    const gone = before.filter(({ pubkey }) => !accounts.getAccountForPubkey(pubkey));
    for (const { pubkey } of gone) forgetAccountData(pubkey);
    // The wallet is the device's, and would pay for whoever signs in next.
    if (gone.length > 0 && accounts.accounts.length === 0) clearNwcConnection().catch(() => {}); // who blocks storage has none
  });
}

/** Whoever changed relays, and closed the page at once, left something behind. */
async function finishMoves({ pubkey }: IAccount): Promise<void> {
  await pageDrawn();
  const { bringRest } = await import("@/nostr/moving/bring-along");
  await bringRest(pubkey);
}

/** Begins without relays of its own; begins anew as soon as the account's relay list is known, or names others. */
function sessionsOf(account: IAccount): Observable<AccountSession> {
  return watchListedOutboxes(account.pubkey).pipe(map((outboxes) => ({ account, outboxes })));
}

function isSameSession(a: AccountSession | undefined, b: AccountSession | undefined): boolean {
  return a?.account.id === b?.account.id && sameStringList(a?.outboxes ?? [], b?.outboxes ?? []);
}

/** Returns what ends it. */
function startSession({ account, outboxes }: AccountSession): () => void {
  const stopLists = startUserIdentitySubscription(account.pubkey, outboxes);
  const stopPrivateAccess = startPrivateGitRelayListSession(account, outboxes);
  return () => {
    stopPrivateAccess();
    stopLists();
  };
}
