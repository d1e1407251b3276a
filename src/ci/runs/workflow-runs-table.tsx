/*
 * Lists the CI runs of a repository with a search field, filter menus and a choice of
 * coordinators. Each run is first joined with its start, its requester and the standing of its
 * coordinator; these entries are sorted and then narrowed by scope, filters and search text. The
 * table owns the filters and the query, while the menus just report changes to it. Runs in the
 * chosen scope supply the choices of the menus, and those that pass everything become rows, of
 * which a growing number is drawn.
 */
import { GitBranch, GitPullRequest, Tag, X } from "lucide-react";
import { useDeferredValue, useMemo, useState } from "react";
import {
  type CoordinatorRelationships,
  coordinatorRelationshipOf,
} from "@/ci/trust/coordinator-relationships";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { RepositoryCiTrust } from "@/ci/trust/use-repository-ci-trust";
import { type CiRunGroup, workflowNameFromPath } from "@/events/ci/ci-run-groups";
import { RUN_DISPLAY_STATE_LABELS } from "@/events/ci/ci-status";
import { useProfilesBatch } from "@/identity/people/use-profile";
import { isDatedAhead } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { SearchField } from "@/ui/controls/search-field";
import { ListRowSkeleton } from "@/ui/controls/skeleton";
import { ListPart } from "@/ui/list-part";
import { Name } from "@/ui/name";
import { useGrowingCount } from "@/ui/use-growing-count";
import { CoordinatorScopeSelect } from "./coordinator-scope-select";
import {
  type CoordinatorAvailability,
  coordinatorOptions,
  showsOnlyUnassociated,
} from "./coordinator-scopes";
import { ActorFilterMenu, RunsFilterMenu } from "./run-filter-menus";
import {
  hasRunFilters,
  isInScope,
  NO_FILTERS,
  PULL_REQUESTS,
  passesRunFilters,
  type RunEntry,
  type RunFilters,
  runFilterChoices,
  runSearch,
  runStartedAt,
} from "./run-filters";
import { namedRef } from "./run-ref";
import { runRowKeys } from "./run-row-keys";
import { WorkflowRunRow } from "./workflow-run-row";

interface WorkflowRunsTableProps {
  /** Undefined while loading. */
  runs: readonly CiRunGroup[] | undefined;
  ciTrust: RepositoryCiTrust;
  title?: string;
  /** Whose runs they are can be chosen among these; left out where all are of one coordinator. */
  coordinators?: ReadonlyMap<string, CoordinatorAvailability>;
}

/** The CI runs of a repository, the latest first. Those from years to come stand last: they would head it till then. */
export function WorkflowRunsTable({
  runs,
  ciTrust,
  title = "Actions",
  coordinators,
}: WorkflowRunsTableProps) {
  const [filters, setFilters] = useState(NO_FILTERS);
  const [query, setQuery] = useState("");
  // The field follows each key at once, while the costlier search may lag behind and use the text
  // before it.
  const shownQuery = useDeferredValue(query);
  const { relationships, coordinatorState, runsTrust: trust } = ciTrust;
  // Undefined runs stay undefined here, which the table shows as skeletons, unlike an empty list,
  // which gets a sentence. Trust and relationships are dependencies because the requester and the
  // level of each entry come from them.
  const entries = useMemo(() => runs && runEntries(runs, trust, relationships), [runs, trust, relationships]);
  const { shown, scoped } = useShownRuns(entries, filters, shownQuery);
  // Before the relays have told what was asked of them, all coordinators look like strangers.
  const isTold = coordinatorState !== undefined && coordinatorState.reading !== "loading";
  // Until then the list of options stays empty, so that the choice of coordinators doesn't appear
  // on account of strangers who may turn out to be none.
  const options = useMemo(
    () => (isTold && entries && coordinators ? coordinatorOptions(entries, coordinators) : []),
    [isTold, entries, coordinators],
  );
  // A text, so that it is compared by its content: a new filters object with the same values
  // doesn't send the list back to its beginning. It follows the deferred query, as the rows do.
  const choice = `${shownQuery} ${JSON.stringify(filters)}`;
  const isFiltered = hasRunFilters(filters) || query !== "";
  // One coordinator leaves nothing to choose, unless it is unassociated, which people should be
  // able to see. A scope other than "all" keeps the control in place, or nobody could change it
  // back there once the options have shrunk.
  const canChooseCoordinator =
    options.length > 1 || options.some(({ level }) => level === "unassociated") || filters.scope !== "all";
  // Another scope starts from NO_FILTERS, because the menus offer what occurs in the scope and an
  // older pick might not be among it. The search text stays.
  return (
    <section aria-label={title} className="@container space-y-3">
      <h2 className="text-lg font-semibold">{title}</h2>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          label="Search workflow runs"
          placeholder="Search runs, commits, branches, actors…"
          value={query}
          onChange={setQuery}
        />
        <div className="flex flex-wrap items-center gap-2">
          <RunFilterMenus entries={scoped} filters={filters} onChange={setFilters} />
          {canChooseCoordinator && (
            <CoordinatorScopeSelect
              options={options}
              scope={filters.scope}
              onChange={(scope) => setFilters({ ...NO_FILTERS, scope })}
            />
          )}
          {isFiltered && (
            <Button
              variant="ghost"
              onClick={() => {
                // The query isn't part of the filters and has to be cleared separately.
                setFilters(NO_FILTERS);
                setQuery("");
              }}
            >
              <X aria-hidden />
              Reset
            </Button>
          )}
        </div>
      </div>
      {showsOnlyUnassociated(options, filters.scope) && (
        <p className="rounded-lg border border-warning/40 bg-warning-soft px-4 py-2.5 text-sm">
          These coordinators have no current request or maintainer-requested run history. Their activity is
          shown for transparency, not as a maintainer endorsement.
        </p>
      )}
      <div className="overflow-clip rounded-lg border bg-surface">
        {entries === undefined ? (
          SKELETON_ROWS.map((row) => <ListRowSkeleton key={row} />)
        ) : shown.length > 0 ? (
          <RunRows entries={shown} trust={trust} choice={choice} />
        ) : (
          <p className="px-4 py-12 text-center text-muted">
            {isFiltered
              ? "No workflow runs match your filters."
              : coordinatorState && mayLackSome(coordinatorState.reading)
                ? "No workflow runs found, but some relays could not be read."
                : coordinators
                  ? "No workflow runs found for this repository yet."
                  : "This coordinator has run nothing for this repository yet."}
          </p>
        )}
      </div>
    </section>
  );
}

const SKELETON_ROWS = ["first", "second", "third", "fourth", "fifth"];

/**
 * The sort works on the new array that map returns, so the caller's runs keep their order. Runs
 * with equal times stay as they came.
 */
function runEntries(
  runs: readonly CiRunGroup[],
  trust: RunsTrust,
  relationships: CoordinatorRelationships,
): readonly RunEntry[] {
  return runs
    .map((run) => ({
      run,
      startedAt: runStartedAt(run),
      requester: trust.requestBehind(run)?.event?.pubkey,
      level: coordinatorRelationshipOf(relationships, run.pubkey).level,
    }))
    .sort((a, b) => orderOf(b) - orderOf(a));
}

/**
 * A run dated ahead counts as 0, and a higher number stands first. Runs at 100 and 300 and one
 * dated ahead are thus listed as 300, 100 and then the one ahead. Only the order is changed:
 * startedAt keeps the time as given.
 */
function orderOf({ startedAt }: RunEntry): number {
  return isDatedAhead({ created_at: startedAt }) ? 0 : startedAt;
}

/**
 * One shared array as the default, since a new one at each render would make the memos below run
 * again while the runs are loading.
 */
const NO_ENTRIES: readonly RunEntry[] = [];

/**
 * Gives two lists: scoped feeds the menus and goes by the scope alone, shown feeds the rows and
 * takes the filters and the search into account.
 */
function useShownRuns(entries: readonly RunEntry[] = NO_ENTRIES, filters: RunFilters, query: string) {
  const scoped = useMemo(
    () => entries.filter((entry) => isInScope(entry, filters.scope)),
    [entries, filters.scope],
  );
  // Somebody may be both a requester and a coordinator, and needs to be asked for once. The
  // profiles let the search go by more than what the runs themselves say.
  const people = useMemo(() => {
    const { requesters, coordinators } = runFilterChoices(scoped);
    return unique([...requesters, ...coordinators]);
  }, [scoped]);
  const profiles = useProfilesBatch(people);
  const search = useMemo(() => runSearch(profiles), [profiles]);
  // The search gets what the filters have let through, so its text can only narrow the list
  // further.
  return useMemo(() => {
    const accepted = entries.filter((entry) => passesRunFilters(entry, filters));
    return { scoped, shown: search(accepted, query) };
  }, [scoped, entries, filters, query, search]);
}

function RefLabel({ filterKey }: { filterKey: string }) {
  const ref = namedRef(filterKey);
  // A key that namedRef can't read as a branch or tag is drawn as a pull request.
  const Icon = ref ? (ref.kind === "Tag" ? Tag : GitBranch) : GitPullRequest;
  return (
    <>
      <Icon aria-hidden />
      <Name>{refName(filterKey)}</Name>
    </>
  );
}

/**
 * The key for pull requests is compared first, as it has a label of its own. Another key without a
 * named ref is shown as it stands.
 */
function refName(filterKey: string): string {
  return filterKey === PULL_REQUESTS ? "Pull requests" : (namedRef(filterKey)?.name ?? filterKey);
}

function RunFilterMenus({
  entries,
  filters,
  onChange,
}: {
  /** Those in the chosen scope. */
  entries: readonly RunEntry[];
  filters: RunFilters;
  onChange: (filters: RunFilters) => void;
}) {
  // The choices come from the scope and not from the filtered rows: picking one workflow leaves
  // the others in the menu to switch to.
  const choices = useMemo(() => runFilterChoices(entries), [entries]);
  // Each menu hands over its own field, and the rest of the filters is carried along unchanged.
  const change = (changed: Partial<RunFilters>) => onChange({ ...filters, ...changed });
  return (
    <>
      <RunsFilterMenu
        label="Workflow"
        value={filters.workflow}
        onChange={(workflow) => change({ workflow })}
        options={choices.workflows.map((path) => ({
          value: path,
          shortLabel: workflowNameFromPath(path),
          label: (
            <span className="min-w-0">
              {workflowNameFromPath(path)}
              <span className="block truncate font-mono text-xs text-muted">{path}</span>
            </span>
          ),
        }))}
      />
      <RunsFilterMenu
        label="Trigger"
        value={filters.trigger}
        onChange={(trigger) => change({ trigger })}
        options={choices.triggers.map((trigger) => ({ value: trigger, label: trigger, shortLabel: trigger }))}
      />
      <RunsFilterMenu
        label="Status"
        value={filters.state}
        onChange={(state) => change({ state })}
        options={choices.states.map((state) => ({
          value: state,
          label: RUN_DISPLAY_STATE_LABELS[state],
          shortLabel: RUN_DISPLAY_STATE_LABELS[state],
        }))}
      />
      <RunsFilterMenu
        label="Branch"
        value={filters.ref}
        onChange={(ref) => change({ ref })}
        options={choices.refs.map((ref) => ({
          value: ref,
          label: <RefLabel filterKey={ref} />,
          shortLabel: refName(ref),
        }))}
      />
      <ActorFilterMenu
        groups={[
          {
            label: "Requesters",
            pubkeys: choices.requesters,
            selected: filters.requesters,
            onChange: (requesters) => change({ requesters }),
          },
          {
            label: "Coordinators",
            pubkeys: choices.coordinators,
            selected: filters.coordinators,
            onChange: (coordinators) => change({ coordinators }),
          },
        ]}
      />
    </>
  );
}

/**
 * Handed to ListPart both as the height of the part and as that of a row, because each part holds
 * a single row.
 */
const ROW_HEIGHT = 57;
/**
 * The first number also decides which rows are marked as wanted from the start: positions 0 to 11.
 */
const ROWS = { first: 12, step: 30 };

/** Only what people come near is drawn: there may be hundreds. */
function RunRows({
  entries,
  trust,
  choice,
}: {
  entries: readonly RunEntry[];
  trust: RunsTrust;
  /** What people chose to see: another choice is drawn from its beginning. */
  choice: unknown;
}) {
  const { repo, basePath } = useRepoContext();
  const drawn = useGrowingCount(entries.length, choice, ROWS);
  // The keys are made from all entries, not just the drawn ones. The drawn slice starts at 0, so a
  // position in it is also the right position among the keys.
  const keys = useMemo(() => runRowKeys(entries.map(({ run }) => run)), [entries]);
  return (
    <ul className="divide-y">
      {entries.slice(0, drawn).map(({ run, requester }, position) => (
        <ListPart
          key={keys[position]}
          name={keys[position]}
          as="li"
          wanted={position < ROWS.first}
          text={workflowNameFromPath(run.workflowPath)}
          height={ROW_HEIGHT}
          rowHeight={ROW_HEIGHT}
          className="px-4"
          restsBeyond={8000}
        >
          {() => (
            <WorkflowRunRow run={run} requester={requester} repo={repo} basePath={basePath} trust={trust} />
          )}
        </ListPart>
      ))}
    </ul>
  );
}
