import type { LeadResolution } from "@/events/authority/lead-maintainer";
import { eventIdFromNoteOrNevent, isNoteOrNeventSegment } from "./event-reference";
import { decodePathSegment, pathSegments } from "./path-segments";
import { buildRepositoryPath } from "./repository-path";

export type RepoSubPage =
  | "code"
  | "commits"
  | "commit"
  | "branches"
  | "tags"
  | "compare"
  | "actions"
  | "action-coordinators"
  | "releases"
  | "issues"
  | "issue"
  | "prs"
  | "pr"
  | "pr-commit"
  | "about"
  | "edit"
  | "settings";

/** Which page of a repository a path asks for, and about what. Event ids are in hex. */
export interface RepoSubPageRoute {
  readonly subPage: RepoSubPage;
  readonly issueId?: string | undefined;
  readonly prId?: string | undefined;
  readonly prCommitId?: string | undefined;
  readonly treeRefAndPath?: string | undefined;
  readonly commitId?: string | undefined;
  readonly commitsRef?: string | undefined;
  readonly compareBaseRef?: string | undefined;
  readonly compareHeadRef?: string | undefined;
  readonly coordinatorIdentifier?: string | undefined;
  readonly releaseId?: string | undefined;
  readonly releaseView?: "releases" | "applications";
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

function parseComparePage(refs: string): RepoSubPageRoute {
  const [base, ...head] = refs.split("...");
  return {
    subPage: "compare",
    compareBaseRef: base || undefined,
    compareHeadRef: head.join("...") || undefined,
  };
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

/** Reads the part of a path after the repository. */
export function parseRepoSubPage(pageSuffix: string): RepoSubPageRoute {
  const [page, ...rest] = pathSegments(pageSuffix).map(decodePathSegment);
  const text = rest.join("/") || undefined;
  switch (page) {
    case "compare":
      return parseComparePage(rest.join("/"));
    case "tree":
      return { subPage: "code", treeRefAndPath: text };
    case "prs":
      return parsePullRequestPage(rest);
    case "commit":
      return { subPage: "commit", commitId: rest[0] };
    case "commits":
      return { subPage: "commits", commitsRef: text };
    case "actions":
      return rest[0] === "coordinators"
        ? { subPage: "action-coordinators", coordinatorIdentifier: rest[1] }
        : { subPage: "actions" };
    case "releases":
      return parseReleasesPage(rest);
    case "issues":
      return text ? { subPage: "issue", issueId: itemId(rest[0]) } : { subPage: "issues" };
    case "branches":
    case "tags":
    case "edit":
    case "about":
    case "settings":
      return { subPage: page };
    default:
      return { subPage: "code" };
  }
}

export interface PageOfRepository {
  readonly selectedPubkey: string;
  readonly dTag: string;
  readonly relayHints: readonly string[];
  readonly pageSuffix: string;
  readonly search: string;
  readonly hash: string;
  readonly leadResolution: LeadResolution;
  readonly announcementsFreshEose: boolean;
}

/** The same page in the lead maintainer's copy, once it is certain that it belongs to somebody else. */
export function leadMaintainerRedirectPath(page: PageOfRepository): string | undefined {
  const { source, leadMaintainer } = page.leadResolution;
  if (!page.announcementsFreshEose || (source !== "explicit" && source !== "legacy_inferred"))
    return undefined;
  if (!leadMaintainer || leadMaintainer === page.selectedPubkey) return undefined;
  const root = buildRepositoryPath(leadMaintainer, page.dTag, page.relayHints);
  return root + page.pageSuffix + page.search + page.hash;
}
