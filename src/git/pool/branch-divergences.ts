import { workInSlices } from "@/lib/hand-back-thread";
import { InOrder } from "@/lib/in-order";
import { unique } from "@/lib/sets";
import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import type { GitServerPool } from "./git-server-pool";
import type { GitPoolState } from "./pool-state";

/** How a branch stands to the one that it is compared with. */
export type BranchDivergence =
  /** In commits since they parted. */
  | { kind: "apart"; ahead: number; behind: number }
  /** They share no commit at all. */
  | { kind: "unrelated" }
  /** They parted too long ago to count, or in commits that no server has. */
  | { kind: "unknown" };

/** What branches may have beyond the one that they are compared with, all together. */
const MOST_OWN_COMMITS = 5_000;
/** So far back goes what is read of that one: less than two megabytes. */
const MOST_BASE_COMMITS = 8_000;
/** A base that has moved on by more than this is as good as another one. */
const MOST_ADDED_COMMITS = 500;
/** Each try costs a request. */
const MOST_STEPS = 4;
/** What is aimed at, of the commits that may still be read: a time says only roughly how many there are. */
const CAUTION = 0.7;

/** Commits by number: hundreds of branches walk along thousands of them. */
class CommitNumbers {
  private readonly numbers = new Map<string, number>();
  private readonly ids: string[] = [];
  /** Undefined for commits that are only known as parents. */
  private readonly parents: (readonly number[] | undefined)[] = [];
  private readonly isOfBase: boolean[] = [];
  /** The last walk that came by. */
  private readonly walks: number[] = [];
  private walk = 0;
  baseCount = 0;

  private numberOf(id: string): number {
    const known = this.numbers.get(id);
    if (known !== undefined) return known;
    const number = this.numbers.size;
    this.numbers.set(id, number);
    this.ids.push(id);
    this.walks.push(0);
    return number;
  }

  has(id: string): boolean {
    const number = this.numbers.get(id);
    return number !== undefined && this.parents[number] !== undefined;
  }

  add({ hash, parents }: GitCommit, side: "own" | "base"): void {
    const number = this.numberOf(hash);
    this.parents[number] = parents.map((id) => this.numberOf(id));
    if (side === "own" || this.isOfBase[number]) return;
    this.isOfBase[number] = true;
    this.baseCount++;
  }

  /** What a commit leads to, as far as it is known, and no farther than the landmark. */
  walkFrom(tip: string, landmark: string | undefined) {
    const walk = ++this.walk;
    const start = this.numberOf(tip);
    const goal = landmark && this.numberOf(landmark);
    const found = { own: 0, ofBase: 0, gaps: [] as string[], reachesLandmark: false };
    const stack = [start];
    this.walks[start] = walk;
    for (let next = stack.pop(); next !== undefined; next = stack.pop()) {
      const parents = next === goal ? [] : this.parents[next];
      if (next === goal) found.reachesLandmark = true;
      else if (!parents) found.gaps.push(this.ids[next] ?? "");
      else if (this.isOfBase[next]) found.ofBase++;
      else found.own++;
      for (const parent of parents ?? []) {
        if (this.walks[parent] === walk) continue;
        this.walks[parent] = walk;
        stack.push(parent);
      }
    }
    return found;
  }
}

/** Goes back along first parents for as long as they are among the commits. Undefined behind the first commit. */
function followMainLine(from: string, commits: readonly GitCommit[]): string | undefined {
  const parents = new Map(commits.map((commit) => [commit.hash, commit.parents[0]]));
  let id: string | undefined = from;
  while (id !== undefined && parents.has(id)) id = parents.get(id);
  return id;
}

/** Parts branches so that one server has all of each part: mirrors keep what was deleted elsewhere, or lag behind. */
function splitByServer(tips: readonly string[], { urls }: Pick<GitPoolState, "urls">): string[][] {
  const servers = [...urls.values()].map(
    ({ infoRefs }) => new Set([...(infoRefs?.refs.values() ?? [])].map(({ commitId }) => commitId)),
  );
  const parts: string[][] = [];
  let left = [...tips];
  while (left.length > 0) {
    const [most = []] = servers
      .map((commits) => left.filter((tip) => commits.has(tip)))
      .sort((a, b) => b.length - a.length);
    const part = most.length > 0 ? most : left;
    parts.push(part);
    const known = new Set(part);
    left = left.filter((tip) => !known.has(tip));
  }
  return parts;
}

/**
 * Tells of many branches how they stand to one, their base, with a few requests for all of them. Git servers work out what
 * the branches have beyond it, and what it has beyond a landmark: an old commit of its main line. Whoever leads there has
 * all that lies behind it, so nothing older has to be read.
 */
export class BranchDivergences {
  private base: string | undefined;
  private commits = new CommitNumbers();
  private readonly asked = new Set<string>();
  /**
   * Where branches parted from the base, by what a server says, and the times of these commits, if they have one. Branches
   * that are too long to be read stand here themselves, as older than everything. Those that the landmark can't lead to are
   * newer than everything.
   */
  private readonly partings = new Map<string, number | undefined>();
  private hasNewPartings = false;
  /** Undefined once the base has been read to its first commits. */
  private landmark: string | undefined;
  /** It isn't newer than this, if dates are right. */
  private landmarkTime = -Infinity;
  /** Some branches parted farther back than may be read. */
  private isTooLong = false;
  /** Commits behind the landmark to which branches lead that don't lead to the landmark itself. */
  private passed = new Set<string>();
  /** Commits behind the landmark that the base leads to by other ways as well, as with merges of older branches. */
  private sideEnds: readonly string[] = [];
  private readonly order = new InOrder();

  constructor(private readonly pool: Pick<GitServerPool, "getCommits" | "getCommitsBeyond" | "getState">) {}

  /**
   * By tip, for those that servers have. Undefined when no server can tell it in this way. What was read before isn't asked
   * for again.
   */
  measure(
    base: string,
    branchTips: readonly string[],
    signal: AbortSignal,
  ): Promise<ReadonlyMap<string, BranchDivergence> | undefined> {
    // One that is given up may still be at work on what the next one builds on.
    return this.order.run("", () => this.measureNext(base, unique(branchTips), signal));
  }

  private async measureNext(
    base: string,
    tips: readonly string[],
    signal: AbortSignal,
  ): Promise<ReadonlyMap<string, BranchDivergence> | undefined> {
    const isKnown = base === this.base || (await this.moveOn(base, signal));
    if (signal.aborted) return undefined;
    if (!isKnown) this.startAnew(base);
    const news = tips.filter((tip) => tip !== base && !this.asked.has(tip));
    // One that is missing would fail the question for all.
    const found = await this.pool.getCommits(news, signal);
    for (const part of splitByServer([...found.keys()], this.pool.getState()))
      await this.readOwn(base, part, signal);
    const isTold = found.size === 0 || this.asked.size > 0;
    const isRead = isTold && (await this.readBase(signal));
    if (!isRead || signal.aborted) return undefined;
    for (;;) {
      await this.checkDates(signal);
      const divergences = await workInSlices(this.compareAll(tips), signal);
      const isDone = [...divergences.values()].every(({ kind }) => kind !== "unknown");
      if (isDone || !(await this.readPastLandmark(signal))) return divergences;
    }
  }

  private startAnew(base: string): void {
    this.base = base;
    this.landmark = base;
    this.landmarkTime = -Infinity;
    this.commits = new CommitNumbers();
    this.passed = new Set();
    this.isTooLong = false;
    this.sideEnds = [];
    this.asked.clear();
    this.partings.clear();
  }

  /** While people look at the list, the base may get some more commits. */
  private async moveOn(base: string, signal: AbortSignal): Promise<boolean> {
    if (this.base === undefined) return false;
    const added = await this.pool.getCommitsBeyond([base], [this.base], MOST_ADDED_COMMITS, signal);
    const isFurther =
      typeof added === "object" && added.some(({ parents }) => parents.includes(this.base ?? ""));
    if (!isFurther || signal.aborted) return false;
    for (const commit of added) this.commits.add(commit, "base");
    this.noteSideEnds(added);
    this.base = base;
    return true;
  }

  private async readOwn(base: string, tips: readonly string[], signal: AbortSignal): Promise<void> {
    const own = await this.pool.getCommitsBeyond(tips, [base], MOST_OWN_COMMITS, signal);
    if (own === undefined || signal.aborted) return;
    if (typeof own === "number" && tips.length > 1) {
      const half = Math.ceil(tips.length / 2);
      await this.readOwn(base, tips.slice(0, half), signal);
      return this.readOwn(base, tips.slice(half), signal);
    }
    if (typeof own === "number") {
      for (const tip of tips) this.partings.set(tip, -Infinity);
    } else {
      for (const commit of own) this.commits.add(commit, "own");
      const leftTo = [...tips, ...own.flatMap(({ parents }) => parents)];
      const ends = unique([base, ...leftTo.filter((id) => !this.commits.has(id))]);
      const commits = await this.pool.getCommits(ends, signal);
      if (commits.size < ends.length) return;
      for (const [id, commit] of commits) this.partings.set(id, commitTimestamp(commit));
      if (this.landmark === base) this.landmarkTime = this.partings.get(base) ?? this.landmarkTime;
      this.hasNewPartings = true;
    }
    for (const tip of tips) this.asked.add(tip);
  }

  /**
   * Reads so much of the base that the partings are among it, as far as it may: first to one of the newer ones, which tells
   * how many commits come with each year.
   */
  private async readBase(signal: AbortSignal): Promise<boolean> {
    const room = MOST_BASE_COMMITS - this.commits.baseCount;
    if (this.landmark === undefined || room <= 0 || !this.hasNewPartings) return true;
    const read: GitCommit[] = [];
    /** The newest first. */
    let open = [...this.partings]
      .flatMap(([id, time]) => (time === undefined || time === -Infinity ? [] : [[id, time] as const]))
      .filter(([id]) => id !== this.landmark && !this.commits.has(id))
      .sort(([, a], [, b]) => b - a);
    let landmark: string | undefined = this.landmark;
    let time = Math.max(this.landmarkTime, open[0]?.[1] ?? -Infinity);
    let since = open[open.length >> 2]?.[1] ?? Number.NaN;
    for (let step = 0; step < MOST_STEPS && landmark !== undefined; step++) {
      open = open.filter((parting) => parting[0] !== landmark && parting[1] <= time);
      const mayGoOn = read.length < room / 2;
      const [next, nextTime] =
        open.findLast((parting) => parting[1] >= since) ??
        (mayGoOn ? open[open.length >> 1] : undefined) ??
        [];
      if (next === undefined || nextTime === undefined) break;
      const part = await this.pool.getCommitsBeyond([landmark], [next], room - read.length, signal);
      if (part === undefined) return false;
      const span = time - nextTime;
      const count = typeof part === "number" ? part : part.length;
      this.isTooLong ||= typeof part === "number";
      if (typeof part === "object") {
        read.push(...part);
        landmark = followMainLine(landmark, part);
        time = nextTime;
        // The main line has passed it by, so the landmark lies behind it.
        if (landmark !== next) this.partings.set(next, Infinity);
        const known = new Set([next, ...part.map(({ hash }) => hash)]);
        open = open.filter(([id]) => !known.has(id));
      }
      since = time - (span * (room - read.length) * CAUTION) / Math.max(count, 1);
    }
    const isLeft = open.some((parting) => parting[0] !== landmark && parting[1] <= time);
    this.isTooLong ||= isLeft && read.length > room / 2;
    if (!(await this.addToBase(landmark, time, read, room, signal))) return false;
    this.hasNewPartings = false;
    return true;
  }

  /**
   * Branches that parted from others, which were merged since, may lead past the landmark. Gives whether that one lies
   * farther back now: servers may answer without telling anything.
   */
  private async readPastLandmark(signal: AbortSignal): Promise<boolean> {
    const { landmark, landmarkTime, passed } = this;
    this.passed = new Set();
    const commits = await this.pool.getCommits([...passed], signal);
    for (const [id, commit] of commits) this.partings.set(id, commitTimestamp(commit));
    this.hasNewPartings ||= passed.size > 0;
    const isRead = await this.readBase(signal);
    if (!isRead || this.landmark !== landmark) return this.landmark !== landmark;
    if (landmark === undefined || this.isTooLong) return false;
    const room = MOST_BASE_COMMITS - this.commits.baseCount;
    const rest = await this.pool.getCommitsBeyond([landmark], [], room, signal);
    this.isTooLong = typeof rest === "number";
    if (typeof rest !== "object") return false;
    await this.addToBase(followMainLine(landmark, rest), landmarkTime, rest, room, signal);
    return this.landmark !== landmark;
  }

  /** Beside the main line, merged branches may lead farther back. */
  private async addToBase(
    landmark: string | undefined,
    time: number,
    read: readonly GitCommit[],
    room: number,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (landmark === this.landmark) return true;
    // What the base leads to was to be left out of what was read before: some servers send it all the same.
    if (landmark !== undefined && this.commits.has(landmark)) return false;
    const known = new Set(read.map(({ hash }) => hash));
    const isBehind = (id: string) => id !== landmark && !known.has(id) && !this.commits.has(id);
    const ends = unique([...this.sideEnds, ...read.flatMap(({ parents }) => parents)]).filter(isBehind);
    const others = landmark === undefined ? [] : [landmark];
    const sides = ends.length > 0 ? await this.pool.getCommitsBeyond(ends, others, room, signal) : [];
    if (sides === undefined || signal.aborted) return false;
    if (typeof sides === "number") return true;
    for (const commit of [...read, ...sides]) this.commits.add(commit, "base");
    this.landmark = landmark;
    this.landmarkTime = time;
    this.noteSideEnds([...read, ...sides]);
    return true;
  }

  private noteSideEnds(commits: readonly GitCommit[]): void {
    const ends = unique([...this.sideEnds, ...commits.flatMap(({ parents }) => parents)]);
    this.sideEnds = ends.filter((id) => id !== this.landmark && !this.commits.has(id));
  }

  /** A commit that wasn't read, though the landmark can't lead to it, if dates are right: servers keep some back. */
  private seemsKeptBack(id: string): boolean {
    if (!this.partings.has(id) || this.commits.has(id)) return false;
    return (this.partings.get(id) ?? Infinity) > this.landmarkTime;
  }

  /** Dates may be years wrong, so a server is asked whether the landmark leads there all the same. */
  private async checkDates(signal: AbortSignal): Promise<void> {
    const { landmark, landmarkTime, partings } = this;
    const doubtful = [...partings.keys()].filter((id) => id !== landmark && this.seemsKeptBack(id));
    if (landmark === undefined || doubtful.length === 0) return;
    const beyond = await this.pool.getCommitsBeyond(doubtful, [landmark], MOST_BASE_COMMITS, signal);
    if (typeof beyond !== "object") return;
    const keptBack = new Set(beyond.map(({ hash }) => hash));
    for (const id of doubtful) if (!keptBack.has(id)) partings.set(id, landmarkTime);
  }

  private *compareAll(tips: readonly string[]): Generator<void, Map<string, BranchDivergence>> {
    const found = new Map<string, BranchDivergence>();
    for (const tip of tips) {
      if (tip === this.base || this.asked.has(tip)) found.set(tip, this.compare(tip));
      yield;
    }
    return found;
  }

  private compare(tip: string): BranchDivergence {
    if (tip === this.base) return { kind: "apart", ahead: 0, behind: 0 };
    const { own, ofBase, gaps, reachesLandmark } = this.commits.walkFrom(tip, this.landmark);
    if (gaps.length === 0 && !reachesLandmark && ofBase === 0) return { kind: "unrelated" };
    const isWhole = this.landmark === undefined ? gaps.length === 0 : reachesLandmark;
    if (!isWhole) for (const id of gaps) if (!this.partings.has(id)) this.passed.add(id);
    if (!isWhole || gaps.some((id) => this.seemsKeptBack(id))) return { kind: "unknown" };
    return { kind: "apart", ahead: own, behind: this.commits.baseCount - ofBase };
  }
}
