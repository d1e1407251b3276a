import type { EventStore } from "applesauce-core/event-store";
import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import type { Relay } from "applesauce-relay";
import { makeAuthEvent } from "nostr-tools/nip42";
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  from,
  map,
  merge,
  type Observable,
  of,
  type Subscription,
  startWith,
  switchMap,
  tap,
} from "rxjs";
import { getPrivateRelayEntry, privateRegistryVersion } from "@/device/private-repository-registry";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { type ClientRelayPool, followRelays } from "./relay-pool";

export interface RelayAccount {
  id: string;
  pubkey: string;
  signEvent(template: EventTemplate): Promise<NostrEvent> | NostrEvent;
}

/**
 * How it stands with answering a relay's challenge: "none": the active account won't answer it; "pending": it
 * will, and the challenge, the signer or the relay's word is still awaited; "accepted" and "failed": how the
 * answer on this connection ended.
 */
export type AuthenticationState = "none" | "pending" | "accepted" | "failed";

/** Long enough for a person to allow the signature in another app. */
export const LONGEST_AUTHENTICATION_MS = 60_000;

const states = new WeakMap<Relay, BehaviorSubject<AuthenticationState>>();

function stateOf(relay: Relay): BehaviorSubject<AuthenticationState> {
  const known = states.get(relay);
  if (known) return known;
  const state = new BehaviorSubject<AuthenticationState>("none");
  states.set(relay, state);
  return state;
}

export function watchAuthentication(relay: Relay): Observable<AuthenticationState> {
  return stateOf(relay).pipe(distinctUntilChanged());
}

/** Who answers a relay: the account, and its private session where the relay holds its private repositories. */
interface Answerer {
  account: RelayAccount;
  privateGeneration: number | undefined;
}

function sameAnswerer(a: Answerer | undefined, b: Answerer | undefined): boolean {
  return a?.account === b?.account && a?.privateGeneration === b?.privateGeneration;
}

/**
 * Answers the challenges of the relays that the active account keeps private repositories on or names in its
 * own relay list, and of no others. A challenge that came before the account or its list was known is answered
 * as soon as they are.
 */
export function authenticateRelays(
  pool: ClientRelayPool,
  store: EventStore,
  activeAccount$: Observable<RelayAccount | undefined>,
): Subscription {
  const account$ = new BehaviorSubject<{ account: RelayAccount; listed: Set<string> } | undefined>(undefined);
  const subscriptions = activeAccount$
    .pipe(
      switchMap((account) =>
        account
          ? store
              .timeline({ kinds: [RELAY_LIST_KIND], authors: [account.pubkey] }) // asks no relay for the list
              .pipe(map(([relayList]) => ({ account, listed: listedRelays(relayList) })))
          : of(undefined),
      ),
    )
    .subscribe(account$);

  function answererFor(relay: Relay): Answerer | undefined {
    if (!account$.value) return undefined;
    const { account, listed } = account$.value;
    const entry = getPrivateRelayEntry(relay.url);
    if (entry?.accountId === account.id && entry.pubkey === account.pubkey) {
      return { account, privateGeneration: entry.generation };
    }
    return listed.has(relay.url) ? { account, privateGeneration: undefined } : undefined;
  }

  async function answer(relay: Relay, challenge: string, answerer: Answerer): Promise<AuthenticationState> {
    const isPrivate = answerer.privateGeneration !== undefined;
    /** The account may change while its signer is asked: its private relays must not stay connected then. */
    const stillAnswers = () => {
      if (sameAnswerer(answerer, answererFor(relay))) return true;
      if (isPrivate) pool.remove(relay);
      return false;
    };
    try {
      const event = await answerer.account.signEvent(makeAuthEvent(relay.url, challenge));
      // A new connection has a challenge of its own, which is answered by itself.
      if (!stillAnswers() || relay.challenge !== challenge) return "failed";
      const { ok, message } = await relay.auth(event);
      if (!stillAnswers()) return "failed";
      if (!ok) throw new Error(message ?? "The relay refused the answer");
      return "accepted";
    } catch (error) {
      const kind = isPrivate ? "Private relay auth" : "NIP-42 auth";
      console.warn(`[auth] ${kind} failed for ${relay.url}:`, error);
      return "failed";
    }
  }

  function follow(relay: Relay): Subscription {
    const answerer$ = merge(account$, privateRegistryVersion).pipe(
      map(() => answererFor(relay)),
      distinctUntilChanged(sameAnswerer),
      // The relay would know whoever comes next as the one who has signed in.
      tap((answerer) => {
        const signedInAs = relay.authentication?.pubkey;
        if (signedInAs && signedInAs !== answerer?.account.pubkey) pool.relay(relay.url).endConnection();
      }),
    );
    return combineLatest([relay.challenge$.pipe(distinctUntilChanged()), answerer$])
      .pipe(
        switchMap(([challenge, answerer]): Observable<AuthenticationState> => {
          if (!answerer) return of("none");
          if (challenge === null) return of("pending");
          return from(answer(relay, challenge, answerer)).pipe(startWith("pending" as const));
        }),
      )
      .subscribe((state) => stateOf(relay).next(state));
  }

  subscriptions.add(followRelays(pool, follow));
  return subscriptions;
}

function listedRelays(relayList: NostrEvent | undefined): Set<string> {
  if (!relayList) return new Set();
  const { inboxes, outboxes } = readMailboxes(relayList);
  return new Set([...inboxes, ...outboxes]);
}
