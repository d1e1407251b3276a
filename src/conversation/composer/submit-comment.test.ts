// @vitest-environment jsdom
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { ActionRunner } from "@/identity/accounts/action-runner";
import { postCommentAction } from "../actions/comment-actions";
import { EMPTY_DRAFT, moveDraft, readDraftEntry, writeDraft } from "../drafts/draft-store";
import { submitComment } from "./submit-comment";

/**
 * Serves as both root and parent, so the comment answers the item itself.
 */
const issue = sampleEvent({ kind: 1621 });
/**
 * Draft keys for the time before and after signing in.
 */
const [before, after] = ["anonymous", "ada"];

it("another attempt goes on where the last one failed, and the draft goes with the comment", async () => {
  const failing = new Set(["comment", "status"]);
  const sent: string[] = [];
  const runner: ActionRunner = {
    async run(action, ..._) {
      // The runner gets the action itself, so its identity tells the steps apart; whatever isn't
      // the comment counts as the status.
      const step = (action as unknown) === postCommentAction ? "comment" : "status";
      if (failing.has(step)) throw new Error("refused");
      sent.push(step);
    },
  };
  const draft = { ...EMPTY_DRAFT, body: " Oil it " };
  writeDraft(before, draft);
  // The draft is moved before anything is sent, so it now lies under another key than the one it
  // was written to.
  moveDraft(before, after);
  const submission = {
    runner,
    root: issue,
    repoCoords: [],
    parent: issue,
    draft,
    newStatus: "closed",
  } as const;
  const bodies = () => [before, after].map((key) => readDraftEntry(key).draft.body);

  expect(await submitComment(submission)).toMatchObject({ failedStep: "comment" });
  // A refused comment leaves the draft untouched, spaces included.
  expect(bodies()).toEqual(["", " Oil it "]);
  failing.delete("comment");
  expect(await submitComment(submission)).toMatchObject({ failedStep: "status" });
  // The comment got through, so the draft is gone although the status failed. `clearDraft` was
  // given the record without a key and still found it under the second one.
  expect(bodies()).toEqual(["", ""]);
  failing.clear();
  // Starting at "status" skips the comment, so `sent` holds each step once.
  expect(await submitComment(submission, "status")).toBeUndefined();
  expect(sent).toEqual(["comment", "status"]);
});

it("what somebody wrote before signing in doesn't replace what their account has there", () => {
  writeDraft(before, { ...EMPTY_DRAFT, body: "New" });
  writeDraft(after, { ...EMPTY_DRAFT, body: "Old" });
  // The second key is taken, so the move changes neither draft.
  moveDraft(before, after);
  expect([before, after].map((key) => readDraftEntry(key).draft.body)).toEqual(["New", "Old"]);
});
