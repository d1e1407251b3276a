import { Plus } from "lucide-react";
import { useState } from "react";
import { coverNoteDraftScope } from "@/conversation/drafts/draft-scopes";
import { useHasAnyDraft } from "@/conversation/drafts/use-draft";
import { CoverNotesPanel } from "@/conversation/timeline/cover-notes-panel";
import type { ItemDetail } from "@/repo/items/item-detail";
import { Button } from "@/ui/controls/button";
import { CoverNoteEditor } from "./cover-note-editor";

interface ItemCoverNoteProps {
  item: Pick<ItemDetail, "event" | "coverNotes">;
  canEdit: boolean;
  repoCoords: readonly string[];
  priorityPubkeys: readonly string[];
}

/** The note pinned above an item, which whoever may can rewrite in its place. */
export function ItemCoverNote({ item, canEdit, repoCoords, priorityPubkeys }: ItemCoverNoteProps) {
  const { event, coverNotes } = item;
  const hasDraft = useHasAnyDraft([coverNoteDraftScope(event.id)]);
  const [isEditing, setIsEditing] = useState(canEdit && hasDraft); // it was left in mid-sentence
  const edit = canEdit ? () => setIsEditing(true) : undefined;
  if (isEditing) {
    return (
      <CoverNoteEditor
        rootEvent={event}
        repoCoords={repoCoords}
        currentContent={coverNotes[0]?.content ?? ""}
        priorityPubkeys={priorityPubkeys}
        onClose={() => setIsEditing(false)}
      />
    );
  }
  if (coverNotes.length > 0) return <CoverNotesPanel events={coverNotes} onEdit={edit} />;
  if (!edit) return null;
  return (
    <Button variant="ghost" size="sm" className="self-start text-muted" onClick={edit}>
      <Plus aria-hidden />
      Add cover note
    </Button>
  );
}
