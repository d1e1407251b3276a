import { Skeleton } from "@/ui/controls/skeleton";

export function BreadcrumbPlaceholder() {
  return (
    <div className="flex h-6 items-center gap-2 max-md:mb-5">
      <Skeleton className="size-6 rounded-full" />
      <Skeleton className="h-4 w-20" />
      <span className="text-muted">/</span>
      <Skeleton className="h-4 w-28" />
    </div>
  );
}

/** The buttons to star and follow have a row of their own on a phone, on the pages where people arrive. */
export function SocialButtonsPlaceholder() {
  return <div className="h-9 basis-full md:hidden" />;
}

/** Holds the place of the header while the code of the repository pages is being loaded. */
export function RepoHeaderPlaceholder({ hasSocialButtons }: { hasSocialButtons: boolean }) {
  return (
    <div className="border-b">
      <div className="mx-auto max-w-[1280px] px-4">
        <div className="flex min-h-11 flex-wrap items-center gap-y-2 pt-3 pb-1">
          <BreadcrumbPlaceholder />
          {hasSocialButtons && <SocialButtonsPlaceholder />}
        </div>
        <div className="flex h-9 items-center gap-6 max-md:h-11">
          <Skeleton className="h-3.5 w-12" />
          <Skeleton className="h-3.5 w-16" />
          <Skeleton className="h-3.5 w-12" />
        </div>
      </div>
    </div>
  );
}
