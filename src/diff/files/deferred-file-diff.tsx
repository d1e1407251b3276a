/*
 * Holds a file's place in the list with a header that opens and closes like that of a finished
 * diff, but shows a loading line beneath it.
 */
import { LoaderCircle } from "lucide-react";
import { memo, useState } from "react";
import type { ChangedFile } from "./changed-file-tree";
import { DiffFileHeader } from "./diff-file-header";

/** The place of a file whose diff is still being made. */
export const DeferredFileDiff = memo(function DeferredFileDiff({
  change: { path, status },
}: {
  change: ChangedFile;
}) {
  // Kept in this component alone: it starts closed, and the choice is lost when the component goes
  // away.
  const [open, setOpen] = useState(false);
  return (
    <section aria-label={path} className="overflow-clip rounded-lg border bg-surface">
      <DiffFileHeader
        path={path}
        isNew={status === "added"}
        isDeleted={status === "deleted"}
        open={open}
        onToggle={() => setOpen(!open)}
      />
      {open && (
        <p role="status" className="flex items-center justify-center gap-2 px-4 py-6 text-muted">
          <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading diff…
        </p>
      )}
    </section>
  );
});
