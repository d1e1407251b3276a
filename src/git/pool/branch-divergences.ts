import { workInSlices } from "@/lib/hand-back-thread";
import { unique } from "@/lib/sets";
import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import type { GitServerPool } from "./git-server-pool";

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

interface Place {
  /** Undefined behind the first commit. */
  landmark: string | undefined;
  /** It can't be newer than this. */
  time: number;
}

/** Goes back along first parents for as long as they are among the commits. */
function followMainLine({ landmark, time }: Place, commits: readonly GitCommit[]): Place {
  const byId = new Map(commits.map((commit) => [commit.hash, commit]));
  const place = { landmark, time };
  for (;;) {
    const commit = place.landmark && byId.get(place.landmark);
    if (!commit) return place;
    place.landmark = commit.parents[0];
    place.time = Math.min(place.time, commitTimestamp(commit));
  }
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
  /** Where branches parted from the base, by what a server says, and the times of these commits; NaN without one. */
  private readonly partings = new Map<string, number>();
  private hasNewPartings = false;
  /** Undefined once the base has been read to its first commits. */
  private landmark: string | undefined;
  /** It can't be newer than this. */
  private landmarkTime = Infinity;
  /** Some branches parted farther back than may be read. */
  private isTooLong = false;
  /** Commits behind the landmark to which branches lead that don't lead to the landmark itself. */
  private passed = new Set<string>();
  /** Commits behind the landmark that the base leads to by other ways as well, as with merges of older branches. */
  private sideEnds: readonly string[] = [];

  constructor(private readonly pool: Pick<GitServerPool, "getCommits" | "getCommitsBeyond">) {}

  /**
   * By tip, for those that servers have. Undefined when no server can tell it in this way. What was read before isn't asked
   * for again.
   */
  async measure(
    base: string,
    branchTips: readonly string[],
    signal: AbortSignal,
  ): Promise<ReadonlyMap<string, BranchDivergence> | undefined> {
    const tips = unique(branchTips);
    if (base !== this.base && !(await this.moveOn(base, signal))) this.startAnew(base);
    const news = tips.filter((tip) => tip !== base && !this.asked.has(tip));
    // One that is missing would fail the question for all.
    const found = await this.pool.getCommits(news, signal);
    const isRead = (await this.readOwn(base, [...found.keys()], signal)) && (await this.readBase(signal));
    if (!isRead || signal.aborted) return undefined;
    for (;;) {
      const divergences = await workInSlices(this.compareAll(tips), signal);
      const isDone = [...divergences.values()].every(({ kind }) => kind !== "unknown");
      if (isDone || !(await this.readPastLandmark(signal))) return divergences;
    }
  }

  private startAnew(base: string): void {
    this.base = base;
    this.landmark = base;
    this.landmarkTime = Infinity;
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

  private async readOwn(base: string, tips: readonly string[], signal: AbortSignal): Promise<boolean> {
    const own =
      tips.length > 0 ? await this.pool.getCommitsBeyond(tips, [base], MOST_OWN_COMMITS, signal) : [];
    if (own === undefined || signal.aborted) return false;
    if (typeof own === "number" && tips.length > 1) {
      const half = Math.ceil(tips.length / 2);
      const [some, others] = [tips.slice(0, half), tips.slice(half)];
      return (await this.readOwn(base, some, signal)) && this.readOwn(base, others, signal);
    }
    for (const tip of tips) this.asked.add(tip);
    if (typeof own === "number") {
      for (const tip of tips) this.partings.set(tip, Number.NaN);
      return true;
    }
    for (const commit of own) this.commits.add(commit, "own");
    const ends = [...tips, ...own.flatMap(({ parents }) => parents)].filter((id) => !this.commits.has(id));
    const commits = await this.pool.getCommits([base, ...ends], signal);
    this.landmarkTime = Math.min(this.landmarkTime, commitTimestamp(commits.get(base)) ?? Infinity);
    for (const id of ends) this.partings.set(id, commitTimestamp(commits.get(id)) ?? Number.NaN);
    this.hasNewPartings ||= ends.length > 0;
    return true;
  }

  /**
   * Reads so much of the base that the partings are among it, as far as it may: first to one of the newer ones, which tells
   * how many commits come with each year.
   */
  private async readBase(signal: AbortSignal): Promise<boolean> {
    const room = MOST_BASE_COMMITS - this.commits.baseCount;
    if (this.landmark === undefined || room <= 0 || !this.hasNewPartings) return true;
    const read: GitCommit[] = [];
    let place: Place = { landmark: this.landmark, time: this.landmarkTime };
    /** The newest first. */
    let open = [...this.partings].filter(([id]) => !this.commits.has(id)).sort(([, a], [, b]) => b - a);
    let since = open[open.length >> 2]?.[1] ?? Number.NaN;
    for (let step = 0; step < MOST_STEPS && place.landmark !== undefined; step++) {
      const { landmark, time } = place;
      open = open.filter((parting) => parting[0] !== landmark && parting[1] <= time);
      const mayGoOn = read.length < room / 2;
      const [next, nextTime] =
        open.findLast((parting) => parting[1] >= since) ??
        (mayGoOn ? open[open.length >> 1] : undefined) ??
        [];
      if (next === undefined || nextTime === undefined) break;
      const part = await this.pool.getCommitsBeyond([landmark], [next], room - read.length, signal);
      if (part === undefined) return false;
      const count = typeof part === "number" ? part : part.length;
      this.isTooLong ||= typeof part === "number";
      if (typeof part === "object") {
        read.push(...part);
        place = followMainLine(place, part);
        const known = new Set(part.map(({ hash }) => hash));
        open = open.filter(([id]) => !known.has(id));
      }
      since = place.time - ((time - nextTime) * (room - read.length) * CAUTION) / Math.max(count, 1);
    }
    this.hasNewPartings = false;
    const isLeft = open.some(([id, time]) => id !== place.landmark && time <= place.time);
    this.isTooLong ||= isLeft && read.length > room / 2;
    return this.addToBase(place, read, room, signal);
  }

  /** Branches that parted from others, which were merged since, may lead past the landmark. */
  private async readPastLandmark(signal: AbortSignal): Promise<boolean> {
    const { landmark, landmarkTime: time, passed } = this;
    this.passed = new Set();
    const commits = await this.pool.getCommits([...passed], signal);
    for (const [id, commit] of commits) this.partings.set(id, commitTimestamp(commit));
    this.hasNewPartings = passed.size > 0;
    if (!(await this.readBase(signal)) || this.landmark !== landmark) return this.landmark !== landmark;
    if (landmark === undefined || this.isTooLong) return false;
    const room = MOST_BASE_COMMITS - this.commits.baseCount;
    const rest = await this.pool.getCommitsBeyond([landmark], [], room, signal);
    this.isTooLong = typeof rest !== "object";
    return (
      typeof rest === "object" && this.addToBase(followMainLine({ landmark, time }, rest), rest, room, signal)
    );
  }

  /** Beside the main line, merged branches may lead farther back. */
  private async addToBase(
    { landmark, time }: Place,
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

  /** A commit that wasn't read. One that is newer than the landmark was kept back by a server. */
  private isBehindLandmark(id: string): boolean {
    const time = this.partings.get(id);
    return time === undefined || time <= this.landmarkTime;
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
    if (!isWhole || !gaps.every((id) => this.isBehindLandmark(id))) return { kind: "unknown" };
    return { kind: "apart", ahead: own, behind: this.commits.baseCount - ofBase };
  }
}
