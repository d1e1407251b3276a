/*
 * Draws grey outlines of an item, a text and a list, which need no props and so fit any route
 * whose page has roughly that shape.
 */
import { ListRowSkeleton, Skeleton } from "@/ui/controls/skeleton";

/**
 * The words serve only as React keys; how many there are sets the number of rows, here six.
 */
const ROWS = ["first", "second", "third", "fourth", "fifth", "sixth"];

export function ItemSkeleton() {
  return (
    <>
      <Skeleton className="h-7 w-2/3" />
      <div className="mt-3 flex items-center gap-2">
        <Skeleton className="h-5 w-16 rounded-full" />
        <Skeleton className="h-4 w-56" />
      </div>
      <Skeleton className="mt-6 h-40 w-full" />
    </>
  );
}

export function TextSkeleton() {
  return (
    <div className="max-w-3xl space-y-3">
      <Skeleton className="h-7 w-48" />
      <Skeleton className="h-4 w-full" />
      <Skeleton className="h-4 w-4/5" />
      <Skeleton className="mt-6 h-32 w-full" />
    </div>
  );
}

export function ListSkeleton() {
  return (
    <>
      <Skeleton className="h-8 w-72 max-w-full" />
      <div className="mt-3 rounded-lg border bg-surface">
        {ROWS.map((row) => (
          <ListRowSkeleton key={row} />
        ))}
      </div>
    </>
  );
}
