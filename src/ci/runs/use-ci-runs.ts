import type { Filter } from "applesauce-core/helpers/filter";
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
  type Observable,
  scan,
  switchMap,
} from "rxjs";
import { loadRepositoryCiEvents } from "@/ci/ci-relay-queries";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { buildCiRuns, type CiRunGroup, getRunRepoCoords } from "@/events/ci/ci-run-groups";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { CI_RESULT_KINDS, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { groupBy } from "@/lib/group-by";
import { pageDrawn } from "@/lib/page-drawn";
import { sameStringList, sortedSetKey, sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { ciResultsByCommitLoader } from "@/nostr/loaders/item-loaders";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import { watchExpiringEvents, watchStoredEvents } from "@/nostr/watch-stored-events";
import { type CiChecks, checksOf } from "./ci-checks";

/** Progress that has run out leaves the lists without any news from a relay. */
export const CI_REFRESH_INTERVAL_MS = 30_000;

/** The runs that the stored events tell of, newest first. */
function watchCiRuns(filter: Filter): Observable<readonly CiRunGroup[]> {
  return watchExpiringEvents(
    eventStore,
    [{ ...filter, kinds: CI_RESULT_KINDS }],
    CI_REFRESH_INTERVAL_MS,
  ).pipe(
    map((events) => buildCiRuns(events, events, events)),
    scan(keepUnchanged, NO_RUNS),
  );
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
  const runs = use$(() => (rootId ? watchCiRuns({ "#E": [rootId] }) : undefined), [rootId]);
  return useMemo(() => runs && checksOf(runs, commitId), [runs, commitId]);
}

/** By the id of a commit or pull request; those that name none stand under undefined. */
export type RunsBySubject = ReadonlyMap<string | undefined, readonly CiRunGroup[]>;

/** The runs of many pull requests and patches, by their root ids. */
export function usePullRequestsCiRuns(rootIds: readonly string[]): RunsBySubject | undefined {
  const runs = use$(
    () => (rootIds.length > 0 ? watchCiRuns({ "#E": [...rootIds] }) : undefined),
    [sortedSetKey(rootIds)],
  );
  return useMemo(() => runs && groupBy(runs, ({ prRootId }) => prRootId), [runs]);
}

/**
 * A commit is in every copy of a repository, and its runs elsewhere say little: other settings make them fail, or have them
 * skipped. They are told of where there are no others.
 */
function preferOwnRuns(runs: readonly CiRunGroup[], repo: RepositoryView): readonly CiRunGroup[] {
  const isOwn = (run: CiRunGroup) => coordinatesBelongToRepo(getRunRepoCoords(run), repo);
  const commitsWithOwn = new Set(runs.filter(isOwn).map(({ commitId }) => commitId));
  return runs.filter((run) => !commitsWithOwn.has(run.commitId) || isOwn(run));
}

/** The runs of commits, by their ids. Without relays only those that the store holds are shown. */
export function useCommitsCiRuns(
  commitIds: readonly string[],
  repo: RepositoryView,
  relays: LiveRelayGroup | undefined,
): RunsBySubject | undefined {
  const key = sortedUnique(commitIds).join();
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
  const runs = use$(() => (key ? watchCiRuns({ "#c": key.split(",") }) : undefined), [key]);
  return useMemo(() => runs && groupBy(preferOwnRuns(runs, repo), ({ commitId }) => commitId), [runs, repo]);
}

/** A history grows page by page, and relays join: no relay is asked twice for the same commit. */
function loadCommitResults(
  commitIds$: Observable<readonly string[]>,
  relays$: LiveRelayGroup,
): Observable<unknown> {
  return combineLatest([commitIds$, relays$]).pipe(
    mergeMap(([ids, relays]) => ids.flatMap((id) => relays.map((relay) => ({ id, relay })))),
    distinct(({ id, relay }) => `${id} ${relay}`),
    mergeMap(({ id, relay }) =>
      ciResultsByCommitLoader({ value: id, relays: [relay] }).pipe(catchError(() => EMPTY)),
    ),
  );
}

type RunRepository = Pick<
  RepositoryView,
  "confirmedMaintainerCoordinates" | "selectedCoordinate" | "confirmedMaintainers"
>;

/** The CI services that the maintainers ever asked to work for the repository, as far as the store knows. */
function watchRequestedServices({
  confirmedMaintainerCoordinates,
  confirmedMaintainers,
}: RunRepository): Observable<readonly string[]> {
  const requests = {
    kinds: [CI_SERVICE_REQUEST_KIND],
    authors: [...confirmedMaintainers],
    "#a": [...confirmedMaintainerCoordinates],
  };
  return watchStoredEvents(eventStore, [requests]).pipe(
    map((events) =>
      sortedUnique(readServiceControls(events).map(({ coordinatorPubkey }) => coordinatorPubkey)),
    ),
    distinctUntilChanged(sameStringList),
  );
}

/** All runs of a repository, as its maintainers' relays hold them. Undefined until there are some, or relays say none. */
export function useRepositoryCiRuns(repo: RunRepository): readonly CiRunGroup[] | undefined {
  const {
    confirmedMaintainerCoordinates: coordinates,
    selectedCoordinate,
    confirmedMaintainers: maintainers,
  } = repo;
  return use$(() => {
    const isTold$ = watchRequestedServices(repo).pipe(
      switchMap((services) => loadRepositoryCiEvents(coordinates, selectedCoordinate, services)),
      // What joins the query later, or another relay, takes nothing back.
      scan((isTold, reading) => isTold || reading !== "loading", false),
    );
    return combineLatest([watchCiRuns({ "#a": [...coordinates] }), isTold$]).pipe(
      map(([runs, isTold]) => (isTold || runs.length > 0 ? runs : undefined)),
    );
  }, [sortedSetKey(coordinates), selectedCoordinate, sortedSetKey(maintainers)]);
}
