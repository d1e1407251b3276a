import type { GitTree } from "@/git/objects/tree-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { haveAllServersAnswered, waitForInfoRefs, waitForPool } from "@/git/pool/wait-for-pool";
import type { InfoRefs } from "@/git/wire/ref-advertisement";
import {
  mergeStateRefsIntoInfoRefs,
  type RefListItem,
  refsFromInfoRefs,
  shortRefName,
} from "../refs/ref-list";
import { resolveRefAndPath } from "../refs/ref-resolution";
import { describeCodeUnavailable } from "../servers/code-unavailable";
import { type CodeViewState, EMPTY_CODE_VIEW } from "./code-view-state";
import { findFileHashInTree, findTreeDirectory, treeToListing } from "./tree-listing";

export interface CodeViewRequest {
  /** What follows "tree/" in the page's address; without it the root of the default branch is shown. */
  refAndPath?: string;
  /** The refs of the state event: some may be on no server yet. */
  stateRefs?: readonly { name: string; commitId: string }[];
}

/** Where a request leads. */
interface Place {
  refs: readonly RefListItem[];
  /** In full, or a commit id. */
  refName: string;
  label: string;
  commitId: string;
  segments: readonly string[];
}

const lists = new WeakMap<InfoRefs, readonly RefListItem[]>();

/** The list is long in old repositories, and every step through the tree needs it. */
function refListOf(infoRefs: InfoRefs): readonly RefListItem[] {
  const list = lists.get(infoRefs) ?? refsFromInfoRefs(infoRefs);
  lists.set(infoRefs, list);
  return list;
}

function findPlace(infoRefs: InfoRefs, { refAndPath, stateRefs }: CodeViewRequest): Place | undefined {
  const all = mergeStateRefsIntoInfoRefs(infoRefs, stateRefs);
  const refs = refListOf(all);
  if (refAndPath) {
    const found = resolveRefAndPath(refAndPath, all);
    if (!found) return undefined;
    const { refPath: refName, hash: commitId, path } = found;
    return {
      refs,
      refName,
      label: shortRefName(refName),
      commitId,
      segments: path.split("/").filter(Boolean),
    };
  }
  const branch = refs.find(({ isBranch }) => isBranch);
  if (!branch) return undefined;
  return {
    refs,
    refName: `refs/heads/${branch.name}`,
    label: branch.name,
    commitId: branch.hash,
    segments: [],
  };
}

/** The tree must hold the shown directory and the names of what is in its directories. */
function depthFor({ segments }: Place): number {
  return segments.length + 1;
}

function viewOf({ refs, label, commitId, segments }: Place): CodeViewState {
  return {
    ...EMPTY_CODE_VIEW,
    refs,
    resolvedRef: label,
    resolvedPath: segments.join("/"),
    commitHash: commitId,
  };
}

/**
 * Shows a path at a ref, part by part as it arrives: what is in memory before the function first waits, so that
 * a page which comes back to a directory draws it at once.
 */
export async function loadCodeView(
  pool: GitServerPool,
  request: CodeViewRequest,
  signal: AbortSignal,
  show: (view: CodeViewState) => void,
): Promise<void> {
  const known = pool.getEffectiveInfoRefs();
  const knownPlace = known && findPlace(known, request);
  const knownTree = knownPlace && pool.cache.peekTree(knownPlace.commitId, depthFor(knownPlace));
  if (knownTree) {
    // When servers turn out to have a newer commit, the refs change and the page loads again.
    pool.resolveRef(knownPlace.refName);
    return showTree(pool, knownPlace, knownTree, signal, show);
  }
  show({ ...(knownPlace ? viewOf(knownPlace) : EMPTY_CODE_VIEW), loading: true });

  await waitForInfoRefs(pool, signal);
  const place = await findVerifiedPlace(pool, request, signal);
  if (signal.aborted) return;
  if (place) show({ ...viewOf(place), loading: true });
  const found = place && (await findTree(pool, place, signal));
  if (signal.aborted) return;
  if (found) return showTree(pool, found.place, found.tree, signal, show);
  show(describeFailure(pool, request, place));
}

/** The place as the servers' verified refs have it. What the signed state lacks may be on one of them. */
async function findVerifiedPlace(
  pool: GitServerPool,
  request: CodeViewRequest,
  signal: AbortSignal,
): Promise<Place | undefined> {
  const find = () => {
    const infoRefs = pool.getEffectiveInfoRefs();
    return infoRefs && findPlace(infoRefs, request);
  };
  if (!find()) await waitForPool(pool, signal, haveAllServersAnswered);
  const place = find();
  if (!place || !request.refAndPath) return place;
  await pool.resolveRef(place.refName);
  return find();
}

/**
 * The default branch may be signed ahead of what the servers have: a push on its way. Until it arrives, the
 * newest commit that they do have is shown.
 */
async function findTree(
  pool: GitServerPool,
  place: Place,
  signal: AbortSignal,
): Promise<{ place: Place; tree: GitTree } | undefined> {
  const tree = await pool.getTree(place.commitId, depthFor(place), signal);
  if (tree) return { place, tree };
  const { latestCommit } = await waitForPool(
    pool,
    signal,
    (state) => state.latestCommit !== undefined || haveAllServersAnswered(state),
  );
  const isDefault = place.refs.some(
    ({ name, isDefault }) => isDefault && place.refName === `refs/heads/${name}`,
  );
  if (!isDefault || !latestCommit || latestCommit.hash === place.commitId || signal.aborted) return undefined;
  const latestTree = await pool.getTree(latestCommit.hash, depthFor(place), signal);
  return latestTree && { place: { ...place, commitId: latestCommit.hash }, tree: latestTree };
}

function describeFailure(
  pool: GitServerPool,
  { refAndPath, stateRefs }: CodeViewRequest,
  place: Place | undefined,
): CodeViewState {
  const infoRefs = pool.getEffectiveInfoRefs();
  const refs = infoRefs ? refListOf(mergeStateRefsIntoInfoRefs(infoRefs, stateRefs)) : [];
  const state = pool.getState();
  const isAnyServerRead = [...state.urls.values()].some((server) => server.infoRefs);
  if (!place && refAndPath && isAnyServerRead) {
    return { ...EMPTY_CODE_VIEW, refs, error: `No ref found matching "${refAndPath}"` };
  }
  const requested = place && { commitId: place.commitId, refLabel: place.label };
  const { message, detail } = describeCodeUnavailable(state, isAnyServerRead ? refs : [], requested);
  return { ...(place ? viewOf(place) : EMPTY_CODE_VIEW), refs, error: message, errorDetail: detail };
}

async function showTree(
  pool: GitServerPool,
  place: Place,
  tree: GitTree,
  signal: AbortSignal,
  show: (view: CodeViewState) => void,
): Promise<void> {
  const { segments, commitId } = place;
  let view = { ...viewOf(place), headCommit: pool.cache.peekCommit(commitId) };
  const change = (part: Partial<CodeViewState>) => {
    view = { ...view, ...part };
    if (!signal.aborted) show(view);
  };
  const loadHeadCommit = async () => {
    if (view.headCommit) return;
    // A state event may hold an abbreviated id that no server completes.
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
