/*
 * Maps each sub-page name to its lazily loaded component, the skeleton shown meanwhile and a flag
 * that keeps it from private repositories. The table is built when the module loads, but its
 * entries hold only loading functions, so the pages' code comes later, on first display or through
 * `preloadSubPage`. The mapped type of `SUB_PAGES` demands an entry for each name, with a page
 * that accepts that name's route. `pr` and `pr-commit` share a single entry, and so the same
 * component.
 */
import type { FunctionComponent } from "react";
import { Navigate } from "react-router";
import { CodePageSkeleton } from "@/code/files/code-skeletons";
import type { RepoSubPageName, RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { LazyPart } from "@/ui/lazy-part";
import { ItemSkeleton, ListSkeleton, TextSkeleton } from "./sub-page-skeletons";

type Page<Name extends RepoSubPageName> = FunctionComponent<{ route: RepoSubPageRoute<Name> }>;

interface SubPage<Name extends RepoSubPageName> {
  readonly part: LazyPart<{ route: RepoSubPageRoute<Name> }>;
  /** Shown while the page is being loaded. */
  readonly Skeleton: Page<Name>;
  /** The page reads or writes outside the repository's own relays, so private repositories go without it. */
  readonly publicOnly: boolean;
}

function page<Name extends RepoSubPageName>(
  Skeleton: Page<Name>,
  load: () => Promise<Page<Name>>,
): SubPage<Name> {
  return { part: new LazyPart(load), Skeleton, publicOnly: false };
}

/**
 * `publicOnly` must come after the spread, or the `false` set by `page` would win.
 */
function publicPage<Name extends RepoSubPageName>(
  Skeleton: Page<Name>,
  load: () => Promise<Page<Name>>,
): SubPage<Name> {
  return { ...page(Skeleton, load), publicOnly: true };
}

/**
 * The sidebar is outlined unless the ref and path contain a slash: `main` shows it and `main/src`
 * doesn't. With no `treeRefAndPath` the test gives `undefined`, whose negation shows it as well.
 */
function CodeSkeleton({ route: { treeRefAndPath } }: { route: RepoSubPageRoute<"code"> }) {
  return <CodePageSkeleton hasSidebar={!treeRefAndPath?.includes("/")} />;
}

/**
 * Needs the repository context for `basePath`, so it can't redirect before the repository is open.
 * `replace` keeps the back button from landing on the redirect again. Its entry is public only, so
 * a private repository shows the notice of unavailability instead of redirecting.
 */
function RedirectToSettings() {
  const { basePath } = useRepoContext();
  return <Navigate replace to={`${basePath}/settings`} />;
}

/** Going from one of its parts to another keeps what the page has read. */
const prPage = page<"pr" | "pr-commit">(
  ItemSkeleton,
  async () => (await import("@/issues/pull-request/pr-page")).PrPage,
);

/**
 * The pages of a repository, each loaded when it is first shown. A page is given what its address says as `route`, and
 * takes the repository from `useRepoContext`.
 */
export const SUB_PAGES: { readonly [Name in RepoSubPageName]: SubPage<Name> } = {
  code: page(CodeSkeleton, async () => (await import("@/code/files/code-page")).CodePage),
  commits: page(ListSkeleton, async () => (await import("@/code/history/commits-page")).CommitsPage),
  commit: page(ListSkeleton, async () => (await import("@/code/history/commit-page")).CommitPage),
  branches: page(ListSkeleton, async () => (await import("@/code/refs/branches-page")).BranchesPage),
  tags: page(ListSkeleton, async () => (await import("@/code/refs/tags-page")).TagsPage),
  compare: page(ListSkeleton, async () => (await import("@/code/compare/compare-page")).ComparePage),
  issues: page(ListSkeleton, async () => (await import("@/issues/lists/issues-page")).IssuesPage),
  issue: page(ItemSkeleton, async () => (await import("@/issues/issue/issue-page")).IssuePage),
  prs: page(ListSkeleton, async () => (await import("@/issues/lists/prs-page")).PrsPage),
  pr: prPage,
  "pr-commit": prPage,
  about: page(TextSkeleton, async () => (await import("@/repo/about/about-page")).RepoAboutPage),
  actions: publicPage(ListSkeleton, async () => (await import("@/ci/actions-page")).ActionsPage),
  "action-coordinators": publicPage(
    ListSkeleton,
    async () => (await import("@/ci/coordinators-page")).CoordinatorsPage,
  ),
  releases: publicPage(ListSkeleton, async () => (await import("@/releases/releases-page")).ReleasesPage),
  edit: publicPage(TextSkeleton, async () => RedirectToSettings),
  settings: publicPage(
    TextSkeleton,
    async () => (await import("@/admin/settings/settings-page")).RepositorySettingsPage,
  ),
};

/**
 * Starts loading the very `part` that `RepoSubPage` later uses, without needing a repository. It
 * doesn't look at `publicOnly`, since whether the repository is private may not be known yet.
 */
export function preloadSubPage(name: RepoSubPageName): void {
  SUB_PAGES[name].part.preload();
}
