/*
 * Builds a repository's first commit in memory, from README blob to tree to commit, and packs the
 * three objects for a push.
 */
import { makeCommitObject } from "@/git/objects/commit-objects";
import { makeBlobObject } from "@/git/objects/git-objects";
import { writePackfile } from "@/git/objects/packfile-writer";
import { makeTreeObject } from "@/git/objects/tree-objects";
import { unixNow } from "@/lib/newest-first";
import { noReplyAddress } from "@/links/person-identifier";

export interface InitialCommit {
  readonly commitHash: string;
  readonly packfile: Uint8Array<ArrayBuffer>;
}

/**
 * An empty description leaves out its paragraph along with the blank line before it.
 */
function initialReadmeText(name: string, description: string): string {
  return description ? `# ${name}\n\n${description}\n` : `# ${name}\n`;
}

/** The first commit of a new repository, which holds nothing but its README. */
export async function buildInitialCommit(
  repoName: string,
  description: string,
  authorName: string,
  authorPubkey: string,
  timestamp = unixNow(),
): Promise<InitialCommit> {
  // The order is fixed by the hashes: the tree names the blob's hash, and the commit names the
  // tree's.
  const readme = await makeBlobObject(new TextEncoder().encode(initialReadmeText(repoName, description)));
  const tree = await makeTreeObject([{ mode: "100644", name: "README.md", hash: readme.hash }]);
  const author = {
    name: authorName,
    email: noReplyAddress(authorPubkey),
    timestamp,
    timezone: "+0000",
  };
  // No parents make this a root commit.
  const commit = await makeCommitObject({
    treeHash: tree.hash,
    parentHashes: [],
    author,
    committer: author,
    message: "Initial commit",
  });
  return { commitHash: commit.hash, packfile: await writePackfile([readme, tree, commit]) };
}
