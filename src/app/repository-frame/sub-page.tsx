import { type ComponentType, Suspense } from "react";
import { Navigate } from "react-router";
import type { RepoSubPage as PageName, RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { PageToCome } from "@/ui/page-to-come";
import { SubPagePlaceholder } from "./sub-page-placeholder";

type Page = ComponentType<{ route: RepoSubPageRoute }>;

interface SubPageEntry {
  readonly part: LazyPart<{ route: RepoSubPageRoute }>;
  /** The page reads or writes outside the repository's own relays, so private repositories go without it. */
  readonly publicOnly: boolean;
}

const page = (load: () => Promise<Page>): SubPageEntry => ({ part: new LazyPart(load), publicOnly: false });
const publicPage = (load: () => Promise<Page>): SubPageEntry => ({ ...page(load), publicOnly: true });
const toCome = (title: string) => async () => () => <PageToCome title={title} />;

/**
 * The pages of a repository, each loaded when it is first shown. A page takes what it needs from `useRepoContext`;
 * one that needs more of its address gets it here:
 * `page(async () => (await import("@/code/files/code-page")).CodePage)`
 */
const PAGES: Readonly<Record<PageName, SubPageEntry>> = {
  code: page(async () => (await import("@/code/files/code-page")).CodePage),
  commits: page(async () => (await import("@/code/history/commits-page")).CommitsPage),
  commit: page(async () => (await import("@/code/history/commit-page")).CommitPage),
  branches: page(async () => (await import("@/code/refs/branches-page")).BranchesPage),
  tags: page(async () => (await import("@/code/refs/tags-page")).TagsPage),
  compare: page(async () => (await import("@/code/compare/compare-page")).ComparePage),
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
  PAGES[name].part.preload();
}

/** The page that the address names, within the repository that `RepoContext` holds. */
export function RepoSubPage({ route }: { route: RepoSubPageRoute }) {
  const { privateRepository } = useRepoContext().queryOptions;
  const { part, publicOnly } = PAGES[route.subPage];
  const Page = useLazyPart(part);
  if (publicOnly && privateRepository) return <PrivateRepoFeatureUnavailable />;
  const placeholder = <SubPagePlaceholder route={route} />;
  if (!Page) return placeholder;
  return (
    <Suspense fallback={placeholder}>
      <Page route={route} />
    </Suspense>
  );
}
