/*
 * Compares applying a series of 100 patches in this process with git am, and measures the longest
 * time for which that work blocks. A generated repository holds the base on main and the series on
 * a branch; it is served on localhost to a GitServerPool and cloned to a work folder for git. The
 * same mails feed both sides, as patch events here and as one joined text there. One untimed run
 * fills the caches, then the two take turns, and the best time of each counts.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { patchEvent } from "@/events/items/patch-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { applyPatchChainToTip } from "@/patches/merge/apply-patch-series";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import { GitHost } from "../world/git-host";
import { patchMails, publishPatch } from "../world/patch-mails";
import { buildRepository, type HistoryWriter } from "../world/sample/build-repository";
import type { Figure } from "./figure";
import { longestHold } from "./thread-hold";

const FILES = 2_000;
const PATCHES = 100;
const TURNS = 5;

/** Each patch changes three files, some of them again and again. */
function write(history: HistoryWriter): void {
  const draft = { author: { name: "Ada", email: "ada@example.org" }, message: "Change" };
  const pathOf = (i: number) => `part-${i % 20}/area-${i % 100}/file-${i}.ts`;
  const textOf = (file: number, version: number) =>
    Array.from({ length: 300 }, (_, line) =>
      line % 100 < version ? `changed(${line});\n` : `const value${line} = read(${file});\n`,
    ).join("");
  let last = history.commit({
    ...draft,
    ref: "refs/heads/main",
    parents: [],
    time: 1.7e9,
    tree: "whole",
    files: Array.from({ length: FILES }, (_, i) => [pathOf(i), textOf(i, 0)]),
  });
  for (let version = 1; version <= PATCHES; version++) {
    // File 0 is in each patch, so the patches build on one another and have to go in order. Others
    // come up again later: patch 1 brings file 7 to version 1, and patch 7 takes it on to version
    // 7. With 100 patches the highest file number is 700, well inside the 2,000 files.
    const files = [0, version, version * 7].map((i): [string, string] => [pathOf(i), textOf(i, version)]);
    const time = 1.7e9 + version;
    last = history.commit({
      ...draft,
      ref: "refs/heads/series",
      parents: [last],
      time,
      tree: "changes",
      files,
    });
  }
}

export async function measure(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), "series-bench-"));
  const host = new GitHost(join(folder, "served"));
  const repository = await buildRepository("bench-patch-series", `${write}`, write);
  await host.offer("series.git", repository);
  const door = await openDoor("plain", () => host);
  const pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/series.git`] });
  try {
    const work = join(folder, "work");
    await git(folder, ["clone", "-q", repository, work]);
    const mails = await patchMails(repository, "main..series");
    const patches = mails.map(publishPatch);
    const series = mails.map(({ content }) => content).join("");
    const targetHead = await git(repository, ["rev-parse", "main"]);
    const committer = { name: "Mo", email: "mo@example.org", timestamp: 1.7e9, timezone: "+0000" };
    const apply = async () => {
      // As if they had just arrived: what was read of an event stays with it.
      const events = patches.map((event) => patchEvent({ ...event }));
      const request = { patches: events, targetHead, committer };
      const applied = await applyPatchChainToTip(pool, request, new AbortController().signal);
      // A series that was refused would otherwise count as a very fast one.
      if ("reason" in applied) throw new Error(applied.reason);
    };
    await apply(); // from now on the caches are warm
    const timeOf = async (run: () => Promise<unknown>) => {
      const start = performance.now();
      await run();
      return performance.now() - start;
    };
    const [ours, gits]: number[][] = [[], []];
    for (let turn = 0; turn < TURNS; turn++) {
      ours?.push(await timeOf(apply));
      // git am adds commits to the clone, so it goes back to the base before each turn, outside
      // the timed part.
      await git(work, ["reset", "-q", "--hard", targetHead]);
      gits?.push(await timeOf(() => git(work, ["am", "-q"], { input: series })));
    }
    return [
      {
        name: `applying ${PATCHES} patches`,
        ms: Math.min(...(ours ?? [])),
        peer: { name: "git am", ms: Math.min(...(gits ?? [])) },
        atMost: 1,
      },
      {
        name: "longest time that this holds the page up",
        ms: await longestHold(apply),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      },
    ];
  } finally {
    pool.dispose();
    await door.close();
    await rm(folder, { recursive: true });
  }
}
