/*
 * Puts the separate shelves for commits, blobs, tags, trees, histories and refs behind one object
 * that is bound to an access scope. Peeks answer at once from memory, while gets may wait for the
 * shelf. The class itself adds two rules: refs expire after a minute, and a tree answers for any
 * depth up to its own, with the full tree as fallback.
 */
import type { GitCommit } from "../objects/commit-objects";
import type { GitTree } from "../objects/tree-objects";
import type { InfoRefs } from "../wire/ref-advertisement";
import { PUBLIC_SCOPE } from "./scoped-memo";
import {
  blobShelf,
  commitShelf,
  type FetchedInfoRefs,
  fullTreeShelf,
  historyShelf,
  infoRefsShelf,
  tagShelf,
  treeShelf,
} from "./shelves";

const INFO_REFS_TTL_MS = 60_000;

function isFresh({ fetchedAt }: FetchedInfoRefs): boolean {
  return Date.now() - fetchedAt < INFO_REFS_TTL_MS;
}

/** The key of a history: that of a commit, with at most so many commits. */
export function historyKey(tip: string, count: number): string {
  return `${tip}:${count}`;
}

/** What was read from git servers, as one access scope may see it. */
export class GitObjectCache {
  readonly commits;
  readonly blobs;
  readonly tags;
  readonly fullTrees;
  readonly histories;
  private readonly trees;
  private readonly infoRefs;

  constructor(readonly scope = PUBLIC_SCOPE) {
    this.commits = commitShelf(scope);
    this.blobs = blobShelf(scope);
    this.tags = tagShelf(scope);
    this.fullTrees = fullTreeShelf(scope);
    this.histories = historyShelf(scope);
    this.trees = treeShelf(scope);
    this.infoRefs = infoRefsShelf(scope);
  }

  /** Whether the device may keep what is read. */
  get persistent(): boolean {
    return this.scope === PUBLIC_SCOPE;
  }

  putCommits(commits: readonly GitCommit[]): void {
    this.commits.put(commits.map((commit) => [commit.hash, commit]));
  }

  putBlobs(blobs: readonly { hash: string; data: Uint8Array }[]): void {
    this.blobs.put(blobs.map(({ hash, data }) => [hash, data]));
  }

  peekInfoRefs(url: string): InfoRefs | undefined {
    const known = this.infoRefs.peek(url);
    // Expired refs are reported as missing but not removed; a later put replaces them.
    return known && isFresh(known) ? known.info : undefined;
  }

  async getInfoRefs(url: string): Promise<InfoRefs | undefined> {
    const known = await this.infoRefs.get(url);
    return known && isFresh(known) ? known.info : undefined;
  }

  putInfoRefs(url: string, info: InfoRefs): void {
    this.infoRefs.put([[url, { info, fetchedAt: Date.now() }]]);
  }

  invalidateInfoRefs(url: string): void {
    this.infoRefs.remove(url);
  }

  /** The tree down to that depth or a deeper one. */
  peekTree(commitId: string, depth: number): GitTree | undefined {
    const known = this.trees.peek(commitId);
    // With a tree of depth 1, a request for depth 1 gets it, and one for depth 2 falls through to
    // the full tree.
    return known && known.depth >= depth ? known.tree : this.fullTrees.peek(commitId);
  }

  async getTree(commitId: string, depth: number): Promise<GitTree | undefined> {
    const known = this.peekTree(commitId, depth);
    if (known) return known;
    // The result is dropped because the depth still has to be checked: the next line peeks again,
    // relying on the shelf to have kept in memory what it read.
    await this.trees.get(commitId);
    return this.peekTree(commitId, depth) ?? this.fullTrees.get(commitId);
  }

  putTree(commitId: string, depth: number, tree: GitTree): void {
    // A tree that is no deeper than the one in memory is not stored, so a shallow read can't
    // displace a deeper one.
    if (!this.peekTree(commitId, depth)) this.trees.put([[commitId, { depth, tree }]]);
  }
}
