import { useEffect } from "react";
import { useLocation } from "react-router";
import { RepoHeaderPlaceholder } from "@/app/repository-frame/repo-header-placeholder";
import { SubPageSkeleton } from "@/app/repository-frame/sub-page-placeholder";
import { preloadSubPage } from "@/app/repository-frame/sub-pages";
import { gitIndexRelaysSetting } from "@/device/settings";
import { isMarkdownFilename } from "@/lib/file-kind";
import { pageDrawn } from "@/lib/page-drawn";
import { pathSegments } from "@/links/path-segments";
import { parseRepositoryPath, repositoryPageSuffix } from "@/links/repository-path";
import { parseRepoSubPage, type RepoSubPageRoute } from "@/links/repository-sub-page";
import { preloadMarkdownContent } from "@/markdown/lazy-markdown-content";
import { relayPool } from "@/nostr/relay-pool";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";

const repositoryLayout = new LazyPart(
  async () => (await import("@/app/repository-frame/repo-layout")).default,
);

/** Commits and most files and folders show without Markdown; nearly all else begins with it. */
function beginsWithMarkdown(route: RepoSubPageRoute): boolean {
  if (route.subPage === "commit" || route.subPage === "commits") return false;
  const refAndPath = route.subPage === "code" ? pathSegments(route.treeRefAndPath ?? "") : [];
  return refAndPath.length < 2 || isMarkdownFilename(refAndPath.at(-1) ?? "");
}

function preloadRepositoryPages(): void {
  repositoryLayout.preload();
  preloadMarkdownContent();
}

/** Fetches the code of a repository's page and what it shows, and connects to the relay that will be asked for it. */
export async function preloadRepositoryPage(pathname: string, eventsTaken: Promise<unknown>): Promise<void> {
  for (const url of gitIndexRelaysSetting.value) relayPool.relay(url).connect();
  const layoutLoaded = repositoryLayout.load();
  const route = parseRepoSubPage(repositoryPageSuffix(pathname));
  preloadSubPage(route.subPage);
  if (beginsWithMarkdown(route)) preloadMarkdownContent();
  await Promise.all([layoutLoaded, eventsTaken]);
  const { readPageAhead } = await import("@/app/repository-frame/repo-layout");
  await readPageAhead(pathname);
}

function RepositoryLoadingSkeleton() {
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
  useEffect(() => {
    void pageDrawn().then(preloadMarkdownContent); // for the pages that come next
  }, []);
  return RepoLayout ? <RepoLayout /> : <RepositoryLoadingSkeleton />;
}

function isRepositoryLink(anchor: HTMLAnchorElement): boolean {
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
      cancelIdle = whenIdle(preloadRepositoryPages);
    };
    if (document.readyState === "complete") schedule();
    else window.addEventListener("load", schedule, { once: true });

    const onInterest = (event: Event) => {
      const anchor =
        event.target instanceof Element ? event.target.closest<HTMLAnchorElement>("a[href]") : null;
      if (anchor && isRepositoryLink(anchor)) preloadRepositoryPages();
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
