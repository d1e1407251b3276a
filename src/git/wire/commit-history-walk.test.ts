/*
 * Runs the history walk against a server made up in memory and checks both the commits it lists
 * and the requests it makes for them. A test describes a history as names with their parents, and
 * `play` turns that into commits, a source to fetch from and a `walk` that gives back names. Walks
 * from one `play` share what was sent, the request log and the list of missing commits, so a
 * second walk shows what is reused. The last tests pass the listed commits to `isWholeHistory`,
 * which has to tell a history that ended from one that was cut off.
 */
import { expect, test } from "vitest";
import type { GitCommit } from "../objects/commit-objects";
import { TooMuchDataError } from "../objects/git-data-error";
import { isWholeHistory, walkCommitHistory } from "./commit-history-walk";
import { MissingRefError } from "./git-errors";

const person = (timestamp: number) => ({
  name: "Ada",
  email: "ada@example.org",
  timestamp,
  timezone: "+0000",
});

/** A server with the given commits (parents by name), and a client that remembers what it was sent. */
function play(parentsOf: Record<string, string[]>, refuse?: (depth: number) => Error | undefined) {
  // The order of the keys sets the age, so a child has to be written before its parents. Names
  // must not look like whole numbers, because JavaScript moves such keys to the front.
  const names = Object.keys(parentsOf);
  const commits = new Map(
    names.map((hash, i): [string, GitCommit] => {
      // Of three names the first gets timestamp 3 and the last gets 1, so no two commits are
      // equally old.
      const author = person(names.length - i);
      return [
        hash,
        { hash, tree: "", parents: parentsOf[hash] ?? [], author, committer: author, message: "" },
      ];
    }),
  );
  const known = new Map<string, GitCommit>();
  // `sent` stays undefined where a request failed, which keeps refused requests apart from
  // answered ones.
  const requests: { tips: readonly string[]; depth: number; sent?: number }[] = [];
  const missing: string[] = [];
  const source = {
    peek: (id: string) => known.get(id),
    isMissing: (id: string) => missing.includes(id),
    markMissing: (id: string) => missing.push(id),
    async fetch(tips: readonly string[], depth: number) {
      const request: (typeof requests)[number] = { tips, depth };
      // Logged before anything can throw, so that refused attempts count as well.
      requests.push(request);
      const failure = refuse?.(depth);
      if (failure) throw failure;
      // One unknown tip fails the whole request, whereas an unknown parent further down is left
      // out of the answer without an error.
      if (tips.some((tip) => !commits.has(tip))) throw new MissingRefError();
      const sent = new Map<string, GitCommit>();
      let ring = [...tips];
      // Depth counts the tips themselves: with depth 1 only they are sent, with depth 2 their
      // parents too.
      for (let step = 0; step < depth; step++) {
        const found = ring.flatMap((id) => commits.get(id) ?? []).filter(({ hash }) => !sent.has(hash));
        for (const commit of found) sent.set(commit.hash, commit);
        ring = found.flatMap(({ parents }) => parents);
      }
      // Only a finished answer gets here, so a refused request leaves nothing for `peek` to find.
      for (const [hash, commit] of sent) known.set(hash, commit);
      request.sent = sent.size;
      return [...sent.values()];
    },
  };
  const walk = async (tip: string, maximum: number, stop?: string) =>
    (await walkCommitHistory(source, tip, maximum, stop)).map(({ hash }) => hash);
  return { walk, requests, missing, commits };
}

/**
 * `line(3)` gives c0 → c1 → c2, and the last commit has `end` as its parents, by default none.
 */
const line = (length: number, end: string[] = []) =>
  Object.fromEntries(Array.from({ length }, (_, i) => [`c${i}`, i + 1 < length ? [`c${i + 1}`] : end]));

test("reads a long line in a few requests, and none for what it has", async () => {
  const { walk, requests } = play(line(5000));
  expect(await walk("c0", 4000)).toEqual(Array.from({ length: 4000 }, (_, i) => `c${i}`));
  expect(requests.length).toBeLessThan(10);
  const soFar = requests.length;
  expect(await walk("c1", 100)).toHaveLength(100);
  // c1 to c100 are among the 4000 commits already sent, so the second walk must not ask at all.
  expect(requests.length).toBe(soFar);
});

test("asks for all side branches at once and lists each commit once", async () => {
  const branches = Object.fromEntries(
    Array.from({ length: 30 }, (_, i) => [`m${i}`, [i < 29 ? `m${i + 1}` : "root", `s${i}`]]),
  );
  const sides = Object.fromEntries(Array.from({ length: 30 }, (_, i) => [`s${i}`, ["root"]]));
  const { walk, requests } = play({ ...branches, ...sides, root: [] });
  const history = await walk("m0", 100);
  // 30 merges, 30 side commits and the root they share make 61.
  expect(history).toHaveLength(61);
  expect(new Set(history).size).toBe(61);
  expect(requests.length).toBeLessThan(5);
});

test("asks for few steps first, then for what the list still lacks", async () => {
  const { walk, requests } = play(line(500));
  expect(await walk("c0", 50)).toHaveLength(50);
  // The second request starts at c15, the first commit not sent yet, and asks for the 35 that 50
  // still lacks.
  expect(requests).toEqual([
    { tips: ["c0"], depth: 15, sent: 15 },
    { tips: ["c15"], depth: 35, sent: 35 },
  ]);
});

test("has little sent twice or in vain where every step back is a merge", async () => {
  // Each merge brings in three commits that parted from the line up to twelve merges before.
  const merges = Array.from({ length: 3_000 }, (_, i): [string, string[]][] => [
    [`m${i}`, [`m${i + 1}`, `a${i}`]],
    [`a${i}`, [`b${i}`]],
    [`b${i}`, [`c${i}`]],
    [`c${i}`, [`m${i + 1 + ((i * 7) % 12)}`]],
  ]);
  const { walk, requests } = play(Object.fromEntries(merges.flat()));
  // The same source serves all four walks, so the limits below cover their sum: fewer than 7,000
  // commits sent for a longest list of 5,000.
  for (const maximum of [15, 240, 960, 5_000]) expect(await walk("m0", maximum)).toHaveLength(maximum);
  expect(requests.reduce((sum, { sent = 0 }) => sum + sent, 0)).toBeLessThan(7_000);
  expect(requests.length).toBeLessThan(10);
});

test("lists the newest first, whichever branch they come from, so that a list only grows at its end", async () => {
  // Three branches, each older than the one before.
  const branch = (name: string) =>
    Array.from({ length: 20 }, (_, i): [string, string[]] => [
      `${name}${i}`,
      [i < 19 ? `${name}${i + 1}` : "root"],
    ]);
  const commits = [["m", ["a0", "b0", "c0"]], ...["a", "b", "c"].flatMap(branch), ["root", []]];
  const { walk } = play(Object.fromEntries(commits));
  // The commits are written from newest to oldest, so their order here is the expected one: m,
  // then all of a, b and c, then the root.
  const whole = commits.map(([name]) => name);
  expect(await walk("m", 100)).toEqual(whole);
  expect(await walk("m", 30)).toEqual(whole.slice(0, 30));
});

test("does not go beyond the stop commit", async () => {
  const { walk } = play(line(50));
  // The stop commit itself is still listed.
  expect(await walk("c0", 40, "c4")).toEqual(["c0", "c1", "c2", "c3", "c4"]);
});

test("asks for less when an answer was too big, and gives up at a single step", async () => {
  const tooBig = new TooMuchDataError();
  const picky = play(line(50), (depth) => (depth > 3 ? tooBig : undefined));
  expect(await picky.walk("c0", 5)).toHaveLength(5);
  // The refused depth is halved and rounded down: 5 becomes 2, which this server accepts.
  expect(picky.requests.map(({ depth }) => depth).slice(0, 2)).toEqual([5, 2]);
  const hopeless = play(line(50), () => tooBig);
  // Refused even at depth 1, the walk ends with an empty list instead of throwing.
  expect(await hopeless.walk("c0", 5)).toEqual([]);
  expect(hopeless.requests.map(({ depth }) => depth)).toEqual([5, 2, 1]);
});

test("a shallow copy ends where its commits end", async () => {
  const { walk, missing, commits, requests } = play({ a: ["b", "gone1"], b: ["c", "gone2"], c: [] });
  const hashes = await walk("a", 10);
  expect(requests).toHaveLength(1);
  expect(hashes).toEqual(["a", "b", "c"]);
  expect(missing.sort()).toEqual(["gone1", "gone2"]);
  const history = hashes.flatMap((hash) => commits.get(hash) ?? []);
  // Three commits are fewer than 10, but gone1 and gone2 are named as parents and not listed. Only
  // knowing that they are missing makes this the whole.
  expect(isWholeHistory(history, 10)).toBe(false);
  const isMissing = (id: string) => missing.includes(id);
  expect(isWholeHistory(history, 10, isMissing)).toBe(true);
  // Of two commits the missing one may be the second; what follows the last one doesn't matter.
  expect(isWholeHistory(history.slice(0, 2), 2, undefined, isMissing)).toBe(false);
  expect(isWholeHistory(history.slice(0, 1), 1, undefined, isMissing)).toBe(true);
});

test("a lost connection leaves a history that is not taken for the whole", async () => {
  let answers = 0;
  const { walk, commits } = play(line(100), () =>
    answers++ > 0 ? new TypeError("Failed to fetch") : undefined,
  );
  const hashes = await walk("c0", 80);
  expect(hashes).toHaveLength(15);
  const history = hashes.flatMap((hash) => commits.get(hash) ?? []);
  expect(isWholeHistory(history, 80)).toBe(false);
  // The same 15 commits are all that was asked for when the maximum is 15.
  expect(isWholeHistory(history, 15)).toBe(true);
  // 100 commits stay below 200, yet c99 has no parents, so nothing can follow.
  expect(isWholeHistory([...commits.values()], 200)).toBe(true);
});
