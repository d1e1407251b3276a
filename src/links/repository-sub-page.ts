import { eventIdFromNoteOrNevent, isNoteOrNeventSegment } from "./event-reference";
import { decodePathSegment, pathSegments } from "./path-segments";

/** The pages of a repository, and what the address of each says besides. Event ids are in hex. */
interface SubPages {
  code: { readonly treeRefAndPath?: string | undefined };
  commits: { readonly commitsRef?: string | undefined };
  commit: { readonly commitId?: string | undefined };
  branches: object;
  tags: object;
  compare: {
    readonly compareBaseRef?: string | undefined;
    readonly compareHeadRef?: string | undefined;
  };
  actions: object;
  "action-coordinators": { readonly coordinatorIdentifier?: string | undefined };
  releases: {
    readonly releaseView: "releases" | "applications";
    readonly releaseId?: string | undefined;
  };
  issues: object;
  issue: { readonly issueId?: string | undefined };
  prs: object;
  pr: { readonly prId?: string | undefined };
  "pr-commit": { readonly prId?: string | undefined; readonly prCommitId?: string | undefined };
  about: object;
  edit: object;
  settings: { readonly isAdvancedRepair: boolean };
}

export type RepoSubPageName = keyof SubPages;

/** Which page of a repository a path asks for, and about what. */
export type RepoSubPageRoute<Name extends RepoSubPageName = RepoSubPageName> = {
  [Page in Name]: { readonly subPage: Page } & SubPages[Page];
}[Name];

/** Reads the segments that follow the word of a page. */
type SubPageParser = (rest: readonly string[]) => RepoSubPageRoute;

/** Every word that begins a page of a repository. */
const PARSERS: ReadonlyMap<string, SubPageParser> = new Map<string, SubPageParser>([
  ["tree", (rest) => ({ subPage: "code", treeRefAndPath: rest.join("/") || undefined })],
  ["commits", (rest) => ({ subPage: "commits", commitsRef: rest.join("/") || undefined })],
  ["commit", ([commitId]) => ({ subPage: "commit", commitId })],
  ["branches", () => ({ subPage: "branches" })],
  ["tags", () => ({ subPage: "tags" })],
  ["compare", parseComparePage],
  ["issues", ([id]) => (id ? { subPage: "issue", issueId: itemId(id) } : { subPage: "issues" })],
  ["prs", parsePullRequestPage],
  ["actions", parseActionsPage],
  ["releases", parseReleasesPage],
  ["about", () => ({ subPage: "about" })],
  ["edit", () => ({ subPage: "edit" })],
  ["settings", ([page]) => ({ subPage: "settings", isAdvancedRepair: page === "advanced" })],
]);

/** The words under which pull requests once stood. */
export const FORMER_PULL_REQUEST_WORDS: ReadonlySet<string> = new Set(["pr", "proposals"]);

/** The words that end the name of a repository in a path. */
export const REPO_SUBPAGE_SEGMENTS: ReadonlySet<string> = new Set([
  ...PARSERS.keys(),
  ...FORMER_PULL_REQUEST_WORDS,
]);

/** Reads the part of a path after the repository. */
export function parseRepoSubPage(pageSuffix: string): RepoSubPageRoute {
  const [word = "", ...rest] = pathSegments(pageSuffix).map(decodePathSegment);
  return PARSERS.get(word)?.(rest) ?? { subPage: "code" };
}

function itemId(text: string | undefined): string | undefined {
  return text && isNoteOrNeventSegment(text) ? eventIdFromNoteOrNevent(text) : text;
}

function parsePullRequestPage([id, ...rest]: readonly string[]): RepoSubPageRoute {
  if (id === undefined) return { subPage: "prs" };
  const commit = rest.indexOf("commit");
  if (commit < 0) return { subPage: "pr", prId: itemId(id) };
  return { subPage: "pr-commit", prId: itemId(id), prCommitId: itemId(rest[commit + 1]) };
}

function parseComparePage(rest: readonly string[]): RepoSubPageRoute {
  const [base, ...head] = rest.join("/").split("...");
  return {
    subPage: "compare",
    compareBaseRef: base || undefined,
    compareHeadRef: head.join("...") || undefined,
  };
}

function parseActionsPage([list, coordinatorIdentifier]: readonly string[]): RepoSubPageRoute {
  return list === "coordinators"
    ? { subPage: "action-coordinators", coordinatorIdentifier }
    : { subPage: "actions" };
}

function parseReleasesPage(rest: readonly string[]): RepoSubPageRoute {
  const isApplications = rest[0] === "apps";
  const id = rest[isApplications ? 1 : 0];
  return {
    subPage: "releases",
    releaseView: isApplications ? "applications" : "releases",
    releaseId: itemId(id) ?? id,
  };
}
