import type { NostrEvent } from "applesauce-core/helpers/event";
import { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { RepositoryState, RepositoryStateFactory } from "@/events/repository/state-event";
import { makeCommitObject } from "@/git/objects/commit-objects";
import { makeBlobObject } from "@/git/objects/git-objects";
import { makeTreeObject } from "@/git/objects/tree-objects";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { pushRefUpdate } from "@/git/push/push-ref-update";
import type { PushOutcome } from "@/git/push/push-to-grasp-servers";
import { branchRef } from "@/lib/ref-name";
import { publishStateToGraspRelays } from "@/nostr/outbox/publish-to-each-relay";

export interface CommitOrder {
  cloneUrls: string[];
  relayUrls: string[];
  /** What the maintainers have signed so far. */
  stateEvent: NostrEvent;
  /** In hex. */
  secretKey: string;
  /** New files in the root directory, all with the same text. */
  fileNames: string[];
}

export interface CommitReport {
  commitId: string;
  outcomes: readonly PushOutcome[];
}

/** Commits to the default branch with nothing but the client's own modules, as merging does. */
export async function commitFiles(order: CommitOrder): Promise<CommitReport> {
  const state = new RepositoryState(order.stateEvent);
  const { headCommitId: parent, headBranch: branch } = state;
  if (!parent || !branch) throw new Error("The state names no default branch");
  const pool = new GitServerPool({ cloneUrls: order.cloneUrls });
  const root = await pool.getTree(parent, 0);
  if (!root) throw new Error("No server gives the root directory");

  const blob = await makeBlobObject(new TextEncoder().encode("written in a browser\n"));
  const added = order.fileNames.map((name) => ({ mode: "100644", name, hash: blob.hash }));
  const tree = await makeTreeObject([...root.directories, ...root.files, ...added]);
  const hiro = {
    name: "Hiro",
    email: "hiro@example.org",
    timestamp: state.event.created_at,
    timezone: "+0900",
  };
  const commit = await makeCommitObject({
    treeHash: tree.hash,
    parentHashes: [parent],
    author: hiro,
    committer: hiro,
    message: "Write from a browser",
  });

  const signer = PrivateKeySigner.fromKey(order.secretKey);
  const next = await RepositoryStateFactory.updateBranch(
    state.identifier,
    state.event,
    commit.hash,
    branch,
  ).sign(signer);
  await publishStateToGraspRelays(next, order.relayUrls);
  const push = await pushRefUpdate(
    pool,
    [blob, tree, commit],
    { refName: branchRef(branch), oldHash: parent, newHash: commit.hash },
    { targetCloneUrls: order.cloneUrls, currentStateEvent: state.event },
  );
  return { commitId: commit.hash, outcomes: (await push.settled).outcomes };
}

Object.assign(globalThis, { commitFiles });
