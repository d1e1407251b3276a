/*
 * Lays the tree of changed files beside the list of their diffs and carries a choice from one to
 * the other: a press in the tree marks its row there and opens the card in the list.
 */
import { LoaderCircle } from "lucide-react";
import { type ReactNode, useCallback, useMemo, useState } from "react";
import { Skeleton } from "@/ui/controls/skeleton";
import type { CommitDiff } from "../commit-diff";
import { ChangedFilesSidebar } from "./changed-files-sidebar";
import { DiffFileList } from "./diff-file-list";

/** The tree of changed files, and their diffs beside it as far as they are known. */
export function ChangedFilesDiff({ diff, busy }: { diff: CommitDiff; busy: boolean }) {
  // An object rather than a bare path: the list compares it by identity, so choosing the same file
  // again still counts as a new choice.
  const [chosen, setChosen] = useState<{ path: string }>();
  const choose = useCallback((path: string) => setChosen({ path }), []);
  // Relies on the finished diffs being the first of the changes: of 10 changes with 4 files done,
  // the last 6 are loading.
  const loadingFiles = useMemo(() => diff.changes.slice(diff.files.length), [diff]);
  return (
    <div className="flex gap-4">
      <ChangedFilesSidebar
        changes={diff.changes}
        activeFile={chosen?.path}
        onSelect={choose}
        loading={busy}
      />
      <div className="min-w-0 flex-1">
        <DiffFileList files={diff.files} expandedFile={chosen} loadingFiles={loadingFiles} />
      </div>
    </div>
  );
}

/** Before anything is known but what it waits for. */
export function DiffSkeleton({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2">
      <p role="status" className="flex min-h-8 items-center gap-2 text-sm text-muted">
        <LoaderCircle className="size-4 animate-spin" aria-hidden /> {children}
      </p>
      {["a", "b", "c", "d"].map((row) => (
        <Skeleton key={row} className="h-11 rounded-lg" />
      ))}
    </div>
  );
}
