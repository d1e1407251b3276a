import { isRegularFile, isSubmodule, type StoredFile } from "@/diff/file-diff";
import { directoriesAbove, type SideChanges } from "./side-changes";

/** One file as the base and both sides have it; null where there is none. */
interface FileVersions {
  base: StoredFile | null;
  target: StoredFile | null;
  branch: StoredFile | null;
}

/** Two different texts to be merged into one. */
export interface TextsToMerge {
  path: string;
  mode: string;
  /** Null when both sides made the file anew. */
  base: StoredFile | null;
  target: StoredFile;
  branch: StoredFile;
}

export interface FileConflict {
  path: string;
  reason: string;
  base: StoredFile | null;
  /** What people would have to choose from. */
  versions: readonly StoredFile[];
}

interface MergePlan {
  /** What stands where after the merge, as far as one of the sides changed it. */
  files: StoredFile[];
  texts: TextsToMerge[];
  conflicts: FileConflict[];
  /** New files in directories that the other side moved: only people know where they belong. */
  strays: FileConflict[];
  /** The files of the target that the base has not, or not so. */
  replaced: StoredFile[];
}

/** Files, links and submodules. */
const typeOf = ({ mode }: StoredFile) => mode.slice(0, 3);

const sameFile = (a: StoredFile | null, b: StoredFile | null) =>
  a === b || (a?.path === b?.path && a?.mode === b?.mode && a?.hash === b?.hash);

/** What is left when two sides may have changed a value; undefined when both did, in different ways. */
function mergeValue(base: string, target: string, branch: string): string | undefined {
  if (target === branch || branch === base) return target;
  return target === base ? branch : undefined;
}

/** Puts side by side what became of each file. */
function pairVersions(target: SideChanges, branch: SideChanges): FileVersions[] {
  const added: FileVersions[] = [];
  const known = new Map<string, FileVersions>();
  for (const { before, after } of target.changes) {
    if (before) known.set(before.path, { base: before, target: after, branch: before });
    else added.push({ base: null, target: after, branch: null });
  }
  for (const { before, after } of branch.changes) {
    if (before)
      known.set(before.path, {
        ...(known.get(before.path) ?? { base: before, target: before }),
        branch: after,
      });
    else added.push({ base: null, target: null, branch: after });
  }
  return [...known.values(), ...added];
}

function mergeVersions({
  base,
  target,
  branch,
}: FileVersions): StoredFile | TextsToMerge | FileConflict | null {
  if (!base) return target ?? branch;
  if (sameFile(target, branch) || sameFile(base, branch)) return target;
  if (sameFile(base, target)) return branch;
  const versions = [target, branch].filter((version) => version !== null);
  const conflict = (reason: string) => ({ path: (target ?? branch ?? base).path, reason, base, versions });
  if (!target || !branch) return conflict("Modified on one side and deleted on the other");
  const path = mergeValue(base.path, target.path, branch.path);
  if (path === undefined) return conflict(`Moved to different places: also to ${branch.path}`);
  const mode = mergeValue(base.mode, target.mode, branch.mode);
  if (mode === undefined || typeOf(target) !== typeOf(branch)) {
    return conflict("Became different kinds of files");
  }
  const hash = mergeValue(base.hash, target.hash, branch.hash);
  if (hash !== undefined) return { path, mode, hash };
  if (isSubmodule(target)) return conflict("Both sides chose another commit of this submodule");
  if (!isRegularFile(target)) return conflict("Conflicting changes — could not auto-merge");
  return { path, mode, base: isRegularFile(base) ? base : null, target, branch };
}

function findStrayFiles(side: SideChanges, other: SideChanges): FileConflict[] {
  if (other.movedDirectories.size === 0) return [];
  return side.changes.flatMap(({ before, after }) => {
    if (!after || before?.path === after.path) return [];
    const directory = directoriesAbove(after.path).find((path) => other.movedDirectories.has(path));
    const place = directory && other.movedDirectories.get(directory);
    // Where both sides moved directories about, new files stay where they were put.
    if (place === undefined || side.movedDirectories.has(place)) return [];
    return [
      {
        path: after.path,
        base: before,
        versions: [after],
        reason: `Added to ${directory}, which the other side moved to ${place || "/"}`,
      },
    ];
  });
}

/** Decides for every file that a side changed what becomes of it; only texts are left to be merged. */
export function planMerge(target: SideChanges, branch: SideChanges): MergePlan {
  const plan: MergePlan = {
    files: [],
    texts: [],
    conflicts: [],
    strays: [...findStrayFiles(target, branch), ...findStrayFiles(branch, target)],
    replaced: [],
  };
  for (const versions of pairVersions(target, branch)) {
    if (versions.target) plan.replaced.push(versions.target);
    const merged = mergeVersions(versions);
    if (!merged) continue;
    if ("reason" in merged) plan.conflicts.push(merged);
    else if ("base" in merged) plan.texts.push(merged);
    else plan.files.push(merged);
  }
  return plan;
}
