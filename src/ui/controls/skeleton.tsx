import { type ComponentProps, useEffect } from "react";
import { holdPlace } from "@/lib/page-drawn";
import { mergeClassNames } from "../class-names";

/** Holds the place of something that loads: give it the size of what replaces it. */
export function Skeleton({ className, ...rest }: ComponentProps<"div">) {
  useEffect(holdPlace, []);
  return <div className={mergeClassNames("animate-pulse rounded-md bg-raised", className)} {...rest} />;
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
