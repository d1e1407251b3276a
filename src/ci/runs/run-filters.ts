import type { CoordinatorRelationship } from "@/ci/trust/coordinator-relationships";
import {
  type CiRunGroup,
  getRunTiming,
  runDisplayState,
  workflowNameFromPath,
} from "@/events/ci/ci-run-groups";
import { RUN_DISPLAY_STATE_LABELS, type RunDisplayState } from "@/events/ci/ci-status";
import type { Profile } from "@/events/profile";
import { namesOf } from "@/identity/people/name-matching";
import { plainLetters } from "@/lib/plain-letters";
import { isBranchOrTag } from "@/lib/ref-name";
import { sortedUnique } from "@/lib/sets";
import { buildUserPath } from "@/links/person-identifier";

/** A run as the list shows, filters and sorts it. */
export interface RunEntry {
  readonly run: CiRunGroup;
  readonly startedAt: number;
  /** The maintainer who asked for it, as far as that is proven. */
  readonly requester: string | undefined;
  /** What the maintainers have had to do with its coordinator. */
  readonly level: CoordinatorRelationship["level"];
}

/** Never after the event that tells of it: a run that claims to start in years to come would head the list till then. */
export function runStartedAt(run: CiRunGroup): number {
  const { startedAt, queuedAt } = getRunTiming(run);
  return Math.min(startedAt ?? queuedAt ?? run.createdAt, run.createdAt);
}

/** The one choice for the runs of all pull requests; branches and tags stand by their full names. */
export const PULL_REQUESTS = "pull requests";

function runRefFilterKey({ prRootId, branchRef }: CiRunGroup): string | undefined {
  if (prRootId) return PULL_REQUESTS;
  return branchRef && isBranchOrTag(branchRef) ? branchRef : undefined;
}

const RUN_STATUS_FILTER_ORDER: readonly RunDisplayState[] = [
  "running",
  "queued",
  "success",
  "failure",
  "neutral",
  "skipped",
  "cancelled",
];

/** Whose runs to show: those of coordinators in some relation to the maintainers, or of one of them by its pubkey. */
export type CoordinatorScope = "all" | "related" | CoordinatorRelationship["level"] | (string & {});

/** What people chose to see; what is undefined or empty leaves out nothing. */
export interface RunFilters {
  readonly scope: CoordinatorScope;
  readonly workflow?: string | undefined;
  readonly trigger?: string | undefined;
  readonly state?: RunDisplayState | undefined;
  readonly ref?: string | undefined;
  readonly requesters: readonly string[];
  readonly coordinators: readonly string[];
}

export const NO_FILTERS: RunFilters = { scope: "all", requesters: [], coordinators: [] };

export function hasRunFilters(filters: RunFilters): boolean {
  return Object.entries(filters).some(([name, chosen]) =>
    name === "scope" ? chosen !== "all" : (chosen?.length ?? 0) > 0,
  );
}

export function isInScope({ run, level }: RunEntry, scope: CoordinatorScope): boolean {
  if (scope === "all") return true;
  if (scope === "related") return level !== "unassociated";
  return scope === level || scope === run.pubkey;
}

export function passesRunFilters(entry: RunEntry, filters: RunFilters): boolean {
  const { run, requester } = entry;
  const { workflow, trigger, state, ref, requesters, coordinators } = filters;
  return (
    isInScope(entry, filters.scope) &&
    (workflow === undefined || run.workflowPath === workflow) &&
    (trigger === undefined || run.trigger === trigger) &&
    (state === undefined || runDisplayState(run) === state) &&
    (ref === undefined || runRefFilterKey(run) === ref) &&
    (requesters.length === 0 || (requester !== undefined && requesters.includes(requester))) &&
    (coordinators.length === 0 || coordinators.includes(run.pubkey))
  );
}

/** What there is to choose from among the runs in scope. */
export function runFilterChoices(entries: readonly RunEntry[]) {
  const present = (read: (entry: RunEntry) => string | undefined) =>
    sortedUnique(entries.flatMap((entry) => read(entry) || []));
  const states = new Set(entries.map(({ run }) => runDisplayState(run)));
  const refs = present(({ run }) => runRefFilterKey(run));
  return {
    workflows: present(({ run }) => run.workflowPath),
    triggers: present(({ run }) => run.trigger),
    states: RUN_STATUS_FILTER_ORDER.filter((state) => states.has(state)),
    refs: [...refs.filter((ref) => ref !== PULL_REQUESTS), ...refs.filter((ref) => ref === PULL_REQUESTS)],
    requesters: present(({ requester }) => requester),
    coordinators: present(({ run }) => run.pubkey),
  };
}

/** Finds runs by what their rows tell, and by what the people behind them are called. */
export function runSearch(profiles: ReadonlyMap<string, Profile>) {
  const texts = new WeakMap<RunEntry, string>();
  const wordsFor = (pubkey: string | undefined) => {
    if (!pubkey) return [];
    const profile = profiles.get(pubkey);
    return [pubkey, buildUserPath(pubkey), ...(profile ? namesOf(pubkey, profile) : [])];
  };
  const textOf = (entry: RunEntry) => {
    const { run, requester } = entry;
    const text =
      texts.get(entry) ??
      plainLetters(
        [
          workflowNameFromPath(run.workflowPath),
          run.workflowPath,
          run.commitId,
          run.branchRef,
          run.prRootId && "pr pull request",
          run.trigger,
          RUN_DISPLAY_STATE_LABELS[runDisplayState(run)],
          run.runner,
          run.platform,
          ...wordsFor(requester),
          ...wordsFor(run.pubkey),
        ]
          .filter(Boolean)
          .join(" "),
      );
    texts.set(entry, text);
    return text;
  };
  return (entries: readonly RunEntry[], query: string): readonly RunEntry[] => {
    const words = plainLetters(query).split(/\s+/).filter(Boolean);
    if (words.length === 0) return entries;
    return entries.filter((entry) => words.every((word) => textOf(entry).includes(word)));
  };
}
