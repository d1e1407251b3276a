/*
 * Measures merging at two sizes, one long text and a pull request across a large repository, each
 * against the git command that does the same, and then how long the pull request's check blocks
 * the thread. Both sides of each merge change different lines, so the merges are meant to succeed;
 * a check that ends in any status but ready stops the run. The client reads the repository over
 * HTTP from a local port, while git works on the folder directly. One pool serves all checks, and
 * a first one outside the clock fills its caches.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { mergeTexts } from "@/diff/merging/merge-texts";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { checkPullRequest } from "@/patches/merge-analysis/check-pull-request";
import { findPullRequestStart } from "@/patches/model/pull-request-start";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import { GitHost } from "../world/git-host";
import { buildRepository, type HistoryWriter } from "../world/sample/build-repository";
import { type Figure, timesOf } from "./figure";
import { longestHold } from "./thread-hold";

const LINES = 10_000;
const EDITS = 300;
const FILES = 20_000;
const CHANGED_FILES = 300;

/** A long text in which a side has changed every so many lines. */
function textOf(lines: number, changedFrom = Infinity, step = 1): string {
  const isChanged = (i: number) => i >= changedFrom && (i - changedFrom) % step === 0;
  const line = (i: number) => (i % 5 === 0 ? "}\n" : `  const value${i % 997} = read(${i});\n`);
  return Array.from({ length: lines }, (_, i) => (isChanged(i) ? `  changed(${i});\n` : line(i))).join("");
}

/** Both sides have changed the same files, in different places. */
function write(history: HistoryWriter): void {
  const draft = { author: { name: "Ada", email: "ada@example.org" }, message: "Change" };
  // Makes 400 areas of 50 files, with 20 areas in each part.
  const pathOf = (i: number) => `part-${i % 20}/area-${i % 400}/file-${i}.ts`;
  const filesOf = (count: number, changedFrom?: number) =>
    Array.from({ length: count }, (_, i): [string, string] => [
      pathOf(i * Math.floor(FILES / count)),
      `${i}\n${textOf(60, changedFrom, 100)}`,
    ]);
  const base = history.commit({
    ...draft,
    ref: "refs/heads/main",
    parents: [],
    time: 1.7e9,
    tree: "whole",
    files: filesOf(FILES),
  });
  for (const [ref, changedFrom] of [
    ["refs/heads/main", 10],
    ["refs/heads/branch", 40],
  ] as const) {
    const files = filesOf(CHANGED_FILES, changedFrom);
    // Both commits have the base as their parent, which makes it the point where the two branches
    // part.
    history.commit({ ...draft, ref, parents: [base], time: 1.7e9 + 1, tree: "changes", files });
  }
}

export async function measure(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), "merge-bench-"));
  const host = new GitHost(join(folder, "served"));
  const repository = await buildRepository("bench-merging", `${write} ${textOf}`, write);
  await host.offer("merging.git", repository);
  const door = await openDoor("plain", () => host);
  const pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/merging.git`] });
  try {
    const step = Math.floor(LINES / EDITS);
    // The branch's edits start half a step after the target's. With a step of 33 they fall on 19,
    // 52 and so on, between 3, 36 and 69, so at least 15 untouched lines separate the two sides.
    const texts = [textOf(LINES), textOf(LINES, 3, step), textOf(LINES, 3 + Math.floor(step / 2), step)];
    const names = ["base", "target", "branch"].map((name) => join(folder, name));
    for (const [i, name] of names.entries()) await writeFile(name, texts[i] ?? "");
    const [base = "", target = "", branch = ""] = names;
    const [ofBase, ofTarget, ofBranch] = texts.map((text) => new TextEncoder().encode(text));

    const [targetHead = "", tip = ""] = (await git(repository, ["rev-parse", "main", "branch"])).split("\n");
    // No merge base is claimed, so the check has only the two tips to start from.
    const pullRequest = { tip, targetHead, claimedMergeBase: undefined, cloneUrls: [] };
    const { signal } = new AbortController();
    const check = async () => {
      const start = await findPullRequestStart(pool, pullRequest, signal);
      const { status } = await checkPullRequest(pool, { ...pullRequest, start }, signal);
      if (status !== "ready") throw new Error(`The pull request is ${status}`);
    };
    await check(); // from now on the caches are warm

    const times = await timesOf(
      {
        text: () =>
          workInSlices(
            mergeTexts(
              ofBase ?? new Uint8Array(),
              ofTarget ?? new Uint8Array(),
              ofBranch ?? new Uint8Array(),
            ),
          ),
        // With -p the result goes to standard output and the target file stays as it is, so each
        // run merges the same three texts. git wants the current side first, then the base, then
        // the other side.
        mergeFile: () => git(folder, ["merge-file", "-p", target, base, branch]),
        pullRequest: check,
        // Merges without touching a branch or a working tree, so it can be repeated from the same
        // two commits.
        mergeTree: () => git(repository, ["merge-tree", "--write-tree", targetHead, tip]),
      },
      { turns: 8, runs: 1 },
    );
    return [
      {
        name: "merging a text of 10,000 lines with 300 edits on each side",
        ms: times.text,
        peer: { name: "git merge-file", ms: times.mergeFile },
        atMost: 3,
      },
      {
        name: "merging 300 files of 20,000",
        ms: times.pullRequest,
        peer: { name: "git merge-tree", ms: times.mergeTree },
        atMost: 3,
      },
      {
        name: "longest time that this holds the page up",
        ms: await longestHold(check),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      },
    ];
  } finally {
    // The pool goes before the port that it reads from, and the folder last, when nothing serves
    // from it any more.
    pool.dispose();
    await door.close();
    await rm(folder, { recursive: true });
  }
}
