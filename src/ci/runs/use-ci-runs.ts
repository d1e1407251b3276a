import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useMemo } from "react";
import {
  BehaviorSubject,
  catchError,
  combineLatest,
  distinct,
  distinctUntilChanged,
  EMPTY,
  from,
  map,
  mergeMap,
  Observable,
  scan,
  startWith,
  switchMap,
} from "rxjs";
import { loadRepositoryCiEvents } from "@/ci/ci-relay-queries";
import { findOperators } from "@/ci/trust/identity-verification";
import { isRunFor, maintainersEverNamed } from "@/ci/trust/maintainer-requests";
import { ciCoordinates } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { buildCiRuns, type CiRunGroup } from "@/events/ci/ci-run-groups";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { CI_RESULT_KINDS, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { groupBy } from "@/lib/group-by";
import { workInTurn } from "@/lib/hand-back-thread";
import { pageDrawn } from "@/lib/page-drawn";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { sameStringList, sortedSetKey, sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { ciResultsByCommitLoader } from "@/nostr/loaders/item-loaders";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { watchExpiringEvents, watchStoredEvents } from "@/nostr/watch-stored-events";
import { useRepoContext } from "@/repo/repo-context";
import { type CiChecks, checksOf } from "./ci-checks";

/** Progress that has run out leaves the lists without any news from a relay. */
export const CI_REFRESH_INTERVAL_MS = 30_000;

/** The runs that the stored events tell of, newest first. */
function watchCiRuns(filter: Filter, repo: RepositoryView): Observable<readonly CiRunGroup[]> {
  return watchExpiringEvents(
    eventStore,
    [{ ...filter, kinds: CI_RESULT_KINDS }],
    CI_REFRESH_INTERVAL_MS,
  ).pipe(
    map((stored) => {
      const events = repo.isPrivate ? stored.filter((event) => isFromRelaysOf(event, repo)) : stored;
      return buildCiRuns(events, events, events);
    }),
    scan(keepUnchanged, NO_RUNS),
  );
}

/** Where the answers may come from: only a private repository looks at that. */
function sourcesKey({ isPrivate, relays }: RepositoryView): string | undefined {
  return isPrivate ? sortedSetKey(relays) : undefined;
}

/** A private repository shares commits with public ones, about which anybody may publish anything. */
function isFromRelaysOf(event: NostrEvent, { relays }: RepositoryView): boolean {
  const own = relays.map(normalizeRelayUrl);
  return Array.from(getSeenRelays(event) ?? []).some((relay) => own.includes(normalizeRelayUrl(relay)));
}

const NO_RUNS: readonly CiRunGroup[] = [];

/** Most runs are as they were: the rows that show them can tell by the object. */
function keepUnchanged(before: readonly CiRunGroup[], now: readonly CiRunGroup[]): CiRunGroup[] {
  const known = new Map(before.map((run) => [run.key, run]));
  return now.map((run) => {
    const earlier = known.get(run.key);
    return earlier && isSameRun(earlier, run) ? earlier : run;
  });
}

function isSameRun(a: CiRunGroup, b: CiRunGroup): boolean {
  return (
    a.workflowResult?.event === b.workflowResult?.event &&
    a.pendingRun?.event === b.pendingRun?.event &&
    a.jobs.length === b.jobs.length &&
    a.jobs.every(({ result }, position) => result.event === b.jobs[position]?.result.event)
  );
}

/** The runs of a pull request or patch. They arrive with all else that happens to it; nothing is asked of relays. */
export function usePullRequestCiRuns(
  rootId: string | undefined,
  /** Its tip, as far as that is known. */
  commitId?: string,
): CiChecks | undefined {
  const ids = useMemo(() => (rootId ? [rootId] : []), [rootId]);
  const runs = usePullRequestsCiRuns(ids);
  return useMemo(() => runs && checksOf(runs.get(rootId) ?? [], commitId), [runs, rootId, commitId]);
}

/** By the id of a commit or pull request; those that name none stand under undefined. */
export type RunsBySubject = ReadonlyMap<string | undefined, readonly CiRunGroup[]>;

/** The runs of many pull requests and patches, by their root ids. */
export function usePullRequestsCiRuns(rootIds: readonly string[]): RunsBySubject | undefined {
  const { repo } = useRepoContext();
  const key = sortedSetKey(rootIds);
  const runs = use$(
    () => (key ? watchCiRuns({ "#E": [...rootIds] }, repo) : undefined),
    [key, sourcesKey(repo)],
  );
  return useMemo(() => runs && runsBySubject(runs, repo, ({ prRootId }) => prRootId), [runs, repo]);
}

/** The runs of commits, by their ids. */
export function useCommitsCiRuns(commitIds: readonly string[]): RunsBySubject | undefined {
  const { repo, itemRelays } = useRepoContext();
  const key = sortedSetKey(commitIds);
  const runs = use$(
    () => (key ? watchCiRuns({ "#c": [...commitIds] }, repo) : undefined),
    [key, sourcesKey(repo)],
  );
  const relays = itemRelays.isPrivate ? undefined : itemRelays.repoRelayGroup;
  const hasRuns = runs !== undefined && runs.length > 0;
  const wanted$ = useMemo(() => new BehaviorSubject<readonly string[]>([]), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the commits
  useEffect(() => wanted$.next(commitIds), [wanted$, key]);
  useEffect(() => {
    if (!relays) return;
    const loading = from(pageDrawn())
      .pipe(switchMap(() => loadCommitResults(wanted$, relays)))
      .subscribe();
    return () => loading.unsubscribe();
  }, [wanted$, relays]);
  // Relays give the newest results only, and there may be a thousand invented ones.
  useEffect(() => {
    if (!relays || !hasRuns) return;
    const loading = watchProjectServices(repo)
      .pipe(
        switchMap((services) => (services.length > 0 ? loadCommitResults(wanted$, relays, services) : EMPTY)),
      )
      .subscribe();
    return () => loading.unsubscribe();
  }, [wanted$, relays, hasRuns, repo]);
  return useMemo(() => runs && runsBySubject(runs, repo, ({ commitId }) => commitId), [runs, repo]);
}

function runsBySubject(
  runs: readonly CiRunGroup[],
  repo: RepositoryView,
  subjectOf: (run: CiRunGroup) => string | undefined,
): RunsBySubject {
  const subjects = groupBy(runs, subjectOf);
  return new Map(Array.from(subjects, ([id, ofSubject]) => [id, preferOwnRuns(ofSubject, repo)]));
}

/**
 * A commit is in every copy of a repository, and its runs elsewhere say little: other settings make them fail, or have them
 * skipped. They are told of where there are no others, and never in a private repository.
 */
function preferOwnRuns(runs: readonly CiRunGroup[], repo: RepositoryView): readonly CiRunGroup[] {
  const own = new Set(runs.filter((run) => isRunFor(run, repo)));
  if (repo.isPrivate) return [...own];
  const commitsWithOwn = new Set(Array.from(own, ({ commitId }) => commitId));
  return runs.filter((run) => !commitsWithOwn.has(run.commitId) || own.has(run));
}

/** Subscribes once the page has had its turn: a list of tags asks for the results of hundreds of commits. */
function inTurn<T>(source: Observable<T>): Observable<T> {
  return new Observable((subscriber) =>
    workInTurn(() => {
      if (!subscriber.closed) subscriber.add(source.subscribe(subscriber));
    }),
  );
}

/** A history grows page by page, and relays join: no relay is asked twice for the same commit. */
function loadCommitResults(
  commitIds$: Observable<readonly string[]>,
  relays$: LiveRelayGroup,
  services?: readonly string[],
): Observable<unknown> {
  const load = ciResultsByCommitLoader(services);
  return combineLatest([commitIds$, relays$]).pipe(
    mergeMap(([ids, relays]) => ids.flatMap((id) => relays.map((relay) => ({ id, relay })))),
    distinct(({ id, relay }) => `${id} ${relay}`),
    mergeMap(({ id, relay }) => inTurn(load({ value: id, relays: [relay] })).pipe(catchError(() => EMPTY))),
  );
}

/**
 * Whose runs nobody may drown: the CI services that the maintainers ever asked to work for the repository, as far as the
 * store knows, and its git services' own.
 */
function watchProjectServices(repo: RepositoryView): Observable<readonly string[]> {
  const requests = {
    kinds: [CI_SERVICE_REQUEST_KIND],
    authors: [...maintainersEverNamed(repo)],
    "#a": [...ciCoordinates(repo)],
  };
  const operators$ = from(repo.isPrivate ? [] : findOperators(repo.graspServerDomains));
  return combineLatest([
    watchStoredEvents(eventStore, [requests]),
    operators$.pipe(startWith<readonly string[]>([])),
  ]).pipe(
    map(([events, operators]) =>
      sortedUnique([
        ...readServiceControls(events).map(({ coordinatorPubkey }) => coordinatorPubkey),
        ...operators,
      ]),
    ),
    distinctUntilChanged(sameStringList),
  );
}

/** All runs of a repository, as its maintainers' relays hold them. Undefined until there are some, or relays say none. */
export function useRepositoryCiRuns(repo: RepositoryView): readonly CiRunGroup[] | undefined {
  const { selectedCoordinate, confirmedMaintainers: maintainers } = repo;
  const coordinates = ciCoordinates(repo);
  const found = use$(() => {
    const isTold$ = watchProjectServices(repo).pipe(
      switchMap((services) => loadRepositoryCiEvents(coordinates, selectedCoordinate, services)),
      // What joins the query later, or another relay, takes nothing back.
      scan((isTold, reading) => isTold || reading !== "loading", false),
    );
    return combineLatest([watchCiRuns({ "#a": [...coordinates] }, repo), isTold$]);
  }, [sortedSetKey(coordinates), selectedCoordinate, sortedSetKey(maintainers)]);
  return useMemo(() => {
    const [runs = NO_RUNS, isTold = false] = found ?? [];
    // What those who have left run in their copies since is theirs.
    const own = runs.filter((run) => isRunFor(run, repo));
    return isTold || own.length > 0 ? own : undefined;
  }, [found, repo]);
}
