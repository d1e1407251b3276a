import { useEffect } from "react";
import { useLocation } from "react-router";
import { RepoHeaderPlaceholder } from "@/app/repository-frame/repo-header-placeholder";
import { SubPageSkeleton } from "@/app/repository-frame/sub-page-placeholder";
import { preloadSubPage } from "@/app/repository-frame/sub-pages";
import { gitIndexRelaysSetting } from "@/device/settings";
import { parseRepositoryPath, repositoryPageSuffix } from "@/links/repository-path";
import { parseRepoSubPage } from "@/links/repository-sub-page";
import { preloadMarkdownContent } from "@/markdown/lazy-markdown-content";
import { relayPool } from "@/nostr/relay-pool";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";

/** The repository pages, with the Markdown renderer they nearly always need. */
const repositoryLayout = new LazyPart(async () => {
  const [pages] = await Promise.all([import("@/app/repository-frame/repo-layout"), preloadMarkdownContent()]);
  return pages.default;
});

/** Fetches the code of a repository's page, and connects to the relay that will be asked for its announcement. */
export async function preloadRepositoryPage(pathname: string): Promise<void> {
  for (const url of gitIndexRelaysSetting.value) relayPool.relay(url).connect();
  const layoutLoaded = repositoryLayout.load();
  preloadSubPage(parseRepoSubPage(repositoryPageSuffix(pathname)).subPage);
  await layoutLoaded;
}

export function RepositoryLoadingSkeleton() {
  const route = parseRepoSubPage(repositoryPageSuffix(useLocation().pathname));
  return (
    <div role="status" aria-label="Loading repository">
      <span className="sr-only">Loading repository…</span>
      <RepoHeaderPlaceholder hasSocialButtons={route.subPage === "code" || route.subPage === "about"} />
      <SubPageSkeleton route={route} />
    </div>
  );
}

export function RepoLayoutRoute() {
  const RepoLayout = useLazyPart(repositoryLayout);
  return RepoLayout ? <RepoLayout /> : <RepositoryLoadingSkeleton />;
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

/** Fetches the repository pages once the browser is idle, or as soon as a link to one is pointed at. */
export function RepoLayoutPrefetcher() {
  useEffect(() => {
    let cancelIdle = () => {};
    const schedule = () => {
      cancelIdle = whenIdle(() => repositoryLayout.preload());
    };
    if (document.readyState === "complete") schedule();
    else window.addEventListener("load", schedule, { once: true });

    const onInterest = (event: Event) => {
      const anchor =
        event.target instanceof Element ? event.target.closest<HTMLAnchorElement>("a[href]") : null;
      if (anchor && isRepositoryLink(anchor)) repositoryLayout.preload();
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
