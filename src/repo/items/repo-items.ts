/*
 * Loads what relays hold about a repository's items and tells subscribers which issues and pull
 * requests are known so far. The same input feeds two streams: one asks the relays and reports
 * only how far the reading has come, the other draws the lists from the event store, and each
 * value told joins the latest of both. A run belongs to a relay group and is shared by its
 * subscribers; nothing is loaded before the first of them comes.
 */
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  EMPTY,
  ignoreElements,
  map,
  merge,
  type Observable,
  onErrorResumeNextWith,
  ReplaySubject,
  share,
  switchMap,
  timer,
} from "rxjs";
import { type RoleHistory, roleHistoryKey } from "@/events/authority/role-history";
import type { ItemSummary, PatchPrSummary } from "@/events/threads/current-item-state";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { type RepoActivityInput, subscribeRepoActivity } from "@/nostr/repository-activity";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import {
  type ListReading,
  type Reading,
  RelayProgress,
  watchReading,
  whatIsKnown,
} from "@/nostr/subscriptions/relay-progress";
import { IssueListModel, type ListedItems, PrListModel } from "./item-models";

export interface RepoItems {
  readonly issues: ListReading<ItemSummary>;
  readonly prs: ListReading<PatchPrSummary>;
  /** Of the relays that know which items there are. As long as it is "loading", more of them may come. */
  readonly reading: Reading;
  readonly askAgain: () => void;
}

/** Whoever leaves a repository and soon returns finds it as it was, without thousands of events being sent again. */
const KEPT_AFTER_LEAVING_MS = 60_000;

/** One run serves all that a repository page shows. */
interface RepoItemsRun {
  /** What to load, and whose word counts. */
  readonly input$: ReplaySubject<RepoActivityInput>;
  readonly items$: Observable<RepoItems>;
}

/**
 * Held weakly, so that a run doesn't keep alive a relay group that nobody else uses.
 */
const runs = new WeakMap<LiveRelayGroup, RepoItemsRun>();

/**
 * Callers may send an equal input in new objects; without this comparison the list models would be
 * set up again each time.
 */
function sameInput(a: RepoActivityInput, b: RepoActivityInput): boolean {
  return sameStringList(a.coords, b.coords) && sameHistory(a.roleHistory, b.roleHistory);
}

function sameHistory(a: RoleHistory | undefined, b: RoleHistory | undefined): boolean {
  return a === b || roleHistoryKey(a) === roleHistoryKey(b);
}

function createRun(group: LiveRelayGroup, isPrivate: boolean): RepoItemsRun {
  // Remembers the last input: it may come before anyone subscribes, and a new attempt finds it
  // without the caller's help.
  const input$ = new ReplaySubject<RepoActivityInput>(1);
  const inputs$ = input$.pipe(distinctUntilChanged(sameInput));
  const attempts$ = new BehaviorSubject(0);
  const askAgain = () => {
    // Before the next line, because that one starts the new loading at once.
    relayPool.connectNow(group.value);
    attempts$.next(attempts$.value + 1);
  };
  const reading$ = attempts$.pipe(
    switchMap(() => {
      // Each attempt counts afresh, so relays that failed in the last one don't weigh on this one.
      const progress = new RelayProgress();
      const loading = subscribeRepoActivity(inputs$, group, isPrivate, progress).pipe(
        ignoreElements(),
        onErrorResumeNextWith(EMPTY), // what the store holds is shown all the same
      );
      // The loading gives no values of its own, but has to be subscribed to for the progress to
      // move.
      return merge(loading, watchReading(progress));
    }),
  );
  const lists$ = inputs$.pipe(
    switchMap(({ coords, roleHistory }) =>
      combineLatest([
        eventStore.model(IssueListModel, coords, roleHistory),
        eventStore.model(PrListModel, coords, roleHistory),
      ]),
    ),
  );
  const items$ = combineLatest([reading$, lists$]).pipe(
    map(
      ([reading, [issues, prs]]): RepoItems => ({
        issues: listedSoFar(issues, reading),
        prs: listedSoFar(prs, reading),
        reading: issues.isGrowing || prs.isGrowing ? "loading" : reading,
        askAgain,
      }),
    ),
  );
  // Even 0 ms is a timer: whoever unsubscribes and subscribes again in the same turn still finds
  // the run going.
  const keptFor = isPrivate ? 0 : KEPT_AFTER_LEAVING_MS;
  return {
    input$,
    items$: items$.pipe(
      share({ connector: () => new ReplaySubject(1), resetOnRefCountZero: () => timer(keptFor) }),
    ),
  };
}

/**
 * If the relays are "read" but the pull requests still grow, those count as "loading" while the
 * issues already count as "read".
 */
function listedSoFar<Item>({ items, isGrowing }: ListedItems<Item>, reading: Reading): ListReading<Item> {
  return whatIsKnown(items, isGrowing ? "loading" : reading);
}

/**
 * Gives the same run for the same group, which hooks rely on when they name it as a dependency.
 * Privacy is settled by the first call for a group; later calls don't change it.
 */
export function repoItemsRun(group: LiveRelayGroup, isPrivate: boolean): RepoItemsRun {
  const known = runs.get(group) ?? createRun(group, isPrivate);
  runs.set(group, known);
  return known;
}
