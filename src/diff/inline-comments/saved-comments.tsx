import { type InlineDraftLocation, inlineDraftKey } from "@/conversation/drafts/draft-scopes";
import type { ChosenLines } from "./commented-lines";
import { type DiffComments, useDiffComments } from "./diff-comments";

/** Whether it was begun on the lines that are shown, or on earlier ones that they took the place of. */
function belongsHere({ commitId, earlierCommitIds }: DiffComments, draft: InlineDraftLocation): boolean {
  return draft.commitId === commitId || earlierCommitIds.includes(draft.commitId ?? "");
}

function DraftThread({ discussion, draft }: { discussion: DiffComments; draft: InlineDraftLocation }) {
  return <discussion.Thread discussion={discussion} comments={[]} location={draft} isWriting={false} />;
}

interface SavedCommentsProps {
  filePath: string;
  /** The comment that is open below its lines. */
  composing: ChosenLines | undefined;
}

/** The comments on a file that the reader once began to write. They show although the file is closed. */
export function SavedComments({ filePath, composing }: SavedCommentsProps) {
  const discussion = useDiffComments();
  if (!discussion) return null;
  const isOpen = ({ commitId, line, lineSide }: InlineDraftLocation) =>
    commitId === discussion.commitId && line === composing?.line && lineSide === composing?.lineSide;
  const saved = discussion.draftLocations.filter(
    (draft) => draft.filePath === filePath && belongsHere(discussion, draft) && !isOpen(draft),
  );
  if (saved.length === 0) return null;
  return (
    <div className="flex flex-col gap-2 border-t p-3">
      {saved.map((draft) => (
        <DraftThread key={inlineDraftKey("", "", draft)} discussion={discussion} draft={draft} />
      ))}
    </div>
  );
}

/** The same for files that have left the diff since: no other place would show what was written. */
export function SavedCommentsOnOtherFiles({ shownPaths }: { shownPaths: readonly string[] }) {
  const discussion = useDiffComments();
  const saved = discussion?.draftLocations.filter(
    (draft) => !shownPaths.includes(draft.filePath) && belongsHere(discussion, draft),
  );
  if (!discussion || !saved || saved.length === 0) return null;
  return (
    <section
      aria-label="Unsent comments on other files"
      className="flex flex-col gap-2 rounded-lg border border-warning/40 bg-surface p-3 text-sm"
    >
      <p>Your unsent comments on files that this change doesn't show:</p>
      {saved.map((draft) => (
        <div key={inlineDraftKey("", "", draft)} className="flex flex-col gap-1">
          <p className="font-mono text-xs break-all text-muted">{draft.filePath}</p>
          <DraftThread discussion={discussion} draft={draft} />
        </div>
      ))}
    </section>
  );
}
