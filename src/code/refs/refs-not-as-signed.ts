/*
 * Sorts refs by status into those that differ from the signed state and those it doesn't name,
 * words them as a summary, and looks up which commit each server has for a ref. findDiscrepancies
 * comes first and its result goes into summarizeDiscrepancies; both need the same stateBehindGit,
 * or the sentence won't fit the lists. serverCommitsOf stands apart and works on one ref at a
 * time.
 */
import { commitOn } from "@/git/pool/clone-url-tracker";
import type { GitPoolState } from "@/git/pool/pool-state";
import { countedText } from "@/lib/number-text";
import { fullRefName } from "./ref-list";
import type { RefWithStatus } from "./ref-verification";

interface RefDiscrepancies {
  /** The signed state names another commit for them. */
  differing: readonly RefWithStatus[];
  /** The signed state doesn't name them at all. */
  gitOnly: readonly RefWithStatus[];
}

/**
 * A ref has one status, so it can't land in both lists. One that is state-behind is left out of
 * both unless stateBehindGit is set.
 */
export function findDiscrepancies(refs: readonly RefWithStatus[], stateBehindGit: boolean): RefDiscrepancies {
  return {
    differing: refs.filter(
      ({ status }) => status === "mismatch" || (stateBehindGit && status === "state-behind"),
    ),
    gitOnly: refs.filter(({ status }) => status === "git-server-only"),
  };
}

/**
 * The extra words go between number and noun and bring their own trailing space, as in "2 other
 * refs".
 */
const refCount = (count: number, words = "") => countedText(count, `${words}ref`);

/** The discrepancies in a sentence; a branch that it names stands between the two texts. */
export function summarizeDiscrepancies(
  { differing, gitOnly }: RefDiscrepancies,
  {
    stateBehindGit,
    sourceIsNostr,
    aheadDistance,
  }: { stateBehindGit: boolean; sourceIsNostr: boolean; aheadDistance: string | undefined },
): { before: string; branch?: string; after: string } {
  // Starts with a comma because it is appended to a count of differing refs; empty when there are
  // no git-only refs.
  const onlyOnServers = gitOnly.length > 0 ? `, ${refCount(gitOnly.length, "git-server-only ")}` : "";
  if (!stateBehindGit) {
    return { before: `${refCount(differing.length)} differ across git servers${onlyOnServers}`, after: "" };
  }
  const before = sourceIsNostr ? "git servers: " : "";
  const ahead = `ahead of nostr${aheadDistance ? ` by ${aheadDistance}` : ""}`;
  const defaultBranch = differing.find(({ isDefault }) => isDefault);
  if (!defaultBranch) {
    return { before: `${before}${refCount(differing.length)} ${ahead}${onlyOnServers}`, after: "" };
  }
  // The default branch is named in the sentence, so it is taken off the count. Git-only refs are
  // added here instead of getting their own clause: 2 differing and 1 git-only give 2 - 1 + 1 = 2
  // others.
  const others = differing.length - 1 + gitOnly.length;
  return {
    before,
    branch: defaultBranch.name,
    after: `${sourceIsNostr ? " " : " is "}${ahead}${others > 0 ? `, ${refCount(others, "other ")} differ` : ""}`,
  };
}

/** What a server has for a ref. */
export interface ServerCommit {
  url: string;
  commit: string;
}

export function serverCommitsOf(
  ref: RefWithStatus,
  urls: GitPoolState["urls"],
  cloneUrls: readonly string[],
): ServerCommit[] {
  const name = fullRefName(ref);
  return cloneUrls.flatMap((url) => {
    const state = urls.get(url);
    // An untested server is left out even if it already has infoRefs. A clone URL without an entry
    // in the map has no status, so it goes on to commitOn as undefined.
    const commit = state?.status === "untested" ? undefined : commitOn(state, name);
    return commit === undefined ? [] : [{ url, commit }];
  });
}
