/*
 * Draws the shapes that hold the place of file rows, ref selector and newest commit until these
 * are read. The toolbar and the code page use them singly, and CodePageSkeleton composes the same
 * ones into a whole page, so a changed size shows in both.
 */
import { mergeClassNames } from "@/ui/class-names";
import { Skeleton } from "@/ui/controls/skeleton";

export const FILE_ROW_CLASSES = "flex h-9 items-center gap-2.5 px-4 text-base max-md:h-11 max-sm:px-3";
/**
 * One row is drawn for each width, which is also the row's key, so no width may occur twice.
 */
const NAME_WIDTHS = ["w-24", "w-32", "w-20", "w-40", "w-28", "w-36"];

export function FileRowsSkeleton() {
  return (
    <div className="divide-y overflow-hidden rounded-lg border bg-surface">
      {NAME_WIDTHS.map((width) => (
        <div key={width} className={FILE_ROW_CLASSES}>
          <Skeleton className="size-4" />
          <Skeleton className={mergeClassNames("h-3.5", width)} />
        </div>
      ))}
    </div>
  );
}

export function RefSelectorSkeleton() {
  return <Skeleton className="h-8 w-28 shrink-0 max-md:h-11" />;
}

/**
 * Height, border and side padding follow HeadCommitRow, so that little moves when the commit
 * arrives.
 */
export function HeadCommitSkeleton() {
  return (
    <div className="flex h-11 items-center gap-3 border-t px-3">
      <Skeleton className="size-4" />
      <Skeleton className="h-3.5 w-64 max-w-1/2" />
      <Skeleton className="ml-auto h-3.5 w-24" />
    </div>
  );
}

/** Looks as the code page does while it reads from the git servers, so that nothing moves between the two. */
export function CodePageSkeleton({ hasSidebar }: { hasSidebar: boolean }) {
  return (
    <div className={hasSidebar ? "grid gap-6 lg:grid-cols-[minmax(0,1fr)_320px]" : undefined}>
      <div className="flex min-w-0 flex-col gap-4">
        <div className="rounded-lg border bg-surface">
          <div className="flex items-center gap-3 px-3 py-2">
            <RefSelectorSkeleton />
            <Skeleton className="h-4 w-24" />
          </div>
          <HeadCommitSkeleton />
        </div>
        <FileRowsSkeleton />
      </div>
      {hasSidebar && (
        <div className="flex flex-col gap-4 max-lg:hidden">
          <Skeleton className="h-8" />
          <div className="h-64 rounded-lg border bg-surface" />
        </div>
      )}
    </div>
  );
}
