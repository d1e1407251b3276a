import type { RepoSubPageName, RepoSubPageRoute } from "@/links/repository-sub-page";
import { SUB_PAGES } from "./sub-pages";

interface SubPageSkeletonProps<Name extends RepoSubPageName> {
  route: RepoSubPageRoute<Name>;
}

/** Holds the place of a page while the repository or the page's code is being loaded. */
export function SubPagePlaceholder<Name extends RepoSubPageName>({ route }: SubPageSkeletonProps<Name>) {
  return (
    <div role="status">
      <span className="sr-only">Loading…</span>
      <SubPageSkeleton route={route} />
    </div>
  );
}

export function SubPageSkeleton<Name extends RepoSubPageName>({ route }: SubPageSkeletonProps<Name>) {
  const { Skeleton } = SUB_PAGES[route.subPage];
  return (
    <div className="mx-auto w-full max-w-[1280px] px-4 py-4">
      <Skeleton route={route} />
    </div>
  );
}
