import {
  BehaviorSubject,
  combineLatest,
  delay,
  distinctUntilChanged,
  EMPTY,
  filter,
  ignoreElements,
  map,
  merge,
  type Observable,
  onErrorResumeNextWith,
  ReplaySubject,
  Subject,
  share,
  shareReplay,
  startWith,
  switchMap,
  take,
  timer,
} from "rxjs";
import { type RoleHistory, roleHistoryKey } from "@/events/authority/role-history";
import type { ItemSummary, PatchPrSummary } from "@/events/threads/current-item-state";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { type RepoActivityInput, subscribeRepoActivity } from "@/nostr/repository-activity";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { IssueListModel, PrListModel } from "./item-models";

/** Both undefined while loading. */
export interface RepoItems {
  readonly issues?: readonly ItemSummary[] | undefined;
  readonly prs?: readonly PatchPrSummary[] | undefined;
  /** Set while no relay has told which items there are: an empty list then says nothing. Asks all of them again. */
  readonly askAgain?: (() => void) | undefined;
}

/** Whoever leaves a repository and soon returns finds it as it was, without thousands of events being sent again. */
const KEPT_AFTER_LEAVING_MS = 60_000;
/** When a list without items counts as empty though no relay has answered. */
const LONGEST_LOADING_MS = 5000;

const LISTED_WITHIN_MS = 300;

/** One run serves all that a repository page shows. */
export interface RepoItemsRun {
  /** What to load, and whose word counts. */
  readonly input$: ReplaySubject<RepoActivityInput>;
  readonly items$: Observable<RepoItems>;
}

const runs = new WeakMap<LiveRelayGroup, RepoItemsRun>();

function sameInput(a: RepoActivityInput, b: RepoActivityInput): boolean {
  return sameStringList(a.coords, b.coords) && sameHistory(a.roleHistory, b.roleHistory);
}

function sameHistory(a: RoleHistory | undefined, b: RoleHistory | undefined): boolean {
  return a === b || roleHistoryKey(a) === roleHistoryKey(b);
}

function createRun(group: LiveRelayGroup, isPrivate: boolean): RepoItemsRun {
  const input$ = new ReplaySubject<RepoActivityInput>(1);
  const inputs$ = input$.pipe(distinctUntilChanged(sameInput));
  const relayAnswers$ = new Subject<boolean>();
  const attempts$ = new BehaviorSubject(0);
  const askAgain = () => {
    for (const relay of group.value) relayPool.relay(relay).connectNow();
    attempts$.next(attempts$.value + 1);
  };
  const loading = attempts$.pipe(
    switchMap(() =>
      subscribeRepoActivity(inputs$, group, isPrivate, (told) => relayAnswers$.next(told)).pipe(
        onErrorResumeNextWith(EMPTY), // what the store holds is shown all the same
      ),
    ),
    ignoreElements(),
  );
  const told$ = relayAnswers$.pipe(filter((told) => told));
  const mayBeEmpty$ = attempts$.pipe(
    switchMap(() =>
      // What a relay sent before its answer ended still takes a moment to be listed.
      merge(told$.pipe(delay(LISTED_WITHIN_MS)), timer(LONGEST_LOADING_MS)).pipe(
        take(1),
        map(() => true),
        startWith(false),
      ),
    ),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  const ifUntold$ = told$.pipe(
    map(() => undefined),
    startWith(askAgain),
    distinctUntilChanged(),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  const whenLoaded = <Item>(list$: Observable<Item[]>): Observable<Item[] | undefined> =>
    combineLatest([list$, mayBeEmpty$]).pipe(
      map(([list, mayBeEmpty]) => (list.length > 0 || mayBeEmpty ? list : undefined)),
      distinctUntilChanged(),
    );
  const lists = inputs$.pipe(
    switchMap(({ coords, roleHistory }) =>
      combineLatest({
        issues: whenLoaded(eventStore.model(IssueListModel, coords, roleHistory)),
        prs: whenLoaded(eventStore.model(PrListModel, coords, roleHistory)),
        askAgain: ifUntold$,
      }),
    ),
  );
  const keptFor = isPrivate ? 0 : KEPT_AFTER_LEAVING_MS;
  return {
    input$,
    items$: merge(loading, lists).pipe(
      share({ connector: () => new ReplaySubject(1), resetOnRefCountZero: () => timer(keptFor) }),
    ),
  };
}

export function repoItemsRun(group: LiveRelayGroup, isPrivate: boolean): RepoItemsRun {
  const known = runs.get(group) ?? createRun(group, isPrivate);
  runs.set(group, known);
  return known;
}
