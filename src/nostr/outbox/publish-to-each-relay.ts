import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  catchError,
  defaultIfEmpty,
  defer,
  filter,
  finalize,
  firstValueFrom,
  map,
  type Observable,
  of,
  retry,
  switchMap,
  take,
  throwError,
  timeout,
  timer,
} from "rxjs";
import { isWebSocketUrl } from "@/lib/relay-url";
import { LONGEST_AUTHENTICATION_MS, watchAuthentication } from "../relay-authentication";
import { ClientRelay, relayPool } from "../relay-pool";
import { isAcceptedRelayResponse } from "./publish-failure";

/** What one relay said to an event. */
export interface RelayAnswer {
  from: string;
  ok: boolean;
  message?: string;
  /** Set when it said nothing: it took too long, or could not be reached. */
  failure?: "timeout" | "transport";
}

/** What relays say is stored for days, and shown to people. */
const LONGEST_MESSAGE = 300;

/**
 * Sends the event to one relay and gives its answer, once; never fails. Connects when necessary, and proves who
 * is publishing where the relay asks for it and the account answers that relay. What is anonymous goes over a
 * connection of its own, on which the relay hears nothing else.
 */
export function sendToRelay(
  relayUrl: string,
  event: NostrEvent,
  { isAnonymous = false } = {},
): Observable<RelayAnswer> {
  const unreached = (message: string): RelayAnswer => ({
    from: relayUrl,
    ok: false,
    message,
    failure: "transport",
  });
  if (!isWebSocketUrl(relayUrl)) return of(unreached("This is no relay address"));

  const relay = isAnonymous ? new ClientRelay(relayUrl) : relayPool.relay(relayUrl);
  const answer$ = defer(() => {
    relay.connectNow();
    return relay.event(event);
  }).pipe(
    map(({ ok, message }): RelayAnswer => {
      const answer = { from: relayUrl, ok, message: message?.slice(0, LONGEST_MESSAGE) };
      return !ok && message === "Timeout" ? { ...answer, failure: "timeout" } : answer;
    }),
    // Browsers don't say why a connection failed.
    catchError(() => of(unreached("WebSocket connection failed"))),
    defaultIfEmpty(unreached("WebSocket connection closed by the relay")),
    take(1),
  );
  return answer$.pipe(
    switchMap((answer) => {
      if (answer.ok || !answer.message?.startsWith("auth-required:")) return of(answer);
      return watchAuthentication(relay).pipe(
        filter((state) => state !== "pending"),
        timeout({ first: LONGEST_AUTHENTICATION_MS, with: () => of("failed" as const) }),
        take(1),
        switchMap((state) => (state === "accepted" ? answer$ : of(answer))),
      );
    }),
    finalize(() => isAnonymous && relay.close()),
  );
}

const LOST_CONNECTION_RETRIES = 3;

/**
 * Publishes to all relays at once and gives each one's answer, in their order. Lost connections are retried: a relay may
 * have taken the event before, and refuse it as known the second time, which counts as taken.
 */
export function publishToEachRelay(event: NostrEvent, relayUrls: readonly string[]): Promise<RelayAnswer[]> {
  return Promise.all(
    relayUrls.map((url) =>
      firstValueFrom(
        defer(() => sendToRelay(url, event)).pipe(
          switchMap((answer) => (answer.failure === "transport" ? throwError(() => answer) : of(answer))),
          retry({ count: LOST_CONNECTION_RETRIES, delay: (_, attempt) => timer(attempt * 1000) }),
          catchError((answer: RelayAnswer) => of(answer)),
          map((answer) => ({ ...answer, ok: isAcceptedRelayResponse(answer) })),
        ),
      ),
    ),
  );
}

/** Gives every relay's answer; the caller judges them. */
export async function publishStateToGraspRelays(
  stateEvent: NostrEvent,
  relayUrls: readonly string[],
): Promise<RelayAnswer[]> {
  if (relayUrls.length === 0) throw new Error("No Grasp relay URLs available");
  return publishToEachRelay(stateEvent, relayUrls);
}

/** How much longer the others may take once one relay has the event. */
const STRAGGLERS_MS = 2000;

/** Fails when not one relay takes the event. */
export async function publishToGraspRelays(
  event: NostrEvent,
  relayUrls: readonly string[],
  signal?: AbortSignal,
): Promise<void> {
  if (relayUrls.length === 0) throw new Error("No Grasp relay URLs provided");
  const sending = relayUrls.map((url) => publishToEachRelay(event, [url]));
  const all = Promise.all(sending);
  const isTaken = Promise.any(
    sending.map(async (sent) => {
      if (!(await sent).some(({ ok }) => ok)) throw new Error("refused");
    }),
  ).then(
    () => true,
    () => false,
  );
  if (await isTaken) await Promise.race([all, firstValueFrom(timer(STRAGGLERS_MS))]);
  if (signal?.aborted || (await isTaken)) return;
  const reasons = (await all).flat().map(({ from, message }) => `${from}: ${message || "rejected"}`);
  throw new Error(`All Grasp relays rejected the event: ${reasons.join("; ")}`);
}
