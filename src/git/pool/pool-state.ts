import type { RefName } from "@/lib/ref-name";
import type { CloneUrlState } from "./clone-url-tracker";
import type { SignedRef } from "./signed-refs";

/** The commit that a ref stands for, and who says so. */
export interface AuthoritativeRef extends SignedRef {
  /** What the maintainers signed under this name, if they did: servers may have gone beyond it. */
  signed?: SignedRef;
  source: "state" | "git";
  /** The clone URL whose server has the commit, when the source is "git". */
  sourceUrl?: string;
  /** No server has the signed commit, as after a push that all refused. */
  isLost?: boolean;
  /** This is what most servers have in the place of a lost one. */
  isSubstitute?: boolean;
  /** Set for a tag that names no commit: the id in its place is that of a directory or a file. */
  targetType?: "tree" | "blob";
  /** The commits of servers that are proven to follow the signed one. What differs otherwise may be anybody's. */
  ahead?: readonly string[];
  /** Something is still to be read that may change it: the signed tag, or the history of a server's commit. */
  isPending?: boolean;
}

/** Whether it stands for a server's commit that is proven to follow the signed one. */
export function isBeyondSigned(ref: AuthoritativeRef | undefined): boolean {
  return ref?.signed !== undefined && ref.source === "git" && !ref.isSubstitute;
}

/** Servers that disagree about a ref. */
export interface CrossRefDiscrepancy {
  refName: RefName;
  disagreeCount: number;
  totalServers: number;
  expectedCommit: string;
  servers: readonly { url: string; commit: string; matches: boolean }[];
}

/** Whose refs are shown: the verified ones, the signed ones ("nostr"), or those of one clone URL. */
export type ExplorerSource = "default" | "nostr" | (string & {});

/**
 * All that a page needs to know of a repository's servers. Replaced on every change, some thirty times while
 * servers are read; each of its parts stays the same object until that part changes.
 */
export interface GitPoolState {
  urls: ReadonlyMap<string, CloneUrlState>;
  /** The clone URL that reads prefer. */
  winnerUrl: string | undefined;
  health: "idle" | "connecting" | "ok" | "degraded" | "all-failed";
  /** Servers are being asked for the first time. */
  loading: boolean;
  /** What shows is signed, or known from before, while servers are being asked for it. */
  pulling: boolean;
  /** The branch that HEAD stands for, whatever source is shown. */
  headRef: RefName | undefined;
  /** The short name of the branch that HEAD stands for in the chosen source. */
  defaultBranch: string | undefined;
  /** Whatever source is shown: what merges and proposals go by. */
  authoritativeRefs: ReadonlyMap<RefName, AuthoritativeRef>;
  /** What the default branch stands for. */
  authoritativeHead: AuthoritativeRef | undefined;
  viewSource: ExplorerSource;
  /** The same as the view source has it: what pages show. */
  effectiveRefs: ReadonlyMap<RefName, AuthoritativeRef>;
  error: string | undefined;
  /** In Unix seconds. */
  lastCheckedAt: number | undefined;
  crossRefDiscrepancies: readonly CrossRefDiscrepancy[];
  /** When servers that lag behind the signed state are asked again, in milliseconds since the epoch. */
  retryAt: number | undefined;
}

/** Whether anybody has told the refs: there may be none. */
export function areRefsKnown({ effectiveRefs, urls }: Pick<GitPoolState, "effectiveRefs" | "urls">): boolean {
  return effectiveRefs.size > 0 || [...urls.values()].some(({ infoRefs }) => infoRefs !== undefined);
}

/** Whether the servers were asked, and the signed commit looked for on all that answer. Only then is a thing missing. */
export function isConcluded({ loading, pulling, lastCheckedAt, error }: GitPoolState): boolean {
  return !loading && !pulling && (lastCheckedAt !== undefined || error !== undefined);
}

const NO_URLS: GitPoolState["urls"] = new Map();
const NO_REFS: ReadonlyMap<RefName, never> = new Map<RefName, never>();

export function createInitialGitPoolState(): GitPoolState {
  return {
    urls: NO_URLS,
    winnerUrl: undefined,
    health: "idle",
    loading: false,
    pulling: false,
    headRef: undefined,
    defaultBranch: undefined,
    authoritativeRefs: NO_REFS,
    authoritativeHead: undefined,
    viewSource: "default",
    effectiveRefs: NO_REFS,
    error: undefined,
    lastCheckedAt: undefined,
    crossRefDiscrepancies: [],
    retryAt: undefined,
  };
}
