import { lazy, Suspense, useEffect } from "react";
import { parseRepositoryPath } from "@/links/repository-path";
import { preloadMarkdownContent } from "@/markdown/lazy-markdown-content";
import { Skeleton } from "@/ui/controls/skeleton";

type RepositoryPages = typeof import("@/app/repository-frame/repo-layout");

let repositoryPages: Promise<RepositoryPages> | undefined;

/** The repository pages with the Markdown renderer they nearly always need; one load for the whole run. */
export function loadRepoLayout(): Promise<RepositoryPages> {
  repositoryPages ??= Promise.all([
    import("@/app/repository-frame/repo-layout"),
    preloadMarkdownContent(),
  ]).then(([pages]) => pages);
  return repositoryPages;
}

const LazyRepoLayout = lazy(loadRepoLayout);

export function RepositoryLoadingSkeleton() {
  return (
    <div
      role="status"
      aria-label="Loading repository"
      className="mx-auto flex max-w-[1280px] flex-col gap-4 px-4 py-6"
    >
      <span className="sr-only">Loading repository…</span>
      <Skeleton className="h-8 w-64 max-w-full" />
      <Skeleton className="h-10 w-full" />
      <div className="grid gap-6 lg:grid-cols-[minmax(0,1fr)_280px]">
        <Skeleton className="h-96" />
        <Skeleton className="hidden h-64 lg:block" />
      </div>
    </div>
  );
}

export function RepoLayoutRoute() {
  return (
    <Suspense fallback={<RepositoryLoadingSkeleton />}>
      <LazyRepoLayout />
    </Suspense>
  );
}

export function isRepositoryLink(anchor: HTMLAnchorElement): boolean {
  if (!URL.canParse(anchor.href)) return false;
  const { origin, pathname } = new URL(anchor.href);
  return origin === window.location.origin && parseRepositoryPath(pathname.slice(1)) !== undefined;
}

function whenIdle(task: () => void): () => void {
  if (typeof window.requestIdleCallback !== "function") {
    const timer = window.setTimeout(task, 0);
    return () => window.clearTimeout(timer);
  }
  const handle = window.requestIdleCallback(task);
  return () => window.cancelIdleCallback(handle);
}

/** A failure shows when a repository page is opened; fetching early stays silent. */
function prefetch(): void {
  loadRepoLayout().catch(() => {});
}

/** Fetches the repository pages once the browser is idle, or as soon as a link to one is pointed at. */
export function RepoLayoutPrefetcher() {
  useEffect(() => {
    let cancelIdle = () => {};
    const schedule = () => {
      cancelIdle = whenIdle(prefetch);
    };
    if (document.readyState === "complete") schedule();
    else window.addEventListener("load", schedule, { once: true });

    const onInterest = (event: Event) => {
      const anchor =
        event.target instanceof Element ? event.target.closest<HTMLAnchorElement>("a[href]") : null;
      if (anchor && isRepositoryLink(anchor)) prefetch();
    };
    document.addEventListener("pointerover", onInterest);
    document.addEventListener("focusin", onInterest);

    return () => {
      cancelIdle();
      window.removeEventListener("load", schedule);
      document.removeEventListener("pointerover", onInterest);
      document.removeEventListener("focusin", onInterest);
    };
  }, []);

  return null;
}
