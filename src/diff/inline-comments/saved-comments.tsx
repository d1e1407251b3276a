import { inlineDraftKey } from "@/conversation/drafts/draft-scopes";
import type { ChosenLines } from "./commented-lines";
import { useDiffComments } from "./diff-comments";

interface SavedCommentsProps {
  filePath: string;
  /** The comment that is open below its lines. */
  composing: ChosenLines | undefined;
}

/** The comments on a file that the reader once began to write. They show although the file is closed. */
export function SavedComments({ filePath, composing }: SavedCommentsProps) {
  const discussion = useDiffComments();
  if (!discussion) return null;
  const { draftLocations, commitId, earlierCommitIds, Thread } = discussion;
  const saved = draftLocations.filter((draft) => {
    if (draft.filePath !== filePath) return false;
    if (draft.commitId !== commitId) return earlierCommitIds.includes(draft.commitId ?? "");
    return composing?.line !== draft.line || composing?.lineSide !== draft.lineSide;
  });
  if (saved.length === 0) return null;
  return (
    <div className="flex flex-col gap-2 border-t p-3">
      {saved.map((location) => (
        <Thread
          key={inlineDraftKey("", "", location)}
          discussion={discussion}
          comments={[]}
          location={location}
          isWriting={false}
        />
      ))}
    </div>
  );
}
