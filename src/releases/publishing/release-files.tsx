/*
 * Shows the files of a release and takes new ones, from a file picker or dropped anywhere on the
 * group. Both ways end in one function that hands the files to the uploads and remembers the first
 * new draft, so that its row can be told that it is the newest. No list is held here: drafts come
 * in as props, and edits, removals, retries and cancels go to the uploads by draft id.
 */
import { Plus, Upload } from "lucide-react";
import { type DragEvent, useRef, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import type { ReleaseAssetDraft } from "./asset-draft";
import { ReleaseAssetEditorRow } from "./asset-editor-row";
import type { AssetUploads } from "./asset-uploads";

interface ReleaseFilesProps {
  uploads: AssetUploads;
  drafts: readonly ReleaseAssetDraft[];
  /**
   * Also makes a drop add nothing, though the drop is still caught so that the browser doesn't act
   * on it.
   */
  disabled: boolean;
  showCommitInput: boolean;
  commitDisabled: boolean;
  /** Whether fields say what they lack: people are given the time to fill them in. */
  showsProblems: boolean;
}

/** Where files are added to a release, and described. */
export function ReleaseFiles({ uploads, drafts, disabled, ...shown }: ReleaseFilesProps) {
  const picker = useRef<HTMLInputElement>(null);
  // Undefined until something is added, and then it matches no row.
  const [newestId, setNewestId] = useState<string>();
  const [isDraggedOver, setIsDraggedOver] = useState(false);

  // Takes any iterable because the picker gives an array and a drop a FileList. Of three files
  // added at once only the first becomes the newest; when no draft comes back, the earlier one
  // stays the newest.
  const add = (files: Iterable<File>) => {
    const [first] = uploads.add(files);
    if (first) setNewestId(first.id);
  };
  // The input itself is hidden, so both buttons open its picker through the ref.
  const choose = () => picker.current?.click();
  const takeDrop = (event: DragEvent) => {
    event.preventDefault(); // or the browser would leave the page for the file
    // A drop isn't followed by a dragleave event, so the highlight would stay without this.
    setIsDraggedOver(false);
    if (!disabled) add(event.dataTransfer.files);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't have its heading beside a button
    <div
      role="group"
      aria-labelledby="release-files"
      className="space-y-3"
      onDragOver={(event) => {
        // Browsers only allow a drop where dragover was prevented; without this, onDrop wouldn't
        // be called.
        event.preventDefault();
        setIsDraggedOver(!disabled);
      }}
      onDragLeave={() => setIsDraggedOver(false)}
      onDrop={takeDrop}
    >
      <div className="flex items-center justify-between gap-3">
        <div>
          <h3 id="release-files" className="text-sm font-medium">
            Release files
            <span aria-hidden className="text-danger">
              {" "}
              *
            </span>
            <span className="sr-only"> (required)</span>
          </h3>
          <p className="text-xs text-muted">
            Add binaries, packages, signatures, checksums, or other release artifacts.
          </p>
        </div>
        <Button variant="outline" disabled={disabled} onClick={choose}>
          <Plus aria-hidden />
          Add files
        </Button>
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            // Copied into an array first, because emptying the input on the next line also clears
            // its selection.
            add([...(target.files ?? [])]);
            target.value = ""; // so that a removed file can be chosen again
          }}
        />
      </div>
      {drafts.length === 0 ? (
        <button
          type="button"
          aria-label="Add release files"
          disabled={disabled}
          onClick={choose}
          className={mergeClassNames(
            "flex w-full flex-col items-center gap-1 rounded-md border border-dashed px-4 py-8 text-sm hover:border-line-strong hover:bg-raised disabled:opacity-50",
            isDraggedOver && "border-accent bg-accent-soft",
          )}
        >
          <Upload aria-hidden className="mb-1 size-5 text-muted" />
          <span className="font-medium">Choose or drop release files</span>
          <span className="text-muted">MIME types are inferred and remain editable.</span>
        </button>
      ) : (
        <ul className={mergeClassNames("space-y-3 rounded-md", isDraggedOver && "outline-2 outline-accent")}>
          {drafts.map((draft) => (
            <ReleaseAssetEditorRow
              key={draft.id}
              asset={draft}
              onChange={(changes) => uploads.change(draft.id, changes)}
              onRemove={() => uploads.remove(draft.id)}
              onRetry={() => uploads.retry(draft.id)}
              onCancelUpload={() => uploads.cancel(draft.id)}
              disabled={disabled}
              isNewest={draft.id === newestId}
              {...shown}
            />
          ))}
        </ul>
      )}
    </div>
  );
}
