/*
 * Explains missing code at two levels without fetching anything: one reason for the repository as
 * a whole, and one state for each server. The first function weighs the known refs and all
 * servers, and its detail carries the requested ref and commit on. The second takes that detail,
 * so both judge a server's last object fetch against the same commit.
 */
import { shortCommitId } from "@/git/objects/commit-ids";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import type { GitPoolState } from "@/git/pool/pool-state";
import type { RefListItem } from "../refs/ref-list";
import { hasBranches, serverHasRef } from "./server-refs";

/** Why a repository's code can't be shown. */
export interface CodeUnavailableDetail {
  /**
   * The first two kinds carry no requested ref, so classifying a server with them skips the branch
   * check.
   */
  kind: "no-servers" | "no-branches" | "commit-missing" | "fetch-failed";
  /** As the page shows it; only for the last two kinds. */
  requestedRef?: string;
  /**
   * Passed on with all four kinds, and undefined when the request named no commit.
   */
  requestedCommit?: string;
}

interface CodeUnavailable {
  message: string;
  detail: CodeUnavailableDetail;
}

/**
 * The first reason that fits wins: no branch known, then refusal by all servers, then the general
 * failure. Without a request the messages speak of the code or commit in general terms.
 */
export function describeCodeUnavailable(
  { urls }: Pick<GitPoolState, "urls">,
  refs: readonly RefListItem[],
  requested: { commitId?: string; refLabel?: string } = {},
): CodeUnavailable {
  const { commitId: requestedCommit, refLabel: requestedRef } = requested;
  const servers = [...urls.values()];
  // Tags alone do not count, so a list holding nothing but tags is treated like an empty one.
  if (!refs.some(({ isBranch }) => isBranch)) {
    if (servers.some(({ status, infoRefs }) => status === "ok" && infoRefs)) {
      return {
        message:
          "No code found: the connected git server(s) aren't serving any branches for this repository yet.",
        detail: { kind: "no-branches", requestedCommit },
      };
    }
    return {
      message:
        "No git server is currently serving this repository's code. It may not have been pushed yet, or the " +
        "clone URLs may be unreachable.",
      detail: { kind: "no-servers", requestedCommit },
    };
  }
  // A refusal of some other commit doesn't count, unless no particular commit was requested; then
  // a refusal of any object will do.
  const isRefused = ({ status, lastObjectFetch }: CloneUrlState) =>
    status === "ok" &&
    lastObjectFetch?.result === "object-missing" &&
    (!requestedCommit || lastObjectFetch.commitHash === requestedCommit);
  // `every` is true for an empty list, so without the length check a repository without servers
  // would be reported as refusing the commit. A single server that failed or wasn't asked also
  // rules this reason out.
  if (servers.length > 0 && servers.every(isRefused)) {
    const commit = requestedCommit ? `commit ${shortCommitId(requestedCommit)}` : "this commit";
    return {
      message: `The git server(s) rejected the request for ${commit}.`,
      detail: { kind: "commit-missing", requestedRef, requestedCommit },
    };
  }
  return {
    message: requestedCommit
      ? `Couldn't fetch the code for commit ${shortCommitId(requestedCommit)} — availability could not be confirmed.`
      : "Couldn't fetch the code from the git server(s). Retry to check availability.",
    detail: { kind: "fetch-failed", requestedRef, requestedCommit },
  };
}

export type ServerAvailability =
  | "checking"
  | "connection-error"
  | "not-found"
  | "empty"
  | "branch-not-found"
  | "fetch-error"
  | "commit-missing"
  | "has-code"
  | "unconfirmed";

/** What one server did about the code that can't be shown. */
export function classifyServerAvailability(
  server: CloneUrlState | undefined,
  { requestedRef, requestedCommit }: CodeUnavailableDetail,
): ServerAvailability {
  // The checks run from contact to refs to objects, and each relies on the ones before it. A
  // server without a state counts as not yet contacted.
  if (!server || server.status === "untested") return "checking";
  if (server.status !== "ok") {
    const isMissing = server.lastErrorKind === "not-git" || server.lastErrorKind === "http-error";
    return isMissing ? "not-found" : "connection-error";
  }
  if (!hasBranches(server)) return "empty";
  if (requestedRef && !serverHasRef(server, requestedRef)) return "branch-not-found";
  const { lastObjectFetch } = server;
  // A fetch for another commit leaves the question open: if `a` is requested and the last fetch
  // got `b`, the result is "unconfirmed" even though it succeeded.
  if (!lastObjectFetch || (requestedCommit && lastObjectFetch.commitHash !== requestedCommit)) {
    return "unconfirmed";
  }
  // `as const` keeps the values as literals; as plain strings they would not fit the return type.
  const outcomes = {
    ok: "has-code",
    "object-missing": "commit-missing",
    "fetch-error": "fetch-error",
  } as const;
  return outcomes[lastObjectFetch.result];
}
