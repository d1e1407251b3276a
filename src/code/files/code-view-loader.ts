import type { GitTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { isConcluded, waitForPool } from "@/git/pool/wait-for-pool";
import { listRefs } from "../refs/ref-list";
import type { ShownPlace, ShownRefs } from "../refs/use-shown-refs";
import { describeCodeUnavailable } from "../servers/code-unavailable";
import { type CodeViewState, EMPTY_CODE_VIEW } from "./code-view-state";
import { findFileHashInTree, findTreeDirectory, treeToListing } from "./tree-listing";

/** What the loader needs to know of a place. */
export type CodePlace = Pick<ShownPlace, "commitId" | "path" | "isPending"> & { label: string };

/**
 * Shows a path at a commit, part by part as it arrives: what is in memory before the function first waits, so that
 * a page which comes back to a directory draws it at once.
 */
export async function loadCodeView(
  pool: GitServerPool,
  { commitId, path, isPending, label }: CodePlace,
  signal: AbortSignal,
  show: (view: CodeViewState) => void,
): Promise<void> {
  const segments = path.split("/").filter(Boolean);
  // The tree must hold the shown directory and the names of what is in its directories.
  const depth = segments.length + 1;
  const known = pool.cache.peekTree(commitId, depth);
  if (known) return showTree(pool, commitId, segments, known, signal, show);
  show({ ...EMPTY_CODE_VIEW, loading: true });
  if (isPending) return;
  const tree = await pool.getTree(commitId, depth, signal);
  if (tree) return showTree(pool, commitId, segments, tree, signal, show);
  // Once it is certain that nobody has the commit, the page may show another one in its place.
  const state = await waitForPool(pool, signal, isConcluded);
  if (!signal.aborted) show(describeMissingCode(state, { commitId, refLabel: label }));
}

function describeMissingCode(
  state: GitPoolState,
  requested?: Parameters<typeof describeCodeUnavailable>[2],
): CodeViewState {
  const isAnyServerRead = [...state.urls.values()].some(({ infoRefs }) => infoRefs);
  const { message, detail } = describeCodeUnavailable(
    state,
    isAnyServerRead ? listRefs(state) : [],
    requested,
  );
  return { ...EMPTY_CODE_VIEW, error: message, errorDetail: detail };
}

/** What to show while there is no place, or when there is none. */
export function describeMissingPlace(
  { status }: Pick<ShownRefs, "status">,
  state: GitPoolState,
  refAndPath: string | undefined,
): CodeViewState {
  if (status === "loading") return { ...EMPTY_CODE_VIEW, loading: true };
  const isAnyServerRead = [...state.urls.values()].some(({ infoRefs }) => infoRefs);
  return refAndPath && isAnyServerRead
    ? { ...EMPTY_CODE_VIEW, error: `No ref found matching "${refAndPath}"` }
    : describeMissingCode(state);
}

async function showTree(
  pool: GitServerPool,
  commitId: string,
  segments: readonly string[],
  tree: GitTree,
  signal: AbortSignal,
  show: (view: CodeViewState) => void,
): Promise<void> {
  let view: CodeViewState = { ...EMPTY_CODE_VIEW, headCommit: pool.cache.peekCommit(commitId) };
  const change = (part: Partial<CodeViewState>) => {
    view = { ...view, ...part };
    if (!signal.aborted) show(view);
  };
  const loadHeadCommit = async () => {
    if (view.headCommit) return;
    const headCommit = await pool.getSingleCommit(commitId, signal).catch(() => undefined);
    if (headCommit) change({ headCommit });
  };

  const directory = findTreeDirectory(tree, segments);
  const fileHash = directory ? undefined : findFileHashInTree(tree, segments);
  if (!fileHash) {
    change(directory ? { fileTree: treeToListing(directory, segments.join("/")) } : { pathExists: false });
    return loadHeadCommit();
  }
  const parents = segments.slice(0, -1);
  const parent = findTreeDirectory(tree, parents);
  const cached = pool.cache.peekBlob(fileHash);
  change({
    isDirectory: false,
    parentFileTree: parent && treeToListing(parent, parents.join("/")),
    ...(cached && contentOf(cached)),
  });
  const loadContent = async () => {
    if (cached) return;
    const bytes = await pool.getBlob(fileHash, signal);
    change(bytes ? contentOf(bytes) : { contentUnavailable: true });
  };
  await Promise.all([loadContent(), loadHeadCommit()]);
}

function contentOf(fileBytes: Uint8Array): Pick<CodeViewState, "fileBytes" | "fileContent"> {
  return { fileBytes, fileContent: new TextDecoder().decode(fileBytes) };
}
