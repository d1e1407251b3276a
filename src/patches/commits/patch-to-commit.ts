/*
 * Gives a patch the shape of a git commit for display. The author comes from the event, else from
 * the mail's sender, else from a placeholder, and the committer falls back to that author.
 */
import type { PatchEvent } from "@/events/items/patch-event";
import { type PatchIdentity, patchIdentity } from "@/events/items/patch-identity";
import { extractPatchDate, extractPatchSender } from "@/events/items/patch-mail";
import { patchCommitMessages } from "@/events/items/patch-message";
import type { GitCommit } from "@/git/objects/commit-objects";
import { ZERO_OBJECT_ID } from "@/git/objects/git-objects";

function senderIdentity({ event }: PatchEvent): PatchIdentity | undefined {
  const sender = extractPatchSender(event.content);
  // Without a sender the mail's date goes unused too, and the caller's placeholder takes the time
  // of the event.
  if (!sender) return undefined;
  const { seconds, timezone } = extractPatchDate(event.content);
  return { ...sender, timestamp: seconds ?? Math.floor(Date.now() / 1000), timezone };
}

/** A patch as lists and pages show commits; its event's id stands for a commit id that it doesn't have. */
export function patchToDisplayCommit(patch: PatchEvent): GitCommit {
  const author = patchIdentity(patch, "author") ??
    senderIdentity(patch) ?? { name: "(unknown)", email: "", timestamp: patch.createdAt, timezone: "+0000" };
  // The tree is a filler, so this object can't be used to read files.
  return {
    hash: patch.commitId ?? patch.id,
    tree: ZERO_OBJECT_ID,
    parents: patch.parentCommitId ? [patch.parentCommitId] : [],
    author,
    committer: patchIdentity(patch, "committer") ?? author,
    message: patchCommitMessages(patch.event)[0],
  };
}
