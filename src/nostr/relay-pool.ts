import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import { Relay, RelayLiveness, RelayPool } from "applesauce-relay";
import { validateEvent } from "nostr-tools/pure";
import {
  defer,
  filter,
  from,
  fromEvent,
  ignoreElements,
  isObservable,
  map,
  merge,
  mergeMap,
  mergeWith,
  NEVER,
  Observable,
  type Subscription,
  share,
  switchMap,
  take,
  takeUntil,
  tap,
  timer,
} from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { isWebSocketUrl, normalizeRelayUrl } from "@/lib/relay-url";
import { storedDeletionsAwaited } from "./event-store";
import { markIfPrivate } from "./private-event-marking";
import { appResumeSignal } from "./subscriptions/app-resume-signal";

const RELAY_RECONNECT_DELAYS_MS = [1000, 2000, 4000, 30_000, 60_000, 120_000, 300_000, 600_000, 1_200_000];
const RELAY_RECONNECT_MAX_DELAY_MS = 1_800_000;

export function relayReconnectDelay(attempt: number): number {
  return RELAY_RECONNECT_DELAYS_MS[Math.max(attempt, 1) - 1] ?? RELAY_RECONNECT_MAX_DELAY_MS;
}

/** The device has a network again: waiting out a long delay would only keep the person waiting. */
const backOnline$: Observable<unknown> = typeof window === "undefined" ? NEVER : fromEvent(window, "online");

/** After an absence relays are asked anew at once: one that has said nothing by then isn't there any more. */
const SIGN_OF_LIFE_WITHIN_MS = 10_000;

export class ClientRelay extends Relay {
  constructor(...args: ConstructorParameters<typeof Relay>) {
    super(...args);
    this.reconnectTimer = (_error, attempts) =>
      merge(timer(relayReconnectDelay(attempts)), backOnline$).pipe(
        take(1),
        map(() => 0),
      );
    // When a relay ends the connection in good order, the toolkit goes on watching the old one: messages and
    // challenges of the next would go unseen while anything still waits on this relay.
    const restart$ = this.close$.pipe(
      filter((event) => event.wasClean),
      tap((event) => this.startReconnectTimer(event)),
      ignoreElements(),
    );
    // While the device slept the connection may have died, which browsers notice a quarter of an hour later.
    const silence$ = appResumeSignal.pipe(
      switchMap(() => timer(SIGN_OF_LIFE_WITHIN_MS).pipe(takeUntil(this.message$))),
    );
    this.internalSubscriptions.add(silence$.subscribe(() => this.endConnection()));
    this.watchTower = merge(this.watchTower, restart$).pipe(share());
  }

  /** Opens the connection, for a question that is about to come. */
  connect(): void {
    this.watchTower.subscribe().unsubscribe(); // it stays open for a while
  }

  /** Tells everyone that the connection is lost before the browser does, which won't tell it again. The next one is new. */
  endConnection(): void {
    // biome-ignore lint/complexity/useLiteralKeys: private, yet the toolkit would go on using a socket that is dead
    const socket = this.socket["_socket"];
    if (!socket || !this.connected) return;
    const tellLoss = socket.onclose;
    socket.onclose = null;
    socket.onerror = null;
    socket.close();
    tellLoss?.call(socket, new CloseEvent("close"));
  }

  /**
   * Where nothing at all has come since the event was sent, the connection has died: the next try has a new one. One that
   * was only being made then is slow, and so would the next one be.
   */
  override event(...args: Parameters<Relay["event"]>): ReturnType<Relay["event"]> {
    return defer(() => {
      const [sentAt, wasOpen] = [Date.now(), this.connected];
      return super.event(...args).pipe(
        tap(({ ok, message }) => {
          const isSilent = !ok && message === "Timeout" && this.lastMessageAt < sentAt;
          if (isSilent && wasOpen) this.endConnection();
        }),
      );
    });
  }

  /** Somebody is waiting for this relay: tries to connect now, not when the next attempt would be due. */
  connectNow(): void {
    if (this.ready) return;
    this.reconnectSubscription?.unsubscribe();
    this._ready$.next(true);
  }

  /**
   * Publishing does not wait for authentication as the toolkit would, without end on relays that are never
   * answered: whoever publishes hears "auth-required" and decides.
   */
  protected override waitForAuth<T>(
    requireAuth: Observable<boolean>,
    observable: Observable<T>,
  ): Observable<T> {
    return requireAuth === this.authRequiredForPublish$
      ? observable
      : super.waitForAuth(requireAuth, observable);
  }

  /**
   * Every event received comes through here. What has not even the form of one is dropped: it would throw wherever its
   * tags are read. The others are marked before anyone sees them, since the event store writes whatever is not private
   * to the device. From private relays only answers count: with public events that nobody asked for, a
   * stranger's relay would make those count as private.
   */
  override req(...args: Parameters<Relay["req"]>): ReturnType<Relay["req"]> {
    let asked: Filter[] = [];
    const answers = super.req(...args).pipe(
      filter((message) => {
        if (message.type === "OPEN") asked = message.filters;
        if (message.type !== "EVENT") return true;
        const { event } = message;
        return validateEvent(event) && (!isPrivateRelay(this.url) || matchFilters(asked, event));
      }),
      tap((message) => {
        if (message.type === "EVENT") markIfPrivate(message.event, this.url);
      }),
    );
    const awaited = storedDeletionsAwaited();
    return awaited ? from(awaited).pipe(switchMap(() => answers)) : answers;
  }
}

/** Knows each relay by the normal form of its address, whatever form callers use. */
export class ClientRelayPool extends RelayPool {
  override relay(address: string): ClientRelay {
    const url = normalizeRelayUrl(address);
    const known = this.relays.get(url);
    if (known instanceof ClientRelay) return known;
    const relay = new ClientRelay(url, this.options);
    this.relays.set(url, relay);
    this.relays$.next(this.relays);
    this.add$.next(relay);
    return relay;
  }

  /** Somebody is waiting for these relays. */
  connectNow(relays: Iterable<string>): void {
    for (const relay of relays) this.relay(relay).connectNow();
  }

  /** Addresses that no socket can be opened to are left out: announcements hold whatever people typed. */
  override group(...[relays, ignoreOffline]: Parameters<RelayPool["group"]>): ReturnType<RelayPool["group"]> {
    const connectable = isObservable(relays)
      ? relays.pipe(map((urls) => urls.filter(isWebSocketUrl)))
      : relays.filter(isWebSocketUrl);
    return super.group(connectable, ignoreOffline);
  }

  override remove(relay: string | Relay, close?: boolean): void {
    super.remove(typeof relay === "string" ? normalizeRelayUrl(relay) : relay, close);
  }
}

export const relayPool = new ClientRelayPool();
export const relayLiveness = new RelayLiveness();

/** Runs `follow` for every relay of the pool, now and to come, until the relay leaves it. */
export function followRelays(pool: RelayPool, follow: (relay: Relay) => Subscription): Subscription {
  return from([...pool.relays.values()])
    .pipe(
      mergeWith(pool.add$),
      mergeMap((relay) => {
        const removed$ = pool.remove$.pipe(filter((other) => other === relay));
        return new Observable<never>(() => follow(relay)).pipe(takeUntil(removed$));
      }),
    )
    .subscribe();
}

/** Starts judging the health of every relay the pool connects to. */
export function startRelayLiveness(): void {
  followRelays(relayPool, ({ url, open$, close$ }) => {
    const opened = open$.subscribe(() => {
      // The tracker gives a relay up for good after some failures, as when the device was offline for a while.
      if (relayLiveness.getState(url)?.state === "dead") relayLiveness.reset(url);
      relayLiveness.recordSuccess(url);
    });
    opened.add(
      close$.pipe(filter((event) => !event.wasClean)).subscribe(() => relayLiveness.recordFailure(url)),
    );
    return opened;
  });
}
