import type { NostrEvent } from "nostr-tools/pure";
import { getStateRefs, isRepositoryStateEvent, type RepositoryState } from "@/events/repository/state-event";
import { type CloneUrlState, commitOn } from "@/git/pool/clone-url-tracker";
import type { ExplorerSource, GitPoolState } from "@/git/pool/pool-state";
import { isNewerEvent } from "@/lib/newest-first";
import type { RefName } from "@/lib/ref-name";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { effectiveSource } from "../explorer-source";
import { fullRefName, type RefListItem } from "./ref-list";

/** How the commit that is shown for a ref stands to what the maintainers signed. */
type RefVerification =
  | { status: "verified" | "git-server-only" | "not-on-server" | "no-state" | "loading" }
  /** Servers have newer commits than the maintainers signed. */
  | { status: "state-behind"; stateCommit: string }
  /** At least this server has another commit. */
  | { status: "mismatch"; stateCommit: string; serverUrl: string; serverCommit: string }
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
  stateReading: Reading;
  relayStateMap: ReadonlyMap<string, NostrEvent>;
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
  fullName: RefName,
  serverCommit: string,
  previous: NostrEvent | undefined,
): { oldStateCommit: string; oldStateCreatedAt: number } | undefined {
  if (!previous || !isRepositoryStateEvent(previous)) return undefined;
  const old = getStateRefs(previous).find(({ name }) => name === fullName);
  return old?.commitId === serverCommit
    ? { oldStateCommit: old.commitId, oldStateCreatedAt: previous.created_at }
    : undefined;
}

/** For what is shown from the state or from the servers together. The first answer that applies holds. */
export function verifyRefAgainstState(
  { hash, signed, isSubstitute, ...ref }: RefListItem,
  { repoState, stateReading }: Omit<SignedState, "relayStateMap">,
  servers: ReadonlyMap<string, ServerRefs>,
): RefVerification {
  if (repoState === undefined || stateReading === "loading") return { status: "loading" };
  if (repoState === null) return { status: "no-state" };
  if (!signed) return { status: "git-server-only" };
  if (signed.isUnread) return { status: "loading" };
  const stateCommit = signed.commitId;
  // While servers have the signed commit, only one that is proven to follow it takes its place.
  if (hash !== stateCommit && !isSubstitute) return { status: "state-behind", stateCommit };
  const fullName = fullRefName(ref);
  for (const [serverUrl, server] of servers) {
    const serverCommit = commitOn(server, fullName);
    if (server.refStatus.get(fullName) === "behind" && serverCommit)
      return { status: "mismatch", stateCommit, serverUrl, serverCommit };
  }
  return { status: "verified" };
}

/** For what is shown from one server alone. The first answer that applies holds. */
export function verifyRefOnServer(
  { signed, ...ref }: RefListItem,
  serverUrl: string,
  server: ServerRefs,
  { repoState, stateReading, relayStateMap }: SignedState,
): RefVerification {
  const fullName = fullRefName(ref);
  const serverCommit = commitOn(server, fullName);
  if (serverCommit === undefined) return { status: "not-on-server" };
  if (repoState === undefined || stateReading === "loading") return { status: "loading" };
  if (repoState === null) return { status: "no-state" };
  if (!signed) return { status: "git-server-only" };
  const verdict = server.refStatus.get(fullName);
  if (verdict === "match") return { status: "verified" };
  if (verdict !== "behind") return { status: "loading" };
  const stateCommit = signed.commitId;
  const old = matchPreviousState(fullName, serverCommit, previousStateEvent(relayStateMap, repoState));
  return old
    ? { status: "old-state", stateCommit, serverCommit, ...old }
    : { status: "mismatch", stateCommit, serverUrl, serverCommit };
}

interface ShownSource extends Pick<GitPoolState, "viewSource" | "effectiveRefs" | "winnerUrl"> {
  servers: ReadonlyMap<string, ServerRefs>;
}

export function verifyRefs(
  refs: readonly RefListItem[],
  signed: SignedState,
  shown: ShownSource,
): RefWithStatus[] {
  const server = shown.servers.get(shown.viewSource);
  return refs.map((ref) => ({
    ...ref,
    effectiveSource: effectiveSource(shown, fullRefName(ref)),
    ...(server?.infoRefs
      ? verifyRefOnServer(ref, shown.viewSource, server, signed)
      : verifyRefAgainstState(ref, signed, shown.servers)),
  }));
}

/** Which source to show a ref from that the chosen server lacks. */
export function sourceWithRef(
  ref: RefListItem,
  selectedSource: ExplorerSource,
  servers: ReadonlyMap<string, Pick<ServerRefs, "infoRefs">>,
): ExplorerSource {
  const name = fullRefName(ref);
  const isOnServer = [...servers.values()].some(({ infoRefs }) => infoRefs?.refs.has(name));
  return !isOnServer && selectedSource !== "default" && ref.signed ? "nostr" : "default";
}
