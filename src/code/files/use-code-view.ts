/*
 * Turns the address of a code page into the view to draw. `useShownRef` finds the commit and path,
 * a git read gets the tree as deep as the path goes, and `findAtPath` looks the path up in it;
 * without a tree, `describeAbsence` chooses between loading and a reason. The result then goes
 * through `useLastKnown`, so that an earlier view can stay while the next loads. `readFilesAhead`
 * asks for the same tree beforehand and starts on the text that belongs to it.
 */
import { useMemo } from "react";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type GitPoolState, isConcluded } from "@/git/pool/pool-state";
import { useSingleCommit } from "@/git/pool/use-commit";
import { useGitReadState } from "@/git/pool/use-git-read";
import { isMarkdownFilename } from "@/lib/file-kind";
import { decodeFile } from "@/lib/text-bytes";
import { readText } from "@/markdown/text-readings";
import { useLastKnown } from "@/ui/use-last-known";
import { listRefs, noCommitText } from "../refs/ref-list";
import type { RefAndPath } from "../refs/ref-resolution";
import { useReadAhead } from "../refs/use-read-ahead";
import {
  placeLabel,
  type ShownPlace,
  type ShownRef,
  subjectOfPlace,
  useShownRef,
} from "../refs/use-shown-ref";
import { describeCodeUnavailable } from "../servers/code-unavailable";
import { chooseReadme } from "./choose-readme";
import { type CodeView, findAtPath, splitPath } from "./code-view";
import type { FileEntry } from "./tree-listing";

async function readTextAhead(pool: GitServerPool, { hash, name }: FileEntry): Promise<void> {
  // Leaves the blob in the cache, from where `peek` takes it. If it didn't get there, nothing is
  // parsed.
  await pool.prepareBlob(hash);
  const bytes = pool.cache.blobs.peek(hash);
  // A failure shows with the text.
  if (bytes && isMarkdownFilename(name))
    readText({ text: decodeFile(bytes), source: "file" }).catch(() => {});
}

/** Reads the files of a place, and begins with the text that the page shows with them. */
export async function readFilesAhead(pool: GitServerPool, { commitId, path }: RefAndPath): Promise<void> {
  const tree = await pool.prepareTree(commitId, depthOf(path));
  const found = tree && findAtPath(tree, path);
  const text =
    found?.kind === "directory" ? chooseReadme(found.entries) : found?.kind === "file" && found.entry;
  // A submodule is also found as "file", but its hash names a commit and no blob, hence the check
  // of the type. The text isn't awaited: the promise settles once the tree is there.
  if (text && text.type === "file") void readTextAhead(pool, text);
}

/** The tree must hold the entries of the shown directory. */
const depthOf = (path: string) => splitPath(path).length;

/** What the code page shows for an address. While a branch moves on, that is what it was, until the next is read. */
export function useCodeView(
  pool: GitServerPool | undefined,
  state: GitPoolState,
  refAndPath?: string,
): {
  place: ShownPlace | undefined;
  view: CodeView;
  headCommit: GitCommit | undefined;
  reload: () => void;
} {
  useReadAhead(pool, refAndPath, readFilesAhead);
  const shown = useShownRef(pool, state, refAndPath);
  // The empty defaults are never read from a server: without a place, the key below is undefined
  // too.
  const { commitId = "", path = "", isPending = false } = shown.place ?? {};
  const depth = depthOf(path);
  // `isPending` is part of the key, so the read starts afresh when the place is settled. Until
  // then, and for a ref without a commit, there is no `read`, and only a tree from the cache can
  // show.
  const { state: tree, reload } = useGitReadState(pool, shown.place && `${commitId}:${depth}:${isPending}`, {
    peek: (pool) => pool.cache.peekTree(commitId, depth),
    read:
      isPending || noCommitText(shown.place?.ref)
        ? undefined
        : (pool, signal) => pool.getTree(commitId, depth, signal),
  });
  const found = useMemo(
    () => (tree.status === "read" ? findAtPath(tree.value, path) : undefined),
    [tree, path],
  );
  const current = {
    place: shown.place,
    view: found ?? describeAbsence(shown, state, refAndPath, tree.status),
  };
  const subject = subjectOfPlace(pool, state, refAndPath, shown.place);
  // Only a view found in a tree is offered for keeping, never a reason for its absence.
  const known = useLastKnown(found && current, current.view.kind === "loading", subject);
  // Place and view come from the same object. While an old view stays, `shown.place` may already
  // name the next commit, and the head commit must match the files on the page.
  const { place, view } = known ?? current;
  // It usually comes with the tree.
  const headCommit = useSingleCommit(pool, place?.commitId, !known);
  return { place, view, headCommit, reload };
}

function describeAbsence(
  { status, place }: ShownRef,
  state: GitPoolState,
  refAndPath: string | undefined,
  tree: "reading" | "read" | "failed",
): CodeView {
  const noCommit = noCommitText(place?.ref);
  // Comes before the check for loading, since no tree is read for such a ref and waiting would
  // settle nothing.
  if (place && noCommit)
    return { kind: "unavailable", message: `The tag ${placeLabel(place)} ${noCommit}.`, isFinal: true };
  // Once it is certain that nobody has the commit, the page may show another one in its place.
  if (status === "loading" || (place && (tree !== "failed" || !isConcluded(state))))
    return { kind: "loading" };
  const isAnyServerRead = [...state.urls.values()].some(({ infoRefs }) => infoRefs);
  // That a ref doesn't exist can be said only after at least one server has listed its refs.
  if (!place && refAndPath && isAnyServerRead) {
    return { kind: "unavailable", message: `No ref found matching "${refAndPath}"` };
  }
  const requested = place && { commitId: place.commitId, refLabel: placeLabel(place) };
  const refs = isAnyServerRead ? listRefs(state) : [];
  return { kind: "unavailable", ...describeCodeUnavailable(state, refs, requested) };
}
