import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { imetaTagsForContent } from "@/events/discussion/content-tags";
import type { ActionRunner } from "@/identity/accounts/action-runner";
import { postCommentAction } from "../actions/comment-actions";
import { setItemStatusAction } from "../actions/item-actions";
import { clearDraft, type DraftRecord } from "../drafts/draft-store";

/** What one press of a button sends. */
export interface CommentSubmission {
  /** Whoever writes it, for every attempt. */
  runner: ActionRunner;
  root: NostrEvent;
  /** Where everything goes that is done to the item. */
  repoCoords: readonly RepoCoordinate[];
  /** What it answers: the root, or a comment on it. */
  parent: NostrEvent;
  draft: DraftRecord;
  /** The item gets it along with the comment. */
  newStatus?: "resolved" | "closed" | undefined;
}

export type SubmissionStep = "comment" | "status";

/**
 * Posts the comment and then changes the status. The draft is removed once the comment is on its way. Tells at which
 * step it failed: another attempt begins there.
 */
export async function submitComment(
  { runner, root, repoCoords, parent, draft, newStatus }: CommentSubmission,
  firstStep: SubmissionStep = "comment",
): Promise<{ failedStep: SubmissionStep; error: unknown } | undefined> {
  let step = firstStep;
  try {
    if (step === "comment") {
      const text = draft.body.trim();
      const extraTags = imetaTagsForContent(draft.uploadedTagGroups, text);
      await runner.run(postCommentAction, parent, text, root, repoCoords, { extraTags });
      clearDraft(draft);
    }
    step = "status";
    if (newStatus) await runner.run(setItemStatusAction, root, repoCoords, newStatus);
    return undefined;
  } catch (error) {
    return { failedStep: step, error };
  }
}
