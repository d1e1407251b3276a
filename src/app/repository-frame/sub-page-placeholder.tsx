import { CodePageSkeleton } from "@/code/files/code-skeletons";
import type { RepoSubPage, RepoSubPageRoute } from "@/links/repository-sub-page";
import { ListRowSkeleton, Skeleton } from "@/ui/controls/skeleton";

const ITEM_PAGES: readonly RepoSubPage[] = ["issue", "pr", "pr-commit"];
const TEXT_PAGES: readonly RepoSubPage[] = ["about", "settings", "edit"];
const ROWS = ["first", "second", "third", "fourth", "fifth", "sixth"];

function ItemHeaderPlaceholder() {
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

function TextPlaceholder() {
  return (
    <div className="max-w-3xl space-y-3">
      <Skeleton className="h-7 w-48" />
      <Skeleton className="h-4 w-full" />
      <Skeleton className="h-4 w-4/5" />
      <Skeleton className="mt-6 h-32 w-full" />
    </div>
  );
}

function ListPlaceholder() {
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

/** Holds the place of a page while the repository or the page's code is being loaded. */
export function SubPagePlaceholder({ route }: { route: RepoSubPageRoute }) {
  return (
    <div role="status">
      <span className="sr-only">Loading…</span>
      <SubPageSkeleton route={route} />
    </div>
  );
}

export function SubPageSkeleton({ route }: { route: RepoSubPageRoute }) {
  return (
    <div className="mx-auto w-full max-w-[1280px] px-4 py-4">
      <SkeletonOf {...route} />
    </div>
  );
}

function SkeletonOf({ subPage, treeRefAndPath }: RepoSubPageRoute) {
  if (subPage === "code") return <CodePageSkeleton hasSidebar={!treeRefAndPath?.includes("/")} />;
  if (ITEM_PAGES.includes(subPage)) return <ItemHeaderPlaceholder />;
  if (TEXT_PAGES.includes(subPage)) return <TextPlaceholder />;
  return <ListPlaceholder />;
}
