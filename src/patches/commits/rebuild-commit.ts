import { type PathConflict, writeUpdatedTree } from "@/diff/merging/working-tree";
import type { PatchFit } from "@/diff/text/apply-file-patch";
import type { PatchEvent } from "@/events/items/patch-event";
import { patchIdentity } from "@/events/items/patch-identity";
import { patchCommitMessages } from "@/events/items/patch-message";
import { tagValue } from "@/events/tag-values";
import { isFullCommitId } from "@/git/objects/commit-ids";
import { encodeCommitObject, type GitIdentity } from "@/git/objects/commit-objects";
import { gitObjectId, type PackableObject } from "@/git/objects/git-objects";
import { type FullTree, SUBMODULE_MODE } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { applyPatch, filesOfTree, type PatchConflict } from "./apply-patch";
import { isEncodedMail, patchedFiles } from "./patched-files";

/** The files that the next patch of a series applies to. */
export interface SeriesFiles {
  tree: FullTree;
  /** Of the files that the series changes, by id; what no server gave is missing. */
  contents: Map<string, Uint8Array>;
}

/** Reads what a series changes in a commit, all at once. Undefined when no server has the commit. */
export async function readSeriesFiles(
  series: readonly PatchEvent[],
  commitId: string,
  pool: GitServerPool,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<SeriesFiles | undefined> {
  const commit = isFullCommitId(commitId) && (await pool.getFullTree(commitId, signal, fallbackUrls));
  if (!commit) return undefined;
  const { tree } = commit;
  const find = filesOfTree(tree);
  function* findContents(): Generator<void, Set<string>> {
    const ids = new Set<string>();
    /** Where files that earlier patches moved come from. */
    const sources = new Map<string, string>();
    for (const patch of series) {
      for (const { kind, before, after } of patchedFiles(patch)) {
        if (!before) continue;
        const source = sources.get(before.path) ?? before.path;
        if (after && after.path !== before.path) sources.set(after.path, source);
        const file = kind === "text" ? find(source) : undefined;
        if (file && file.mode !== SUBMODULE_MODE) ids.add(file.hash);
      }
      yield;
    }
    return ids;
  }
  const ids = await workInSlices(findContents(), signal);
  return { tree, contents: await pool.getBlobs([...ids], signal, fallbackUrls) };
}

export interface RebuiltCommit {
  hash: string;
  /** The id that the patch says its commit has. */
  claimed: string;
  /** The tree of the commit. */
  treeHash: string;
  /** What the commit adds to the repository: contents, directories, itself. */
  objects: PackableObject[];
}

/** Why a patch gives no commit. */
export type RebuildProblem =
  | { problem: "no-commit-id" | "no-diff" | "no-author" | "encoded" }
  | { problem: "conflicts"; conflicts: readonly (PatchConflict | PathConflict)[] };

/** Makes the commit of a patch anew, and puts its changes into the files. The committer is the patch's own by default. */
export function* rebuildCommit(
  patch: PatchEvent,
  files: SeriesFiles,
  { parent, committer, fit }: { parent: string; committer?: GitIdentity | undefined; fit: PatchFit },
): Generator<void, RebuiltCommit | RebuildProblem> {
  const { commitId: claimed } = patch;
  if (!claimed) return { problem: "no-commit-id" };
  if (isEncodedMail(patch)) return { problem: "encoded" };
  if (!patch.patchDiff) return { problem: "no-diff" };
  const { changes, blobs, conflicts } = yield* applyPatch(
    filesOfTree(files.tree),
    patchedFiles(patch),
    files.contents,
    fit,
  );
  if (conflicts.length > 0) return { problem: "conflicts", conflicts };
  const updated = yield* writeUpdatedTree(files.tree, changes);
  if ("conflicts" in updated) return { problem: "conflicts", conflicts: updated.conflicts };
  const author = patchIdentity(patch, "author");
  if (!author) return { problem: "no-author" };

  const [message, otherMessage] = patchCommitMessages(patch.event);
  const fields = {
    treeHash: updated.hash,
    parentHashes: [parent],
    author,
    committer: committer ?? patchIdentity(patch, "committer") ?? author,
    message,
  };
  const gpgSignature = tagValue(patch.event, "commit-pgp-sig");
  const signedFields = gpgSignature ? { ...fields, gpgSignature } : fields;
  let data = encodeCommitObject(signedFields);
  let hash = yield* gitObjectId("commit", data);
  if (hash !== claimed && otherMessage !== undefined) {
    const otherData = encodeCommitObject({ ...signedFields, message: otherMessage });
    if ((yield* gitObjectId("commit", otherData)) === claimed) [data, hash] = [otherData, claimed];
  }
  const isAsSigned = hash === claimed || (!committer && parent === patch.parentCommitId);
  if (gpgSignature && !isAsSigned) {
    // It would be the signature of another commit, which is worse than none.
    data = encodeCommitObject(fields);
    hash = yield* gitObjectId("commit", data);
  }
  files.tree = updated.tree;
  const objects = [...blobs, ...updated.objects, { type: "commit" as const, data, hash }];
  return { hash, claimed, treeHash: updated.hash, objects };
}
