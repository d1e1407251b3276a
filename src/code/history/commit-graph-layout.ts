import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp } from "@/git/objects/commit-text";

/** Between the centres of two lanes, in pixels like all sizes here. All of them grow with the text. */
const LANE_PITCH = 14;
/** Lanes beyond are drawn on the last of these. */
const MAX_GRAPH_LANES = 8;
export const COMMIT_ROW_HEIGHT = 36;
export const COMPACT_COMMIT_ROW_HEIGHT = 26;

export const LANE_COLORS = [
  "#ec4899",
  "#3b82f6",
  "#10b981",
  "#f59e0b",
  "#8b5cf6",
  "#06b6d4",
  "#ef4444",
  "#84cc16",
  "#f97316",
  "#14b8a6",
] as const;

export interface GraphEdge {
  /** The lanes where the line starts and ends, top to bottom. */
  from: number;
  to: number;
  /** Counts through `LANE_COLORS`. */
  color: number;
  /**
   * "in" comes from a child and ends in the dot, "out" leads from the dot to a parent, "pass" has nothing to do with
   * this commit. Stubs say that there is more history than the list shows: below the dot, or above it.
   */
  kind: "in" | "out" | "pass" | "stub" | "stub-in";
}

export interface GraphRow {
  commit: GitCommit;
  /** Where the dot stands. */
  lane: number;
  color: number;
  isMerge: boolean;
  edges: readonly GraphEdge[];
}

interface CommitGraphLayout {
  /** Children before their parents. */
  rows: readonly GraphRow[];
  laneCount: number;
}

interface MergedInGroups {
  /** The commits made on the branch itself. */
  spine: readonly GitCommit[];
  /** What each merge brought in, newest first, by the merge's hash. */
  groups: ReadonlyMap<string, readonly GitCommit[]>;
}

/** The centre of a lane within the graph. */
export function laneCenterX(lane: number): number {
  return LANE_PITCH / 2 + Math.min(lane, MAX_GRAPH_LANES - 1) * LANE_PITCH;
}

export function graphWidth(laneCount: number): number {
  return Math.min(laneCount, MAX_GRAPH_LANES) * LANE_PITCH;
}

const timeOf = (commit: GitCommit) => commitTimestamp(commit) ?? 0;

function firstByHash(commits: readonly GitCommit[]): Map<string, GitCommit> {
  const byHash = new Map<string, GitCommit>();
  for (const commit of commits) if (!byHash.has(commit.hash)) byHash.set(commit.hash, commit);
  return byHash;
}

/** Children before their parents, and newest first among those that may follow. */
function topoSortCommits(commits: ReadonlyMap<string, GitCommit>): GitCommit[] {
  const childCounts = new Map<string, number>();
  for (const { parents } of commits.values()) {
    for (const parent of parents) {
      if (commits.has(parent)) childCounts.set(parent, (childCounts.get(parent) ?? 0) + 1);
    }
  }
  /** Oldest first: the next one is taken from the end. */
  const ready = [...commits.values()]
    .filter(({ hash }) => !childCounts.has(hash))
    .sort((a, b) => timeOf(a) - timeOf(b));
  const sorted: GitCommit[] = [];
  for (let commit = ready.pop(); commit; commit = ready.pop()) {
    sorted.push(commit);
    for (const hash of commit.parents) {
      const parent = commits.get(hash);
      const childCount = childCounts.get(hash);
      if (!parent || childCount === undefined) continue;
      if (childCount > 1) {
        childCounts.set(hash, childCount - 1);
        continue;
      }
      childCounts.delete(hash);
      const time = timeOf(parent);
      const olderIndex = ready.findLastIndex((other) => timeOf(other) <= time);
      ready.splice(olderIndex + 1, 0, parent);
    }
  }
  return sorted;
}

/** A lane on its way down to a commit. */
interface Lane {
  awaiting: string;
  color: number;
}

class Lanes {
  #slots: (Lane | undefined)[] = [];
  #colorsUsed = 0;

  nextColor(): number {
    return this.#colorsUsed++ % LANE_COLORS.length;
  }

  firstFree(): number {
    const free = this.#slots.indexOf(undefined);
    return free < 0 ? this.#slots.length : free;
  }

  set(index: number, lane: Lane | undefined): void {
    this.#slots[index] = lane;
    while (this.#slots.length > 0 && !this.#slots.at(-1)) this.#slots.pop();
  }

  /** The occupied lanes, leftmost first. */
  occupied(): (Lane & { index: number })[] {
    return this.#slots.flatMap((lane, index) => (lane ? { ...lane, index } : []));
  }
}

/** Gives every commit a place in the graph, and the lines that run through its row. */
export function layoutCommitGraph(
  commits: readonly GitCommit[],
  {
    continuesAbove = false,
    continuesBelow = false,
  }: {
    /** Commits without a child in the list have one elsewhere. */
    continuesAbove?: boolean;
    /** Commits without any parent have one elsewhere. */
    continuesBelow?: boolean;
  } = {},
): CommitGraphLayout {
  const byHash = firstByHash(commits);
  const withChild = new Set(continuesAbove ? commits.flatMap(({ parents }) => parents) : []);
  const lanes = new Lanes();
  let laneCount = 0;
  const rows = topoSortCommits(byHash).map((commit): GraphRow => {
    const { hash, parents } = commit;
    const before = lanes.occupied();
    const incoming = before.filter(({ awaiting }) => awaiting === hash);
    const lane = incoming[0]?.index ?? lanes.firstFree();
    const color = incoming[0]?.color ?? lanes.nextColor();
    const edges: GraphEdge[] = [];
    for (const { index, color } of incoming) {
      edges.push({ from: index, to: lane, color, kind: "in" });
      lanes.set(index, undefined);
    }
    if (continuesAbove && !withChild.has(hash)) edges.push({ from: lane, to: lane, color, kind: "stub-in" });
    for (const { index, color, awaiting } of before) {
      if (awaiting !== hash) edges.push({ from: index, to: index, color, kind: "pass" });
    }

    const stub: GraphEdge = { from: lane, to: lane, color, kind: "stub" };
    let ownLaneTaken = false;
    for (const [position, parent] of parents.entries()) {
      if (!byHash.has(parent)) {
        if (!edges.includes(stub)) edges.push(stub);
        continue;
      }
      const joined = position > 0 ? lanes.occupied().find(({ awaiting }) => awaiting === parent) : undefined;
      if (joined) {
        edges.push({ from: lane, to: joined.index, color: joined.color, kind: "out" });
        continue;
      }
      const to = ownLaneTaken ? lanes.firstFree() : lane;
      const lineColor = ownLaneTaken ? lanes.nextColor() : color;
      ownLaneTaken = true;
      lanes.set(to, { awaiting: parent, color: lineColor });
      edges.push({ from: lane, to, color: lineColor, kind: "out" });
    }
    if (continuesBelow && parents.length === 0) edges.push(stub);

    laneCount = Math.max(laneCount, lane + 1, ...edges.map(({ from, to }) => Math.max(from, to) + 1));
    return { commit, lane, color, isMerge: parents.length > 1, edges };
  });
  return { rows, laneCount };
}

/**
 * Sets the commits made on a branch apart from those that its merges brought in. Undefined when there are none, or
 * when the list is no whole history of one branch.
 */
export function findMergedInGroups(commits: readonly GitCommit[]): MergedInGroups | undefined {
  const byHash = firstByHash(commits);
  const withChild = new Set(commits.flatMap(({ parents }) => parents));
  const heads = [...byHash.values()].filter(({ hash }) => !withChild.has(hash));
  const [head] = heads;
  if (!head || heads.length > 1) return undefined;

  const spine = new Map<string, GitCommit>();
  for (let commit: GitCommit | undefined = head; commit && !spine.has(commit.hash); ) {
    spine.set(commit.hash, commit);
    commit = byHash.get(commit.parents[0] ?? "");
  }

  const grouped = new Set<string>();
  const groups = new Map<string, readonly GitCommit[]>();
  for (const { hash: merge, parents } of spine.values()) {
    const group: GitCommit[] = [];
    const stack = parents.slice(1);
    for (let hash = stack.pop(); hash !== undefined; hash = stack.pop()) {
      const commit = byHash.get(hash);
      if (!commit || spine.has(hash) || grouped.has(hash)) continue;
      grouped.add(hash);
      group.push(commit);
      stack.push(...commit.parents);
    }
    if (group.length > 0)
      groups.set(
        merge,
        group.sort((a, b) => timeOf(b) - timeOf(a)),
      );
  }
  if (groups.size === 0 || spine.size + grouped.size < byHash.size) return undefined;
  return { spine: [...byHash.values()].filter(({ hash }) => spine.has(hash)), groups };
}

/** Stands in for commits of which only the subjects are known, oldest first, so that a graph can be drawn of them. */
export function displayCommitsFromSubjects(
  rows: readonly { hash: string; subject: string }[],
  baseCommit?: string,
): GitCommit[] {
  return rows.map(({ hash, subject }, index) => {
    const parent = index === 0 ? baseCommit : rows[index - 1]?.hash;
    const nobody = { name: "", email: "", timestamp: index, timezone: "+0000" };
    return {
      hash,
      tree: "",
      parents: parent === undefined ? [] : [parent],
      author: nobody,
      committer: nobody,
      message: subject,
    };
  });
}
