import type { PatchEvent } from "@/events/items/patch-event";
import { type PatchIdentity, patchIdentity } from "@/events/items/patch-identity";
import { extractPatchDate, extractPatchSender, withoutPatchPrefix } from "@/events/items/patch-mail";
import { tagValue } from "@/events/tag-values";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitBody } from "@/git/objects/commit-text";
import { ZERO_OBJECT_ID } from "@/git/objects/git-objects";

/**
 * The message of the commit that the patch was made from, as far as the patch tells it. There may be two: some programs
 * describe a patch by its subject alone, and a mail may say more than the commit, such as who signs it off.
 */
export function patchCommitMessages({ event, subject, body }: PatchEvent): readonly [string, string?] {
  // Only the description has the message to the letter: mails join the lines of a long subject.
  const description = withoutPatchPrefix(tagValue(event, "description") ?? "");
  if (commitBody(description)) return [description];
  return body ? [`${subject}\n\n${body}`, subject] : [subject];
}

function senderIdentity({ event }: PatchEvent): PatchIdentity | undefined {
  const sender = extractPatchSender(event.content);
  if (!sender) return undefined;
  const { seconds, timezone } = extractPatchDate(event.content);
  return { ...sender, timestamp: seconds ?? Math.floor(Date.now() / 1000), timezone };
}

/** A patch as lists and pages show commits; its event's id stands for a commit id that it doesn't have. */
export function patchToDisplayCommit(patch: PatchEvent): GitCommit {
  const author = patchIdentity(patch, "author") ??
    senderIdentity(patch) ?? { name: "(unknown)", email: "", timestamp: patch.createdAt, timezone: "+0000" };
  return {
    hash: patch.commitId ?? patch.id,
    tree: ZERO_OBJECT_ID,
    parents: patch.parentCommitId ? [patch.parentCommitId] : [],
    author,
    committer: patchIdentity(patch, "committer") ?? author,
    message: patchCommitMessages(patch)[0],
  };
}
