import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { defer, EMPTY, Observable, of, repeat, tap } from "rxjs";
import { GIT_ROOT_KINDS } from "@/events/event-kinds";
import { getItemRepoCoordinates } from "@/events/items/item-readers";
import { relayPool } from "./relay-pool";
import { OlderPages } from "./subscriptions/older-pages";
import { resilientSingleRelayRequest } from "./subscriptions/relay-query";

/** Most relays give some hundred events for a request, so from this many on the rest may have been left out. */
const MAYBE_NOT_ALL = 100;
const PAGE_SIZE = 500;
/** How long after an answer's last event it counts as over. */
const QUIET_MS = 1000;

interface Answer {
  count: number;
  readonly pages: OlderPages;
  /** None once the answer is over: what still comes is new. */
  timer: ReturnType<typeof setTimeout> | undefined;
}

/**
 * Adds to a live query for the items of repositories what relays left out of their first answers, which begin with the
 * newest. The coordinates may grow while it runs.
 */
export function withOlderItems(
  events$: Observable<NostrEvent>,
  coordinates: ReadonlySet<string>,
): Observable<NostrEvent> {
  return new Observable((subscriber) => {
    const answers = new Map<string, Answer>();

    function note(event: NostrEvent, relay: string, coordinate: string) {
      const key = `${relay} ${coordinate}`;
      const known = answers.get(key);
      if (known && !known.timer) return;
      const answer = known ?? {
        count: 0,
        pages: new OlderPages([{ kinds: GIT_ROOT_KINDS, "#a": [coordinate] }]),
        timer: undefined,
      };
      answers.set(key, answer);
      answer.count++;
      answer.pages.see(event);
      clearTimeout(answer.timer);
      answer.timer = setTimeout(() => {
        answer.timer = undefined;
        if (answer.count < MAYBE_NOT_ALL) return;
        subscriber.add(loadAll(relay, answer.pages).subscribe((older) => subscriber.next(older)));
      }, QUIET_MS);
    }

    subscriber.add(() => {
      for (const { timer } of answers.values()) clearTimeout(timer);
    });
    subscriber.add(
      events$
        .pipe(
          tap((event) => {
            if (!GIT_ROOT_KINDS.includes(event.kind)) return;
            for (const coordinate of getItemRepoCoordinates(event)) {
              if (!coordinates.has(coordinate)) continue;
              for (const relay of getSeenRelays(event) ?? []) note(event, relay, coordinate);
            }
          }),
        )
        .subscribe(subscriber),
    );
  });
}

function loadAll(relay: string, pages: OlderPages): Observable<NostrEvent> {
  let received = 0;
  const nextPage = defer(() => {
    received = 0;
    return pages.load(PAGE_SIZE, (filters) => resilientSingleRelayRequest(relayPool, relay, filters));
  });
  return nextPage.pipe(
    tap(() => received++),
    repeat({ delay: () => (received > 0 ? of("next page") : EMPTY) }),
  );
}
