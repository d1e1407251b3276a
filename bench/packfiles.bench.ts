/*
 * Times the project's own packfile reader against git index-pack on two packs, one of commits and
 * trees in long delta chains, one with the files of a large snapshot. Seeded number and text
 * generators write the two repositories, so their content is the same in each run; git then packs
 * their objects into a temporary folder. Each pack is read into memory and parsed once to learn
 * its object count, and then both sides are timed on it. The folder is removed at the end, also
 * after a failure.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parsePackfile } from "@/git/objects/packfile-reader";
import { git } from "../world/git";
import { buildRepository, type HistoryWriter } from "../world/sample/build-repository";
import { type Figure, timesOf } from "./figure";

const ada = { name: "Ada", email: "ada@example.org" };
const START = 1_700_000_000;

/** Numbers that look random and are the same in every run. */
function makeDice(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The shift by zero turns the sum into an unsigned 32-bit number, so the quotient stays below
    // 1 and the result runs from 0 to below - 1. With seed 1 the first state is 1,015,568,748,
    // about 0.236 of the range, and a call with 40 gives 9.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** Text in which some words are frequent and most are not. */
function makeProse(seed: number): (length: number) => string {
  const dice = makeDice(seed);
  const letters = "etaoinshrdlucmfwypvbgkjqxz";
  const words = Array.from({ length: 4000 }, () =>
    Array.from({ length: 2 + dice(9) }, () => letters[dice(26)]).join(""),
  );
  return (length) => {
    let text = "";
    // Squaring the draw favours the front of the word list: a draw of 2,000 picks word 1,000, so
    // half of the draws land in the first quarter. The last word is kept whole, so the text can be
    // up to 10 characters longer than asked.
    while (text.length < length)
      text += `${words[Math.floor(dice(4000) ** 2 / 4000)]}${dice(9) ? " " : "\n"}`;
    return text;
  };
}

/** 1,500 commits that each change a file or two in forty folders. */
function writeHistory(history: HistoryWriter): void {
  const dice = makeDice(1);
  const prose = makeProse(2);
  let head: number | undefined;
  for (let i = 0; i < 1500; i++) {
    const files = Array.from({ length: i === 0 ? 500 : i % 3 ? 1 : 2 }, (): [string, string] => {
      const area = dice(40);
      return [`src/part${area % 8}/area${area}/file${dice(20)}.ts`, prose(100)];
    });
    const parents = head === undefined ? [] : [head];
    const message = `Change ${i}\n\n${prose(80)}`;
    head = history.commit({
      ref: "refs/heads/main",
      parents,
      author: ada,
      time: START + i * 600,
      message,
      tree: "changes",
      files,
    });
  }
}

/** One commit of 3,000 files. */
function writeSnapshot(history: HistoryWriter): void {
  const dice = makeDice(3);
  const prose = makeProse(4);
  const files = Array.from({ length: 3000 }, (_, i): [string, string] => [
    `folder${i % 60}/file${i}.txt`,
    prose(2000 + dice(23_000)),
  ]);
  history.commit({
    ref: "refs/heads/main",
    parents: [],
    author: ada,
    time: START,
    message: "All",
    tree: "whole",
    files,
  });
}

async function packObjects(
  repository: string,
  folder: string,
  options: string[],
  filter: string[],
): Promise<string> {
  // For the history, the filter blob:none leaves out file contents, so its pack holds commits and
  // trees. pack-objects reads the ids from its input and prints the hash that completes the file
  // name.
  const objects = await git(repository, ["rev-list", "--objects", "--no-object-names", ...filter, "main"]);
  const name = await git(
    repository,
    ["pack-objects", "-q", "--delta-base-offset", ...options, join(folder, "made")],
    { input: `${objects}\n` },
  );
  return join(folder, `made-${name}.pack`);
}

export async function measure(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), "pack-bench-"));
  try {
    const [history, snapshot] = await Promise.all([
      buildRepository("bench-history", `${writeHistory} ${makeProse}`, writeHistory),
      buildRepository("bench-snapshot", `${writeSnapshot} ${makeProse}`, writeSnapshot),
    ]);
    const chains = ["--depth=50", "--window=50", "--no-reuse-delta"];
    const packs = [
      { file: await packObjects(history, folder, chains, ["--filter=blob:none"]), atMost: 3 },
      { file: await packObjects(snapshot, folder, [], []), atMost: 2 },
    ];
    const figures: Figure[] = [];
    for (const { file, atMost } of packs) {
      const pack = new Uint8Array(await readFile(file));
      const { count } = await parsePackfile(pack);
      const index = ["index-pack", "--threads=1", "-o", join(folder, "index"), file];
      const times = await timesOf(
        {
          own: () => parsePackfile(pack),
          git: async () => {
            await git(folder, index);
            // The index goes away after each turn, so the next one writes it anew.
            await rm(join(folder, "index"));
          },
        },
        { turns: 10, runs: 1 },
      );
      figures.push({
        name: `a pack of ${(pack.length / 1e6).toFixed(1)} MB with ${count.toLocaleString("en")} objects`,
        ms: times.own,
        peer: { name: "git index-pack with one thread", ms: times.git },
        atMost,
      });
    }
    return figures;
  } finally {
    await rm(folder, { recursive: true });
  }
}
