import { AuthRequiredError, RelayClosedError, type RelayPool } from "applesauce-relay";
import {
  asapScheduler,
  defer,
  filter,
  merge,
  type Observable,
  of,
  subscribeOn,
  switchMap,
  take,
  timer,
} from "rxjs";
import { normalizeRelayUrl } from "@/lib/relay-url";
import type { Refusal, RelayState } from "./relay-progress";

/** The wait before a retry: milliseconds, or a function of the failure and its number in a row. */
export type RetryDelay = number | ((error: unknown, attempt: number) => Observable<unknown>);

/** The connection to a relay broke, or couldn't be made. */
export class TransportError extends Error {
  override name = "TransportError";
  constructor(relayUrl: string) {
    super(`transport failure on ${relayUrl}`);
  }
}

/** The relay ended a live subscription without saying why, or shut down in good order. */
export class ClosedByRelayError extends Error {
  override name = "ClosedByRelayError";
  constructor(relayUrl: string) {
    super(`${relayUrl} closed the subscription`);
  }
}

const PERMANENT_CLOSE_REASONS: ReadonlySet<string> = new Set([
  "restricted",
  "blocked",
  "pow",
  "mute",
  "unsupported",
  "invalid",
]);

function closePrefix(error: unknown): string | undefined {
  if (!(error instanceof RelayClosedError) || error instanceof AuthRequiredError) return undefined;
  return error.reason.split(":", 1)[0]?.trim();
}

/** A refusal that asking again won't change. */
export function isPermanentClose(error: unknown): boolean {
  return PERMANENT_CLOSE_REASONS.has(closePrefix(error) ?? "");
}

function isRateLimitedClose(error: unknown): boolean {
  return closePrefix(error) === "rate-limited";
}

/** How a relay stands to a question that failed. */
export function stateAfter(error: unknown): RelayState {
  return error instanceof TransportError
    ? { state: "lost" }
    : { state: "refused", refusal: refusalIn(error) };
}

function refusalIn(error: unknown): Refusal {
  if (error instanceof AuthRequiredError) return "auth";
  if (isPermanentClose(error)) return "permanent";
  if (isRateLimitedClose(error)) return "rate-limited";
  return error instanceof RelayClosedError || error instanceof ClosedByRelayError ? "closed" : "error";
}

/** Tells of a refusal that no retry will change; nothing for any other failure. */
export function finalRefusal(error: unknown, relayUrl: string): string | undefined {
  if (error instanceof AuthRequiredError) return `auth-required on ${relayUrl}`;
  return isPermanentClose(error) ? `permanent error on ${relayUrl} (${closePrefix(error)})` : undefined;
}

/** How many retries a relay gets that hasn't answered yet. */
export const DEFAULT_RETRY_COUNT = 3;

const MAX_RETRY_DELAY_MS = 300_000;

export function defaultRetryDelay(_error: unknown, attempt: number): Observable<unknown> {
  return timer(Math.min(1000 * 2 ** (attempt - 1), MAX_RETRY_DELAY_MS));
}

const MAX_RATE_LIMIT_BACKOFF_MS = 1_800_000;

/** How long to leave a relay alone that complained of too many requests; spread, so that not all return at once. */
function rateLimitBackoff(attempt: number): number {
  return Math.min((60_000 + Math.random() * 30_000) * 2 ** (attempt - 1), MAX_RATE_LIMIT_BACKOFF_MS);
}

/** Until when each relay wants to be left alone; one table, since a relay counts all requests together. */
const cooldowns = new Map<string, number>();

function markRelayRateLimited(relayUrl: string, until: number): void {
  const relay = normalizeRelayUrl(relayUrl);
  if (until > (cooldowns.get(relay) ?? 0)) cooldowns.set(relay, until);
}

export function rateLimitCooldownRemaining(relayUrl: string): number {
  return Math.max(0, (cooldowns.get(normalizeRelayUrl(relayUrl)) ?? 0) - Date.now());
}

/** Emits once the relay may be asked again after it complained of too many requests. */
export function cooledDown(url: string): Observable<unknown> {
  return defer(() => {
    const remaining = rateLimitCooldownRemaining(url);
    return remaining > 0 ? timer(remaining) : of(0);
  });
}

/** Emits when it's time to ask again after a failure; `attempt` is its number in a row. */
export function timeToRetry(
  pool: RelayPool,
  url: string,
  error: unknown,
  attempt: number,
  retryDelay: RetryDelay,
): Observable<unknown> {
  if (isRateLimitedClose(error)) {
    const backoff = rateLimitBackoff(attempt);
    markRelayRateLimited(url, Date.now() + backoff);
    return timer(backoff);
  }
  const pause = defer(() =>
    typeof retryDelay === "number" ? timer(retryDelay) : retryDelay(error, attempt),
  );
  return error instanceof TransportError ? connectionReopened(pool, url).pipe(switchMap(() => pause)) : pause;
}

/** Emits when the relay's connection opens again, and keeps the relay trying until then. */
function connectionReopened(pool: RelayPool, url: string): Observable<unknown> {
  return defer(() => {
    const relay = pool.relay(url);
    const replaced = pool.remove$.pipe(filter((removed) => removed === relay));
    // biome-ignore lint/complexity/useLiteralKeys: protected, yet the only way to connect without sending a REQ
    return merge(relay.open$, replaced, relay["watchTower"]);
    // Not in the turn in which the connection broke: the relay hasn't yet taken note of that itself.
  }).pipe(subscribeOn(asapScheduler), take(1));
}
