/*
 * Lets somebody write or change the cover note of an item, and keeps the text as a draft until it
 * is published. The field shows the draft where there is one and the present note otherwise;
 * typing goes into the draft. Saving publishes first, then clears the draft and closes, so a
 * failure leaves text and editor in place. If the note changes underneath, a warning shows what
 * saving would replace.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { saveCoverNoteAction } from "@/conversation/actions/item-actions";
import { textToSend } from "@/conversation/composer/text-to-send";
import { useSending } from "@/conversation/composer/use-sending";
import { WritingForm } from "@/conversation/composer/writing-form";
import { coverNoteDraftScope } from "@/conversation/drafts/draft-scopes";
import { useDraft } from "@/conversation/drafts/use-draft";
import type { RepoCoordinate } from "@/events/coordinates";
import { imetaTagsForContent } from "@/events/discussion/content-tags";
import { actionRunner } from "@/identity/accounts/action-runner";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";

interface CoverNoteEditorProps {
  rootEvent: NostrEvent;
  repoCoords: readonly RepoCoordinate[];
  /** What the note says now; empty when there is none. */
  currentContent: string;
  priorityPubkeys: readonly string[];
  /** For whoever asked for it: one that opens with the page takes nobody's focus. */
  autoFocus: boolean;
  /**
   * Called after a successful save and on Cancel. The editor doesn't hide itself; whoever renders
   * it has to take it away.
   */
  onClose: () => void;
  /** A text was discarded, the editor closed, and now it is wanted after all. */
  onUndoDiscard: () => void;
}

/** Writes the note that is pinned above an item. What isn't saved yet is kept as a draft. */
export function CoverNoteEditor({
  rootEvent,
  repoCoords,
  currentContent,
  priorityPubkeys,
  autoFocus,
  onClose,
  onUndoDiscard,
}: CoverNoteEditorProps) {
  // Made from the id of the item's event, so notes for two items never share a draft. The sending
  // state goes by the same scope.
  const scope = coverNoteDraftScope(rootEvent.id);
  const draft = useDraft(scope);
  const { update, clear } = draft;
  // Set by the first edit and never taken back. From then on the field follows the draft even if
  // that counts as none, or a field that was just emptied would fill up with the present note
  // again.
  const [isChanged, setChanged] = useState(false);
  const text = isChanged || draft.hasDraft ? draft.draft.body : currentContent;
  // What an older draft set out from, nobody knows any more.
  const [firstContent] = useState(draft.hasDraft ? undefined : currentContent);
  // Opened at "A", changed by somebody to "B", with "C" in the field: "B" isn't empty, isn't "A"
  // and isn't "C", so the warning shows. If the field says "B" too, nothing would be lost and it
  // stays away. With an older draft firstContent is undefined, so a note that differs from the
  // field is enough.
  const replacesOther = currentContent !== "" && currentContent !== firstContent && currentContent !== text;
  const { isSending, sendOnce } = useSending(scope);
  const save = async () => {
    const content = textToSend(text);
    // Goes by the text that is really sent, not by the raw field, so that the tags match the
    // published content.
    const extraTags = imetaTagsForContent(draft.draft.uploadedTagGroups, content);
    await actionRunner.run(saveCoverNoteAction, rootEvent, content, repoCoords, { extraTags });
    toast({ title: "Cover note saved" });
    // Reached only when publishing hasn't thrown; earlier, a refused note would cost the writer
    // the text.
    clear();
    onClose();
  };
  const { run } = useAction(() => sendOnce(save));

  return (
    <section
      aria-label="Cover note"
      className="space-y-2 rounded-lg border border-accent/30 bg-surface p-4 max-sm:p-3"
    >
      <h2 className="text-sm font-medium">{currentContent ? "Edit cover note" : "Add cover note"}</h2>
      {replacesOther && !isSending && (
        <details className="text-sm text-warning">
          <summary>
            {firstContent === undefined
              ? "You began this earlier. Saving replaces what the note says now."
              : "The note was changed meanwhile. Saving replaces what it says now."}
          </summary>
          <p className="mt-1 rounded-md border p-2 whitespace-pre-wrap text-ink">{currentContent}</p>
        </details>
      )}
      <WritingForm
        label="Cover note"
        placeholder="Write a cover note (markdown supported)..."
        autoFocus={autoFocus}
        draft={draft}
        text={text}
        onText={(body) => {
          setChanged(true);
          update("body", body);
        }}
        isSending={isSending}
        onSend={() => void run("Failed to save cover note")}
        priorityPubkeys={priorityPubkeys}
        buttons={({ isReady }) => (
          <>
            <Button
              variant="ghost"
              disabled={isSending}
              onClick={() => {
                // Only a draft that differs from the note is worth an undo. By the time somebody
                // undoes it the editor is closed, hence the callback that opens it again. A draft
                // equal to the note is simply cleared.
                if (draft.hasDraft && text !== currentContent) draft.discard(onUndoDiscard);
                else clear();
                onClose();
              }}
            >
              Cancel
            </Button>
            <Button type="submit" busy={isSending} disabled={!isReady}>
              {isSending ? "Signing..." : "Save cover note"}
            </Button>
          </>
        )}
      />
    </section>
  );
}
