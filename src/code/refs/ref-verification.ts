import type { NostrEvent } from "nostr-tools/pure";
import { getStateRefs, isRepositoryStateEvent, type RepositoryState } from "@/events/repository/state-event";
import { commitIdsMatch } from "@/git/objects/commit-ids";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import type { AuthoritativeRef, GitPoolState } from "@/git/pool/pool-state";
import { peeledRef } from "@/git/wire/ref-advertisement";
import { isNewerEvent } from "@/lib/newest-first";
import { type ExplorerSource, effectiveSource } from "../explorer-source";
import { type RefListItem, shortRefName } from "./ref-list";

/** How the commit that is shown for a ref stands to what the maintainers signed. */
export type RefVerification =
  | { status: "verified" | "git-server-only" | "not-on-server" | "no-state" | "loading" }
  /** Servers have newer commits than the maintainers signed. */
  | { status: "state-behind"; stateCommit: string }
  | { status: "mismatch"; stateCommit: string; serverCommit?: string }
  /** The server hasn't caught up: it has what the signed state before this one named. */
  | {
      status: "old-state";
      stateCommit: string;
      serverCommit: string;
      oldStateCommit: string;
      oldStateCreatedAt: number;
    };

export type RefVerificationStatus = RefVerification["status"];

export type RefWithStatus = RefListItem &
  RefVerification & {
    /** "nostr", or the clone URL whose commit is shown. */
    effectiveSource: string;
  };

/** What a server tells of its refs. */
export type ServerRefs = Pick<CloneUrlState, "infoRefs" | "refStatus">;

/** What is known of the signed state. */
export interface SignedState {
  /** Undefined while loading, null when there is none. */
  repoState: RepositoryState | null | undefined;
  repoRelayEose: boolean;
  relayStateMap: ReadonlyMap<string, NostrEvent>;
}

export function fullRefName({ name, isBranch }: Pick<RefListItem, "name" | "isBranch">): string {
  return `refs/${isBranch ? "heads" : "tags"}/${name}`;
}

const signedCommits = new WeakMap<NostrEvent, ReadonlyMap<string, string>>();

/** Every ref of a long list is looked up here, each time that the servers tell something new. */
function signedCommitOf({ event, refs }: RepositoryState, fullName: string): string | undefined {
  let commits = signedCommits.get(event);
  if (!commits) {
    commits = new Map(refs.map(({ name, commitId }) => [name, commitId]));
    signedCommits.set(event, commits);
  }
  return commits.get(fullName);
}

/** The signed state just before the current one, among those that relays still serve. */
export function previousStateEvent(
  relayStateMap: ReadonlyMap<string, NostrEvent>,
  { event: current }: RepositoryState,
): NostrEvent | undefined {
  let previous: NostrEvent | undefined;
  for (const event of relayStateMap.values()) {
    const isOlder = event.id !== current.id && isNewerEvent(current, event);
    if (isOlder && (!previous || isNewerEvent(event, previous))) previous = event;
  }
  return previous;
}

/** The previous state's word for a ref, when the server still has that commit. */
export function matchPreviousState(
  fullName: string,
  serverCommit: string,
  previous: NostrEvent | undefined,
): { oldStateCommit: string; oldStateCreatedAt: number } | undefined {
  if (!previous || !isRepositoryStateEvent(previous)) return undefined;
  const old = getStateRefs(previous).find(({ name }) => name === fullName);
  return old && commitIdsMatch(serverCommit, old.commitId)
    ? { oldStateCommit: old.commitId, oldStateCreatedAt: previous.created_at }
    : undefined;
}

function isSignedCommit({ hash, rawTagOid }: RefListItem, stateCommit: string): boolean {
  return (
    commitIdsMatch(hash, stateCommit) || (rawTagOid !== undefined && commitIdsMatch(rawTagOid, stateCommit))
  );
}

/** For what is shown from the state or from the servers together. The first answer that applies holds. */
export function verifyRefAgainstState(
  ref: RefListItem,
  { repoState, repoRelayEose }: Omit<SignedState, "relayStateMap">,
  stateBehindGit: boolean,
  servers: ReadonlyMap<string, Pick<ServerRefs, "refStatus">>,
): RefVerification {
  if (repoState === undefined || !repoRelayEose) return { status: "loading" };
  if (repoState === null) return { status: "no-state" };
  const fullName = fullRefName(ref);
  const stateCommit = signedCommitOf(repoState, fullName);
  if (stateCommit === undefined) return { status: "git-server-only" };
  if (stateBehindGit && ref.isDefault) return { status: "state-behind", stateCommit };
  const verdicts = new Set([...servers.values()].flatMap(({ refStatus }) => refStatus.get(fullName) ?? []));
  const differs: RefVerification = { status: stateBehindGit ? "state-behind" : "mismatch", stateCommit };
  if (verdicts.has("behind")) return differs;
  if (verdicts.has("match") && !verdicts.has("unknown")) return { status: "verified" };
  return isSignedCommit(ref, stateCommit) ? { status: "verified" } : differs;
}

/** For what is shown from one server alone. The first answer that applies holds. */
export function verifyRefOnServer(
  ref: RefListItem,
  { infoRefs, refStatus }: ServerRefs,
  { repoState, repoRelayEose, relayStateMap }: SignedState,
): RefVerification {
  const fullName = fullRefName(ref);
  const serverCommit = infoRefs && peeledRef(infoRefs.refs, fullName);
  if (serverCommit === undefined) return { status: "not-on-server" };
  if (repoState === undefined || !repoRelayEose) return { status: "loading" };
  if (repoState === null) return { status: "no-state" };
  const stateCommit = signedCommitOf(repoState, fullName);
  if (stateCommit === undefined) return { status: "git-server-only" };
  const verdict = refStatus.get(fullName);
  if (verdict === "match") return { status: "verified" };
  const isSigned =
    commitIdsMatch(serverCommit, stateCommit) ||
    (ref.rawTagOid !== undefined && commitIdsMatch(ref.rawTagOid, stateCommit));
  if (verdict !== "behind" && isSigned) return { status: "verified" };
  const old = matchPreviousState(fullName, serverCommit, previousStateEvent(relayStateMap, repoState));
  return old
    ? { status: "old-state", stateCommit, serverCommit, ...old }
    : { status: "mismatch", stateCommit, serverCommit };
}

export interface ShownRefs extends Pick<GitPoolState, "viewSource" | "effectiveRefs" | "winnerUrl"> {
  servers: ReadonlyMap<string, ServerRefs>;
}

/** The refs of the servers and of the state, each with the commit that is shown. */
function listShownRefs(
  refs: readonly RefListItem[],
  repoState: RepositoryState | null | undefined,
  effectiveRefs: ReadonlyMap<string, AuthoritativeRef>,
): readonly RefListItem[] {
  if (!repoState) return refs;
  const known = new Set(refs.map(fullRefName));
  const onlySigned = repoState.refs
    .filter(({ name }) => /^refs\/(heads|tags)\//.test(name) && !known.has(name))
    .map(({ name, commitId }) => {
      const isBranch = name.startsWith("refs/heads/");
      const isDefault = name === repoState.headRef;
      return { name: shortRefName(name), hash: commitId, isBranch, isTag: !isBranch, isDefault };
    });
  return [...refs, ...onlySigned].map((ref) => {
    const shown = effectiveRefs.get(fullRefName(ref));
    return shown ? { ...ref, hash: shown.commitId } : ref;
  });
}

export function verifyRefs(
  refs: readonly RefListItem[],
  signed: SignedState,
  shown: ShownRefs,
  stateBehindGit: boolean,
): RefWithStatus[] {
  const { viewSource, effectiveRefs, servers } = shown;
  const server = servers.get(viewSource);
  return listShownRefs(refs, signed.repoState, effectiveRefs).map((ref) => {
    const fullName = fullRefName(ref);
    const isAhead =
      viewSource === "authoritative"
        ? effectiveRefs.get(fullName)?.source === "git"
        : viewSource !== "nostr" && stateBehindGit;
    return {
      ...ref,
      effectiveSource: effectiveSource(shown, fullName),
      ...(server?.infoRefs
        ? verifyRefOnServer(ref, server, signed)
        : verifyRefAgainstState(ref, signed, isAhead, servers)),
    };
  });
}

/** Which source to show a ref from that the chosen server lacks. */
export function sourceWithRef(
  ref: RefListItem,
  selectedSource: ExplorerSource,
  servers: ReadonlyMap<string, ServerRefs>,
  repoState: RepositoryState | null | undefined,
): ExplorerSource {
  const name = fullRefName(ref);
  const isOnServer = [...servers.values()].some(
    ({ infoRefs }) => infoRefs && peeledRef(infoRefs.refs, name) !== undefined,
  );
  if (isOnServer || selectedSource === "default") return "default";
  return repoState && signedCommitOf(repoState, name) !== undefined ? "nostr" : "default";
}
