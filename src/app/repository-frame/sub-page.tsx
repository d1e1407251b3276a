import { type ComponentType, lazy, Suspense } from "react";
import { Navigate } from "react-router";
import type { RepoSubPage as PageName, RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { PageToCome } from "../page-to-come";
import { SubPagePlaceholder } from "./sub-page-placeholder";

type Page = ComponentType<{ route: RepoSubPageRoute }>;

interface SubPageEntry {
  readonly page: Page;
  /** Fetches the page's code early. */
  readonly preload: () => void;
  /** The page reads or writes outside the repository's own relays, so private repositories go without it. */
  readonly publicOnly: boolean;
}

function entry(load: () => Promise<Page>, publicOnly: boolean): SubPageEntry {
  return {
    page: lazy(async () => ({ default: await load() })),
    preload: () => void load().catch(() => {}),
    publicOnly,
  };
}

const page = (load: () => Promise<Page>) => entry(load, false);
const publicPage = (load: () => Promise<Page>) => entry(load, true);
const toCome = (title: string) => async () => () => <PageToCome title={title} />;

/**
 * The pages of a repository, each loaded when it is first shown. A page takes what it needs from `useRepoContext`;
 * one that needs more of its address gets it here:
 * `page(async () => (await import("@/code/files/code-page")).CodePage)`
 */
const PAGES: Readonly<Record<PageName, SubPageEntry>> = {
  code: page(async () => (await import("@/code/files/code-page")).CodePage),
  commits: page(toCome("Commits")),
  commit: page(toCome("Commit")),
  branches: page(toCome("Branches")),
  tags: page(toCome("Tags")),
  compare: page(toCome("Compare")),
  issues: page(toCome("Issues")),
  issue: page(toCome("Issue")),
  prs: page(toCome("Pull requests")),
  pr: page(toCome("Pull request")),
  "pr-commit": page(toCome("Pull request")),
  about: page(async () => (await import("@/repo/about/about-page")).RepoAboutPage),
  actions: publicPage(toCome("Actions")),
  "action-coordinators": publicPage(toCome("CI coordinators")),
  releases: publicPage(toCome("Releases")),
  edit: publicPage(async () => RedirectToSettings),
  settings: publicPage(toCome("Settings")),
};

function RedirectToSettings() {
  const { basePath } = useRepoContext();
  return <Navigate replace to={`${basePath}/settings`} />;
}

function PrivateRepoFeatureUnavailable() {
  return (
    <div className="mx-auto max-w-xl px-4 py-16 text-center">
      <h1 className="text-lg font-semibold">Unavailable for private repos</h1>
      <p className="mt-2 text-muted">
        This feature is disabled until it can operate entirely through the repository's private service
        relays.
      </p>
    </div>
  );
}

export function preloadSubPage(name: PageName): void {
  PAGES[name].preload();
}

/** The page that the address names, within the repository that `RepoContext` holds. */
export function RepoSubPage({ route }: { route: RepoSubPageRoute }) {
  const { privateRepository } = useRepoContext().queryOptions;
  const { page: Page, publicOnly } = PAGES[route.subPage];
  if (publicOnly && privateRepository) return <PrivateRepoFeatureUnavailable />;
  return (
    // By name, so that a page still loading shows its place at once instead of the page before it.
    <Suspense key={route.subPage} fallback={<SubPagePlaceholder subPage={route.subPage} />}>
      <Page route={route} />
    </Suspense>
  );
}
