import { shortCommitId } from "@/git/objects/commit-ids";
import { formatRelativeTime } from "@/lib/time-text";
import { serverErrorReason } from "./server-labels";
import type { ServerRefReport } from "./server-status";

/** The signed state, and how the server's commit stands to it. */
export interface SignedFacts {
  /** False while it is being looked for, too. */
  hasState: boolean;
  /** The state names the shown ref; without one, any. */
  isSigned: boolean;
  /** Commits are not announced yet: those of this server when its commit differs, else those of another. */
  gitIsAhead: boolean;
  /** In Unix seconds, like the other time. */
  stateCreatedAt: number | undefined;
  /** Of the server's commit, once known. */
  commitTime: number | undefined;
}

function since(seconds = 0): string {
  const time = formatRelativeTime(seconds, { addSuffix: true });
  return time ? ` (${time})` : "";
}

/** What to say of a server's word on a ref, below its address. */
export function serverRefNote(report: ServerRefReport, compared: SignedFacts): string | undefined {
  const { status, serverCommit } = report;
  if (status === "error") return serverErrorReason(report.errorKind, report.usesProxy);
  if (report.missingRef) return "doesn't have this ref";
  if (status === "connected") {
    if (!compared.hasState || compared.isSigned) return "reachable — waiting for state…";
    return serverCommit ? "this ref isn't in the Nostr state" : "has no ref of the Nostr state";
  }
  if (status === "unknown") return "fetching…";
  if (!serverCommit) return undefined;
  const commit = shortCommitId(serverCommit);
  const isAheadOfState = compared.hasState && compared.gitIsAhead;
  if (status === "behind") {
    return isAheadOfState ? `has unannounced commit ${commit}${since(compared.commitTime)}` : `has ${commit}`;
  }
  return isAheadOfState
    ? `serving Nostr commit ${commit}${since(compared.stateCreatedAt)} · another server has unannounced commits`
    : undefined;
}

/** The same in a word or two. The first answer that applies holds. */
export function serverRefLabel(
  { status, missingRef }: Pick<ServerRefReport, "status" | "missingRef">,
  { hasState, isSigned, gitIsAhead, stateCreatedAt, commitTime }: SignedFacts,
): string {
  if (status === "error") return "error";
  if (missingRef) return "missing";
  if (status === "connected") return hasState && !isSigned ? "unsigned" : "checking…";
  if (status === "unknown") return "…";
  if (!hasState) return status === "match" ? "in sync" : "differs";
  if (gitIsAhead) return status === "match" ? "signed, behind" : "unsigned ahead";
  if (status === "match") return "signed";
  if (commitTime === undefined || stateCreatedAt === undefined) return "differs";
  return commitTime < stateCreatedAt ? "behind signed" : "diverged";
}
