import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { referencesAnyRepo } from "@/events/authority/repository-coordinates";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { codeOfVersion, newestCode, pullRequestVersions } from "@/events/items/pull-request-versions";
import { tagValue } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime } from "@/lib/newest-first";
import { sortedUnique } from "@/lib/sets";
import type { ItemSummary } from "./current-item-state";

// Pull requests don't say that they build on one another. It shows in git: one that was branched off at the tip of
// another stands on it.

export interface StackItem {
  rootId: string;
  subject: string;
}

export type PrStackEntry =
  | { status: "matched"; child: StackItem; parents: [StackItem] }
  /** The merge base is the tip of several pull requests; sorted by id. */
  | { status: "ambiguous"; child: StackItem; parents: StackItem[] };

/** By the id of the upper pull request. */
export type PrStackMap = ReadonlyMap<string, PrStackEntry>;

/** The pull request whose newest commit the event tells: its own, or that of the one it updates. */
function prToldOf(
  event: NostrEvent,
  prs: ReadonlyMap<string, NostrEvent>,
  judge: Judge,
): NostrEvent | undefined {
  if (event.kind === PR_KIND) return prs.get(event.id);
  const pr = event.kind === PR_UPDATE_KIND ? prs.get(itemsOf(event)[0] ?? "") : undefined;
  return pr && judge(event, pr) ? pr : undefined;
}

function prsOf(
  events: readonly NostrEvent[],
  coordinates: Iterable<RepoCoordinate>,
): Map<string, NostrEvent> {
  const known = new Set(coordinates);
  const prs = events.filter((event) => event.kind === PR_KIND && referencesAnyRepo(event, known));
  return new Map(prs.map((pr) => [pr.id, pr]));
}

/** The commit each pull request was branched off at, as its newest version tells. */
export function getPrMergeBases(
  events: readonly NostrEvent[],
  coordinates: Iterable<RepoCoordinate>,
  judge: Judge,
): Map<string, string> {
  const prs = prsOf(events, coordinates);
  const updates = groupBy(
    events.filter(({ kind }) => kind === PR_UPDATE_KIND),
    (event) => itemsOf(event)[0],
  );
  const mergeBases = new Map<string, string>();
  for (const [id, pr] of prs) {
    const { mergeBase } = newestCode(pullRequestVersions(pr, updates.get(id) ?? [], judge));
    if (mergeBase) mergeBases.set(id, mergeBase);
  }
  return mergeBases;
}

/** That a pull request ends, or once ended, with a commit. */
export interface NamedTip {
  readonly pr: NostrEvent;
  readonly commitId: string;
  /** In unix seconds. */
  readonly at: number;
}

/** Oldest first. Only what those entitled to it say counts. */
export function findNamedTips(
  events: readonly NostrEvent[],
  prs: ReadonlyMap<string, NostrEvent>,
  judge: Judge,
): NamedTip[] {
  return events.toSorted(compareEventsByTime).flatMap((event) => {
    const { tipCommitId } = codeOfVersion(event);
    const pr = tipCommitId && prToldOf(event, prs, judge);
    return pr ? { pr, commitId: tipCommitId, at: event.created_at } : [];
  });
}

function stackItemOf(pr: NostrEvent): StackItem {
  return { rootId: pr.id, subject: tagValue(pr, "subject") || "Untitled PR" };
}

function byRootId(a: StackItem, b: StackItem): number {
  return a.rootId < b.rootId ? -1 : 1;
}

/** From all pull requests and updates that are known. */
export function buildPrStackMap(
  events: readonly NostrEvent[],
  coordinates: readonly RepoCoordinate[],
  judge: Judge,
): PrStackMap {
  const prs = prsOf(events, coordinates);
  const tips = groupBy(findNamedTips(events, prs, judge), ({ commitId }) => commitId);
  const stack = new Map<string, PrStackEntry>();
  for (const [id, mergeBase] of getPrMergeBases(events, coordinates, judge)) {
    const pr = prs.get(id);
    const below = new Set(
      tips
        .get(mergeBase)
        ?.map((tip) => tip.pr)
        .filter((other) => other !== pr),
    );
    const [parent, ...others] = [...below].map(stackItemOf).sort(byRootId);
    if (!pr || !parent) continue;
    const child = stackItemOf(pr);
    stack.set(
      id,
      others.length === 0
        ? { status: "matched", child, parents: [parent] }
        : { status: "ambiguous", child, parents: [parent, ...others] },
    );
  }
  return stack;
}

/** Puts today's titles in; gives back the same map when none has changed, so that screens can tell. */
export function applyStackSubjects(
  stack: PrStackMap,
  summaries: readonly Pick<ItemSummary, "id" | "currentSubject" | "originalSubject">[],
): PrStackMap {
  const subjects = new Map(summaries.map((item) => [item.id, item.currentSubject || item.originalSubject]));
  let isChanged = false;
  const renamed = (item: StackItem): StackItem => {
    const subject = subjects.get(item.rootId) ?? item.subject;
    if (subject === item.subject) return item;
    isChanged = true;
    return { ...item, subject };
  };
  const next = new Map<string, PrStackEntry>();
  for (const [id, entry] of stack) {
    const child = renamed(entry.child);
    next.set(
      id,
      entry.status === "matched"
        ? { ...entry, child, parents: [renamed(entry.parents[0])] }
        : { ...entry, child, parents: entry.parents.map(renamed) },
    );
  }
  return isChanged ? next : stack;
}

function matchedParent(stack: PrStackMap, id: string): StackItem | undefined {
  const entry = stack.get(id);
  return entry?.status === "matched" ? entry.parents[0] : undefined;
}

/**
 * The stack that a pull request is part of, from the one at the bottom of the code, on which all others stand, up to
 * where it branches. Empty for an unknown pull request and for links that lead in a circle.
 */
export function getStackChain(stack: PrStackMap, id: string): StackItem[] {
  const own =
    stack.get(id)?.child ?? entriesAbove(stack, id)[0]?.parents.find((parent) => parent.rootId === id);
  if (!own) return [];
  const chain = [own];
  const seen = new Set([id]);
  for (let parent = matchedParent(stack, id); parent; parent = matchedParent(stack, parent.rootId)) {
    if (seen.has(parent.rootId)) return [];
    seen.add(parent.rootId);
    chain.unshift(parent);
  }
  for (let last = id; ; ) {
    const [child, ...others] = getStackChildren(stack, last);
    if (!child || others.length > 0 || seen.has(child.rootId)) return chain;
    seen.add(child.rootId);
    chain.push(child);
    last = child.rootId;
  }
}

/** Where the pull request stands in its stack, counted from 1; undefined when it stands alone. */
export function getStackPosition(
  stack: PrStackMap,
  id: string,
): { position: number; size: number } | undefined {
  const chain = getStackChain(stack, id);
  const index = chain.findIndex((item) => item.rootId === id);
  return chain.length > 1 && index !== -1 ? { position: index + 1, size: chain.length } : undefined;
}

type EntriesByParent = ReadonlyMap<string, readonly PrStackEntry[]>;

const entriesByParent = new WeakMap<PrStackMap, EntriesByParent>();

/** Those that may stand on the pull request. Lists ask for each row: the map is gone through once for all of them. */
function entriesAbove(stack: PrStackMap, id: string): readonly PrStackEntry[] {
  const entries = entriesByParent.get(stack) ?? indexByParent(stack);
  entriesByParent.set(stack, entries);
  return entries.get(id) ?? [];
}

function indexByParent(stack: PrStackMap): EntriesByParent {
  const index = new Map<string, PrStackEntry[]>();
  for (const entry of stack.values()) {
    for (const { rootId } of entry.parents) {
      const known = index.get(rootId);
      if (known) known.push(entry);
      else index.set(rootId, [entry]);
    }
  }
  return index;
}

function childrenWith(stack: PrStackMap, status: PrStackEntry["status"], id: string): StackItem[] {
  return entriesAbove(stack, id)
    .filter((entry) => entry.status === status)
    .map((entry) => entry.child)
    .sort(byRootId);
}

export function getStackChildren(stack: PrStackMap, id: string): StackItem[] {
  return childrenWith(stack, "matched", id);
}

/** Those that may stand on this pull request or on another one with the same tip. */
export function getAmbiguousStackChildren(stack: PrStackMap, id: string): StackItem[] {
  return childrenWith(stack, "ambiguous", id);
}

/** Finds the pull requests that others were branched off from. */
export function prUpdatesByMergeBaseFilter(
  coordinates: Iterable<RepoCoordinate>,
  mergeBases: Iterable<string>,
): Filter | undefined {
  const repositories = sortedUnique(coordinates);
  const commits = sortedUnique(mergeBases).filter(Boolean);
  if (repositories.length === 0 || commits.length === 0) return undefined;
  return { kinds: [PR_KIND, PR_UPDATE_KIND], "#a": repositories, "#c": commits };
}
