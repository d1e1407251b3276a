import type { MergeBases } from "@/git/commit-graph";
import { makeBlobObject } from "@/git/objects/git-objects";
import type { FullTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits, compareToShow } from "@/git/pool/history-queries";
import { workInSlices } from "@/lib/hand-back-thread";
import { unique } from "@/lib/sets";
import { FileContents } from "./file-contents";
import { mergeFiles } from "./merge-files";
import { writeUpdatedTree } from "./working-tree";

type Pool = Pick<
  GitServerPool,
  | "getCommitHistory"
  | "isWholeHistory"
  | "getSingleCommit"
  | "getCommits"
  | "getCommitsBeyond"
  | "getFullTree"
  | "getBlobs"
>;

const EMPTY: FullTree = { directories: [], files: [] };

/** What a line of history is compared with when it is merged, or when people look at what it brings. */
interface MergeBaseTree {
  tree: FullTree;
  /** Files that are at hand, by id: some of its own are on no server. */
  contents: ReadonlyMap<string, Uint8Array>;
}

/**
 * The tree of the merge base. Of several, one alone would make what came from the others look like changes of a side, and
 * hide where a side undoes one. So these are merged first, as git does. Undefined when that can't be read. What the bases
 * made differently of the same lines is left undecided: a merge then asks people, unless both sides agree. To be shown, it
 * is as the nearest base has it.
 */
export async function readMergeBaseTree(
  pool: Pool,
  mergeBases: MergeBases,
  purpose: "merge" | "show",
  signal: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<MergeBaseTree | undefined> {
  const contents = new FileContents(pool, signal, fallbackUrls);
  const textConflicts = purpose === "merge" ? "mark" : "target";
  const compare = async (a: string, b: string): Promise<readonly string[]> => {
    const comparison =
      purpose === "merge"
        ? await compareCommits(pool, a, b, { signal, fallbackUrls })
        : await compareToShow(pool, a, b, signal, fallbackUrls);
    if (comparison === "unrelated") return [];
    if (typeof comparison === "string" || (purpose === "merge" && !comparison.isCertain))
      throw new UnreadHistoryError();
    return comparison.mergeBases;
  };
  const isAncestor = async (commit: string, of: string) => (await compare(commit, of))[0] === commit;

  /** The merge bases of a commit and what several others were merged into. */
  async function findBases(merged: readonly string[], next: string): Promise<string[]> {
    const bases = unique((await Promise.all(merged.map((commit) => compare(commit, next)))).flat());
    if (merged.length === 1) return bases;
    const isBehind = await Promise.all(
      bases.map(async (base) => {
        for (const other of bases) if (other !== base && (await isAncestor(base, other))) return true;
        return false;
      }),
    );
    return bases.filter((_, index) => !isBehind[index]);
  }

  const united = new Map<string, Promise<FullTree>>();
  function unite(commits: readonly string[]): Promise<FullTree> {
    const key = commits.join();
    const tree = united.get(key) ?? mergeAll(commits);
    united.set(key, tree);
    return tree;
  }

  async function mergeAll(commits: readonly string[]): Promise<FullTree> {
    let tree = EMPTY;
    for (const [index, commit] of commits.entries()) {
      const next = (await pool.getFullTree(commit, signal, fallbackUrls))?.tree;
      if (!next) throw new UnreadHistoryError();
      tree =
        index === 0 ? next : await mergeNext(await findBases(commits.slice(0, index), commit), tree, next);
    }
    return tree;
  }

  async function mergeNext(bases: readonly string[], target: FullTree, branch: FullTree): Promise<FullTree> {
    const base = await unite(bases);
    const { changes, conflicts } = await mergeFiles(
      { base, target, branch },
      contents,
      signal,
      textConflicts,
    );
    for (const { path, base: before, versions } of conflicts) {
      if (before && versions.every((version) => version.path === before.path)) {
        changes.set(before.path, before);
        continue;
      }
      const undecided = await makeBlobObject(new TextEncoder().encode(`Undecided: ${path}\n`));
      contents.known.set(undecided.hash, undecided.data);
      for (const version of versions) {
        changes.set(version.path, purpose === "merge" ? { ...version, hash: undecided.hash } : version);
      }
    }
    const write = () => workInSlices(writeUpdatedTree(target, changes), signal);
    let updated = await write();
    if ("conflicts" in updated && purpose === "show") {
      // One has a file where another has a directory: if the branch has the file, it shows as new.
      for (const { path } of updated.conflicts) changes.set(path, null);
      updated = await write();
    }
    if ("conflicts" in updated) {
      throw new Error(
        "The histories have merge bases that don't fit together. Please merge with git on your machine.",
      );
    }
    return updated.tree;
  }

  try {
    const tree = await unite(mergeBases);
    return { tree, contents: contents.known };
  } catch (failure) {
    if (failure instanceof UnreadHistoryError) return undefined;
    throw failure;
  }
}

class UnreadHistoryError extends Error {}
