import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { referencesAnyRepo } from "@/events/authority/repository-coordinates";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { tagValue } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { newestEventOf } from "@/lib/newest-first";
import { sortedUnique } from "@/lib/sets";
import type { ItemSummary, PatchPrSummary } from "./current-item-state";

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

type Events = readonly NostrEvent[];

/** The repository's pull requests, and the updates that those entitled to wrote for them. */
class RepositoryPrs {
  private readonly coordinates: ReadonlySet<RepoCoordinate>;
  readonly byId: ReadonlyMap<string, NostrEvent>;

  constructor(
    prs: Events,
    coordinates: Iterable<RepoCoordinate>,
    private readonly judge: Judge,
  ) {
    this.coordinates = new Set(coordinates);
    this.byId = new Map(prs.filter((pr) => pr.kind === PR_KIND && this.holds(pr)).map((pr) => [pr.id, pr]));
  }

  private holds(event: NostrEvent): boolean {
    return referencesAnyRepo(event, this.coordinates);
  }

  /** The pull request whose tip the event tells: its own, or that of the one it updates. */
  prOf(event: NostrEvent): NostrEvent | undefined {
    if (event.kind === PR_KIND) return this.byId.get(event.id);
    const pr = event.kind === PR_UPDATE_KIND ? this.byId.get(itemsOf(event)[0] ?? "") : undefined;
    const counts = pr && this.holds(event) && this.judge(event, pr);
    return counts ? pr : undefined;
  }
}

/** The pull requests that have, or had, a commit as their tip: by commit, then by id. */
function indexPrsByTip(
  prs: Events,
  tipEvents: Events,
  coordinates: Iterable<RepoCoordinate>,
  judge: Judge,
): Map<string, Map<string, NostrEvent>> {
  const repository = new RepositoryPrs(prs, coordinates, judge);
  const byTip = new Map<string, Map<string, NostrEvent>>();
  for (const event of tipEvents) {
    const tip = tagValue(event, "c");
    const pr = tip && repository.prOf(event);
    if (!pr) continue;
    const sharing = byTip.get(tip) ?? new Map<string, NostrEvent>();
    byTip.set(tip, sharing.set(pr.id, pr));
  }
  return byTip;
}

/** The commit each pull request was branched off at, as its newest version tells. */
export function getPrMergeBases(
  prs: Events,
  updates: Events,
  coordinates: Iterable<RepoCoordinate>,
  judge: Judge,
): Map<string, string> {
  const repository = new RepositoryPrs(prs, coordinates, judge);
  const updatesByPr = groupBy(
    updates.filter((event) => event.kind === PR_UPDATE_KIND),
    (event) => repository.prOf(event)?.id,
  );
  const mergeBases = new Map<string, string>();
  for (const pr of repository.byId.values()) {
    const newest = newestEventOf(updatesByPr.get(pr.id) ?? []);
    const mergeBase = (newest && tagValue(newest, "merge-base")) || tagValue(pr, "merge-base");
    if (mergeBase) mergeBases.set(pr.id, mergeBase);
  }
  return mergeBases;
}

function stackItemOf(pr: NostrEvent): StackItem {
  return { rootId: pr.id, subject: tagValue(pr, "subject") || "Untitled PR" };
}

function byRootId(a: StackItem, b: StackItem): number {
  return a.rootId < b.rootId ? -1 : 1;
}

export function buildPrStackMap(
  prs: Events,
  updates: Events,
  tipEvents: Events,
  coordinates: Iterable<RepoCoordinate>,
  judge: Judge,
): PrStackMap {
  const known = [...coordinates];
  const prsByTip = indexPrsByTip(prs, tipEvents, known, judge);
  const prsById = new Map(prs.map((pr) => [pr.id, pr]));
  const stack = new Map<string, PrStackEntry>();
  for (const [id, mergeBase] of getPrMergeBases(prs, updates, known, judge)) {
    const pr = prsById.get(id);
    const below = Array.from(prsByTip.get(mergeBase)?.values() ?? []).filter((other) => other.id !== id);
    const [parent, ...others] = below.map(stackItemOf).sort(byRootId);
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

/** The pull request that has to be merged first: null when there is none, undefined while it can't be known. */
export function getOpenStackParent(
  stack: PrStackMap | undefined,
  id: string,
  summaries: readonly PatchPrSummary[] | undefined,
): StackItem | null | undefined {
  if (!stack || !summaries) return undefined;
  const below = matchedParent(stack, id);
  // In a circle each would wait for the others for ever.
  if (!below || getStackChain(stack, id).length === 0) return null;
  const parent = summaries.find((item) => item.id === below.rootId && item.itemType === "pr");
  if (parent?.status !== "open" && parent?.status !== "draft") return null;
  return { rootId: parent.id, subject: parent.currentSubject || parent.originalSubject };
}

export function findPrsWithTip(
  prs: Events,
  tipEvents: Events,
  coordinates: Iterable<RepoCoordinate>,
  commitId: string,
  judge: Judge,
): NostrEvent[] {
  const found = indexPrsByTip(prs, tipEvents, coordinates, judge).get(commitId);
  return Array.from(found?.values() ?? []).sort((a, b) => (a.id < b.id ? -1 : 1));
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
