/*
 * Shows a file's header bar and, while open, a loading notice that role="status" announces to
 * screen readers. Whether it is open is up to the caller.
 */
import { LoaderCircle } from "lucide-react";
import { memo } from "react";
import { type ChangedFile, filePath } from "../file-diff";
import { DiffFileHeader } from "./diff-file-header";

/** The place of a file whose diff is still being made. */
export const FileDiffPlaceholder = memo(function FileDiffPlaceholder({
  file,
  open,
  onToggle,
}: {
  file: ChangedFile;
  open: boolean;
  /**
   * Gets the path, so that one function can serve many files and the memo holds.
   */
  onToggle: (path: string) => void;
}) {
  const path = filePath(file);
  return (
    <section aria-label={path} className="overflow-clip rounded-lg border bg-surface">
      <DiffFileHeader file={file} open={open} onToggle={() => onToggle(path)} />
      {open && (
        <p role="status" className="flex items-center justify-center gap-2 px-4 py-6 text-muted">
          <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading diff…
        </p>
      )}
    </section>
  );
});
