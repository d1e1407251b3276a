import {
  delay,
  distinctUntilChanged,
  filter,
  map,
  merge,
  type Observable,
  Subject,
  startWith,
  switchMap,
  take,
} from "rxjs";
import { normalizeRelayUrl } from "@/lib/relay-url";

// What relays have told to a question, in one word for each. Whether there is nothing, or nothing is known yet, follows
// from that alone.

/** Why a relay doesn't answer a question. After "closed" and "error" it is soon asked again. */
export type Refusal = "auth" | "permanent" | "rate-limited" | "closed" | "error";

/**
 * How a relay stands to a question now: "told" as long as it has told all that it holds and passes on what is new,
 * "lost" while the connection is broken.
 */
export type RelayState =
  | { readonly state: "asking" | "told" | "silent" | "lost" }
  | { readonly state: "refused"; readonly refusal: Refusal };

export type OneRelayProgress = RelayState & {
  /** What it has told at any time: a relay that is lost, or asked again, has still told. */
  readonly told: "nothing" | "a part" | "all";
  /** It has neither told nor failed so far, nor had its time. Nobody waits a second time for the same relay. */
  readonly isAwaited: boolean;
};

/** By address in normal form. */
export type ProgressByRelay = ReadonlyMap<string, OneRelayProgress>;

/** How long a relay may stay silent before people go on without it. What it tells later counts all the same. */
export const PATIENCE_MS = 5000;

/** What can be said of all relays together. Only of what was "read" is it certain that there is no more. */
export type Reading = "loading" | "read" | "partly" | "unread";

export function readingOf(relays: Iterable<OneRelayProgress>): Reading {
  const all = [...relays];
  if (all.some(({ isAwaited }) => isAwaited)) return "loading";
  const complete = all.filter(({ told }) => told === "all").length;
  if (complete === 0) return "unread";
  return complete === all.length ? "read" : "partly";
}

/** One word for what is read in several places. */
export function combineReadings(readings: readonly Reading[]): Reading {
  if (readings.includes("loading")) return "loading";
  if (readings.every((reading) => reading === "read")) return "read";
  return readings.every((reading) => reading === "unread") ? "unread" : "partly";
}

/** Some relay that was asked has not told, or there was none to ask: there may be more than is known. */
export function mayLackSome(reading: Reading): boolean {
  return reading === "partly" || reading === "unread";
}

/** A list as far as it is known. Only an empty one means that there is nothing. */
export type ListReading<Item> = readonly Item[] | Exclude<Reading, "read">;

/** What is at hand shows in any case. That there is nothing is only known once all have told. */
export function whatIsKnown<Item>(items: readonly Item[] | undefined, reading: Reading): ListReading<Item> {
  if (items?.length) return items;
  return reading === "read" ? (items ?? "loading") : reading;
}

export function knownItems<Item>(list: ListReading<Item>): readonly Item[] | undefined {
  return typeof list === "string" ? undefined : list;
}

const JUST_ASKED: OneRelayProgress = { state: "asking", told: "nothing", isAwaited: true };

/** What each relay has told to one question. The subscriptions that ask report it here. */
export class RelayProgress {
  #relays = new Map<string, OneRelayProgress>();
  #patience = new Map<string, ReturnType<typeof setTimeout>>();
  #changes$ = new Subject<void>();
  #isListed = false;
  #hasEnded = false;

  /** One signal for each change. */
  readonly changes$: Observable<void> = this.#changes$.asObservable();

  /** Subscriptions to several relays list them by themselves. */
  constructor(relays?: readonly string[]) {
    if (relays) this.list(relays);
  }

  /** Nothing of relays that aren't asked. */
  get relays(): ProgressByRelay {
    return this.#relays;
  }

  get(relay: string): OneRelayProgress | undefined {
    return this.#relays.get(normalizeRelayUrl(relay));
  }

  /** All that the relay holds is known, also what is new: enough for a rewrite, which would drop the rest. */
  readonly isUpToDate = (relay: string): boolean => this.get(relay)?.state === "told";

  /** It is worth waiting for the relay to be up to date. */
  readonly mayBeUpToDateSoon = (relay: string): boolean => (this.get(relay)?.state ?? "asking") === "asking";

  get reading(): Reading {
    return this.#isListed ? readingOf(this.#relays.values()) : "loading";
  }

  get hasAnyTold(): boolean {
    return [...this.#relays.values()].some(({ told }) => told === "all");
  }

  /** Which relays are asked from now on, by addresses in normal form. What others have told is forgotten. */
  list(relays: readonly string[]): void {
    if (this.#hasEnded) return;
    for (const relay of [...this.#relays.keys()]) {
      if (relays.includes(relay)) continue;
      this.#relays.delete(relay);
      this.#endPatience(relay);
    }
    for (const relay of relays) {
      if (this.#relays.has(relay)) continue;
      this.#relays.set(relay, JUST_ASKED);
      this.#beginPatience(relay);
    }
    this.#isListed = true;
    this.#changes$.next();
  }

  /** The question is on its way, for the first time or again. */
  asks(relay: string): void {
    if (!this.#patience.has(relay)) this.#beginPatience(relay);
    this.#note(relay, { state: "asking" });
  }

  /** It has told a part, and is asked for the next. */
  tellsPart(relay: string): void {
    this.#beginPatience(relay);
    const told = this.#relays.get(relay)?.told === "all" ? "all" : "a part";
    this.#note(relay, { state: "asking" }, { told });
  }

  tellsAll(relay: string): void {
    this.#endPatience(relay);
    this.#note(relay, { state: "told" }, { told: "all", isAwaited: false });
  }

  fails(relay: string, state: RelayState): void {
    this.#endPatience(relay);
    this.#note(relay, state, { isAwaited: false });
  }

  /** The same when it is asked again within seconds: as long as people have patience, it is worth waiting for. */
  stumbles(relay: string, state: RelayState): void {
    this.#note(relay, state);
  }

  /** Nothing is read any more: what was told may be outdated from now on. */
  end(): void {
    this.list([]);
    this.#hasEnded = true;
    this.#changes$.complete();
  }

  #note(
    relay: string,
    state: RelayState,
    memory: Partial<Pick<OneRelayProgress, "told" | "isAwaited">> = {},
  ) {
    const known = this.#relays.get(relay);
    if (!known) return; // it has left the list
    const { told, isAwaited } = known;
    this.#relays.set(relay, { ...state, told, isAwaited, ...memory });
    this.#changes$.next();
  }

  #beginPatience(relay: string): void {
    this.#endPatience(relay);
    if (!this.#relays.has(relay)) return;
    const end = () => {
      this.#patience.delete(relay);
      const known = this.#relays.get(relay) ?? JUST_ASKED;
      this.#note(relay, known.state === "asking" ? { state: "silent" } : known, { isAwaited: false });
    };
    this.#patience.set(relay, setTimeout(end, PATIENCE_MS));
  }

  #endPatience(relay: string): void {
    clearTimeout(this.#patience.get(relay));
    this.#patience.delete(relay);
  }
}

/** At once, and whenever it has become another. */
export function watchReading(progress: RelayProgress): Observable<Reading> {
  return progress.changes$.pipe(
    startWith(undefined),
    map(() => progress.reading),
    distinctUntilChanged(),
  );
}

/** The same where the first relays that tell are enough: others may be down for good. It is never read "partly". */
export function watchFirstAnswers(progress: RelayProgress): Observable<Reading> {
  return whenAnswered(progress).pipe(
    switchMap(() => progress.changes$.pipe(startWith(undefined))),
    map(() => (progress.hasAnyTold ? "read" : progress.reading)),
    startWith("loading" as const),
    distinctUntilChanged(),
  );
}

/** Emits when it is time to go on: everybody has told or had their time, or the first has told and others are slower. */
export function whenAnswered(progress: RelayProgress, slowerRelaysMs = 200): Observable<unknown> {
  const firstHasTold = progress.changes$.pipe(
    startWith(undefined),
    filter(() => progress.hasAnyTold),
    take(1),
    delay(slowerRelaysMs),
  );
  const nobodyIsAwaited = watchReading(progress).pipe(filter((reading) => reading !== "loading"));
  return merge(firstHasTold, nobodyIsAwaited).pipe(take(1));
}
