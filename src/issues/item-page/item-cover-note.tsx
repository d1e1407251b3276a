import { Plus } from "lucide-react";
import { useState } from "react";
import { coverNoteDraftScope } from "@/conversation/drafts/draft-scopes";
import { useHasAnyDraft } from "@/conversation/drafts/use-draft";
import { CoverNotesPanel } from "@/conversation/timeline/cover-notes-panel";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { ItemDetail } from "@/repo/items/item-detail";
import { Button } from "@/ui/controls/button";
import { takeFocusUnlessWriting } from "@/ui/is-writing";
import { CoverNoteEditor } from "./cover-note-editor";

interface ItemCoverNoteProps {
  item: Pick<ItemDetail, "event" | "coverNotes">;
  canEdit: boolean;
  repoCoords: readonly RepoCoordinate[];
  priorityPubkeys: readonly string[];
}

/** The note pinned above an item, which whoever may can rewrite in its place. */
export function ItemCoverNote(props: ItemCoverNoteProps) {
  return <NoteForVisitor key={useActivePubkey()} {...props} />; // what one account is writing is not for another's hands
}

function NoteForVisitor({ item, canEdit, repoCoords, priorityPubkeys }: ItemCoverNoteProps) {
  const { event, coverNotes } = item;
  const hasDraft = useHasAnyDraft([coverNoteDraftScope(event.id)]);
  const [editing, setEditing] = useState<"not yet" | "left" | "now" | "done">("not yet");
  // It was left in mid-sentence; what is begun later in another window stays there. Who may edit is sometimes known only
  // a moment after the page has opened.
  const [wasLeft] = useState(hasDraft);
  if (editing === "not yet" && canEdit && wasLeft) setEditing("left");
  const edit = canEdit ? () => setEditing("now") : undefined;
  if (editing === "left" || editing === "now") {
    return (
      <CoverNoteEditor
        rootEvent={event}
        repoCoords={repoCoords}
        currentContent={coverNotes[0]?.content ?? ""}
        priorityPubkeys={priorityPubkeys}
        autoFocus={editing === "now"}
        onClose={() => setEditing("done")}
        onUndoDiscard={() => setEditing("now")}
      />
    );
  }
  if (coverNotes.length === 0 && !edit) return null;
  return (
    <div ref={editing === "done" ? takeFocusUnlessWriting : undefined} tabIndex={-1} className="outline-none">
      {coverNotes.length > 0 ? (
        <CoverNotesPanel events={coverNotes} onEdit={edit} />
      ) : (
        <Button variant="ghost" size="sm" className="text-muted" onClick={edit}>
          <Plus aria-hidden />
          Add cover note
        </Button>
      )}
    </div>
  );
}
