import { type ComponentProps, useEffect } from "react";
import { holdPlace } from "@/lib/page-drawn";
import { mergeClassNames } from "../class-names";

const STILL_MS = 500;

let skeletons = 0;
let start: ReturnType<typeof setTimeout> | undefined;

/**
 * Skeletons begin to pulse only once a page takes a while, and all together: to move them costs as much time as to draw
 * them, and most are gone in a moment.
 */
function appear(): () => void {
  const leavePlace = holdPlace();
  const { classList } = document.documentElement;
  if (skeletons === 0) start = setTimeout(() => classList.add("slow-page"), STILL_MS);
  skeletons += 1;
  return () => {
    leavePlace();
    skeletons -= 1;
    if (skeletons > 0) return;
    clearTimeout(start);
    classList.remove("slow-page");
  };
}

/** Holds the place of something that loads: give it the size of what replaces it. */
export function Skeleton({ className, ...rest }: ComponentProps<"div">) {
  useEffect(appear, []);
  return (
    <div
      className={mergeClassNames("rounded-md bg-raised in-[.slow-page]:animate-pulse", className)}
      {...rest}
    />
  );
}

/** Holds the place of one row of an issue or pull-request list. */
export function ListRowSkeleton() {
  return (
    <div className="flex items-start gap-3 border-b px-4 py-3 last:border-b-0">
      <Skeleton className="mt-0.5 size-4 shrink-0 rounded-full" />
      <div className="flex-1 space-y-2">
        <Skeleton className="h-4 w-3/5" />
        <Skeleton className="h-3 w-2/5" />
      </div>
    </div>
  );
}
