import { git } from "../world/git";
import { buildRepository, type HistoryWriter } from "../world/sample/build-repository";
import type { World } from "../world/world";
import { offerProject } from "./large-project";

export const commitCount = 36_000;
export const branchCount = 300;
export const tagCount = 700;

const people = ["Ada", "Ben", "Cleo", "Dan", "Edda", "Finn", "Grace", "Hiro", "Ines", "Jon"].map((name) => ({
  name,
  email: `${name.toLowerCase()}@example.org`,
}));
const things = ["cornice", "crevasse", "drift", "icefall", "ledge", "moraine", "ridge", "serac", "snowfield"];
const deeds = ["Survey", "Redraw", "Measure", "Rename", "Describe", "Correct", "Photograph"];

/** Numbers that look random and are the same each time. */
function dice(): (below: number) => number {
  let now = 1;
  return (below) => {
    now = (Math.imul(now, 1_103_515_245) + 12_345) >>> 0;
    return (now >>> 8) % below;
  };
}

/**
 * Fourteen years of a busy project. Most of its commits come with the merge of a branch, which parted from the main line a
 * few commits or some thousands before; some merge it back in between. Many branches were never merged.
 */
function write(history: HistoryWriter): void {
  const roll = dice();
  const start = Date.UTC(2011, 4, 2) / 1000;
  let count = 0;
  const commit = (ref: string, parents: number[], message?: string) => {
    const number = count++;
    const [deed, thing] = [deeds[roll(deeds.length)], things[roll(things.length)]];
    const path = `${thing}/${deed?.toLowerCase()}-${number % 40}.txt`;
    return history.commit({
      ref,
      parents,
      author: people[roll(people.length)] ?? { name: "Ada", email: "" },
      time: start + number * 12_000,
      message:
        message ??
        `${deed} the ${thing} above camp ${roll(9_000)}\n\nSeen from the north side it is ${roll(900)} metres further to the left.`,
      tree: "changes",
      files: [[path, `${number}\n`]],
    });
  };
  /** The main line, the oldest first. */
  const line = [commit("refs/heads/main", [])];
  const partedSince = () => (roll(12) === 0 ? roll(4_000) : roll(25));
  const at = (stepsBack: number) => line[Math.max(0, line.length - 1 - stepsBack)] ?? 0;
  const head = () => at(0);
  /** Tips of branches that were merged. */
  const merged = [head()];
  const branch = (ref: string, parted: number, length: number) => {
    let tip = at(parted);
    for (let i = 0; i < length; i++) {
      const isUpdate = i > 0 && roll(6) === 0;
      const other = roll(3) === 0 ? merged.at(-1 - roll(30)) : at(roll(parted + 1));
      tip = commit(ref, isUpdate && other ? [tip, other] : [tip], isUpdate ? "Catch up" : undefined);
    }
    return tip;
  };
  let branches = 0;
  for (let merges = 0; count < commitCount; merges++) {
    if (roll(5) === 0) {
      line.push(commit("refs/heads/main", [head()]));
      continue;
    }
    const tip = branch("refs/heads/topic", partedSince(), 1 + roll(7));
    line.push(commit("refs/heads/main", [head(), tip], `Merge branch 'topic-${merges}'`));
    merged.push(tip);
    // Most branches that are left are of the last years.
    if (branches >= branchCount * (count / commitCount) ** 8) continue;
    const name = `refs/heads/${["feature", "fix", "try"][roll(3)]}/${things[roll(things.length)]}-${++branches}`;
    if (roll(4) === 0) history.point(name, tip);
    else branch(name, partedSince(), 1 + roll(6));
  }
  for (let i = 1; i <= tagCount; i++) {
    const mark = line[Math.floor((i * (line.length - 1)) / tagCount)] ?? 0;
    const name = `v${Math.floor(i / 50)}.${i % 50}`;
    if (i % 3 > 0) history.point(`refs/tags/${name}`, mark);
    else history.annotatedTag(name, mark, { name: "Ada", email: "ada@example.org" }, start, `Maps, ${name}`);
  }
  history.parts.push("reset refs/heads/topic\nfrom 0000000000000000000000000000000000000000\n\n");
}

/** Puts a repository of many years on two servers. */
export async function addLongHistory(world: World) {
  const folder = await buildRepository("glacier", `${write}`, write);
  const { path } = await offerProject(world, "glacier", "Every glacier of the north", folder);
  return { path, git: (...args: string[]) => git(folder, args) };
}
