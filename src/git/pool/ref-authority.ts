import { branchName, type RefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import type { ServerRef } from "../wire/ref-advertisement";
import type { AnsweringServer } from "./answering-servers";
import { type AuthoritativeRef, type ExplorerSource, isBeyondSigned } from "./pool-state";
import type { SignedRef, SignedRefs, TaggedObjectOf } from "./signed-refs";

type RefMap = ReadonlyMap<RefName, AuthoritativeRef>;

/** What one server has under a name. */
export interface ServerRefCandidate extends ServerRef {
  sourceUrl: string;
}

/** The servers that agree about a ref. */
interface ServerRefGroup {
  commitId: string;
  members: [ServerRefCandidate, ...ServerRefCandidate[]];
}

/** What is known of a server's commit that differs from the signed one. */
export type DescentVerdict =
  /** Not known yet: the decision about the ref waits for it. */
  | "pending"
  /** No server gives the history that would tell. */
  | "unavailable"
  /** It doesn't descend from the signed commit. */
  | "unrelated"
  /** It does: the ids from it back to the signed commit. */
  | ReadonlySet<string>;

/** Gives what is known of the descent of a commit from another. */
export type DescentOf = (ancestor: string, commitId: string) => DescentVerdict;

export interface RefEvidence {
  /** In the order of the clone URLs. */
  servers: readonly AnsweringServer[];
  /** Those that answer no more. What they told stays where nobody else tells anything. */
  lostServers: readonly AnsweringServer[];
  signed: SignedRefs;
  /** The ref that the signed HEAD names, listed or not. */
  signedHeadRef: string | undefined;
  winnerUrl: string | undefined;
  /** Whether a signed commit was looked for, and no server has it. */
  isLost: (ref: RefName, commitId: string, servers: readonly AnsweringServer[]) => boolean;
  descentOf: DescentOf;
  taggedObjectOf: TaggedObjectOf;
}

const isBranch = (ref: string): ref is RefName => branchName(ref) !== undefined;

function groupServerRefCandidates(servers: readonly AnsweringServer[], ref: RefName): ServerRefGroup[] {
  const groups: ServerRefGroup[] = [];
  for (const server of servers) {
    const found = server.refs.get(ref);
    if (!found) continue;
    const { commitId, tagId } = found;
    const candidate = { commitId, tagId, sourceUrl: server.url };
    const group = groups.find((known) => known.commitId === commitId);
    if (group) group.members.push(candidate);
    else groups.push({ commitId, members: [candidate] });
  }
  return groups;
}

export function pickGroupSource(
  { members }: ServerRefGroup,
  winnerUrl: string | undefined,
): ServerRefCandidate {
  return members.find(({ sourceUrl }) => sourceUrl === winnerUrl) ?? members[0];
}

/** The commit that most servers have; of equals, the one of the preferred server. */
function selectLargestGroup(
  groups: readonly ServerRefGroup[],
  winnerUrl: string | undefined,
): ServerRefCandidate | undefined {
  const weightOf = ({ members }: ServerRefGroup) =>
    members.length + (members.some(({ sourceUrl }) => sourceUrl === winnerUrl) ? 0.5 : 0);
  let largest = groups[0];
  for (const group of groups) if (largest && weightOf(group) > weightOf(largest)) largest = group;
  return largest && pickGroupSource(largest, winnerUrl);
}

/** What most servers have under a name that nobody has signed. */
export function findUnsignedRef(
  ref: RefName,
  { servers, winnerUrl }: Pick<RefEvidence, "servers" | "winnerUrl">,
): ServerRefCandidate | undefined {
  return selectLargestGroup(groupServerRefCandidates(servers, ref), winnerUrl);
}

/** The servers' commits that may follow the signed one. Branches move on; a tag stays where it was signed. */
export function rivalGroups(
  ref: RefName,
  { commitId }: SignedRef,
  servers: readonly AnsweringServer[],
): ServerRefGroup[] {
  const hasRival =
    isBranch(ref) && servers.some(({ refs }) => (refs.get(ref)?.commitId ?? commitId) !== commitId);
  return hasRival
    ? groupServerRefCandidates(servers, ref).filter((group) => group.commitId !== commitId)
    : [];
}

/** The signed commit, or the newest of the servers' that is proven to follow it. */
function judgeSignedRef(ref: RefName, signed: SignedRef, evidence: RefEvidence): AuthoritativeRef {
  const { commitId } = signed;
  if (signed.isUnread) {
    return {
      ...signed,
      signed,
      source: "state",
      isPending: evidence.taggedObjectOf(commitId) !== "unavailable",
    };
  }
  const rivals = rivalGroups(ref, signed, evidence.servers);
  const tagId = signed.tagId ?? tagIdOf(ref, commitId, evidence.servers);
  // Of thousands of refs, hardly any has one.
  if (rivals.length === 0) {
    const targetType = findTargetType(ref, signed, evidence);
    return { commitId, tagId, signed, targetType, source: "state", isPending: false };
  }
  const followers = findFollowers(commitId, rivals, evidence);
  if (followers === "pending") return { commitId, tagId, signed, source: "state", isPending: true };
  const ahead = followers.length > 0 ? followers.map(({ group }) => group.commitId) : undefined;
  const newest = selectNewest(followers, evidence.winnerUrl);
  if (newest) return { ...newest, signed, ahead, source: "git" };
  return { commitId, tagId, signed, ahead, source: "state", isPending: false };
}

interface Follower {
  group: ServerRefGroup;
  /** The ids from its commit back to the signed one. */
  history: ReadonlySet<string>;
}

/** The servers' commits that are proven to follow the signed one. */
function findFollowers(
  signedCommit: string,
  rivals: readonly ServerRefGroup[],
  { descentOf }: RefEvidence,
): Follower[] | "pending" {
  const followers: Follower[] = [];
  for (const group of rivals) {
    const history = descentOf(signedCommit, group.commitId);
    if (history === "pending") return history;
    if (typeof history === "object") followers.push({ group, history });
  }
  return followers;
}

/** Undefined when there is none, and when two servers went on from the signed commit in different directions. */
function selectNewest(
  followers: readonly Follower[],
  winnerUrl: string | undefined,
): ServerRefCandidate | undefined {
  const newest = followers.filter(({ history }) =>
    followers.every(({ group }) => history.has(group.commitId)),
  );
  return selectLargestGroup(
    newest.map(({ group }) => group),
    winnerUrl,
  );
}

/** The annotated tag of a signed commit. Nothing proves whose message belongs to it: where servers differ, it has none. */
function tagIdOf(ref: RefName, commitId: string, servers: readonly AnsweringServer[]): string | undefined {
  if (isBranch(ref)) return undefined;
  let found: string | undefined;
  for (const server of servers) {
    const served = server.refs.get(ref);
    if (served?.commitId !== commitId) continue;
    const { tagId } = served;
    if (tagId === undefined || (found ?? tagId) !== tagId) return undefined;
    found = tagId;
  }
  return found;
}

/** Undefined for a commit, and for what nobody has read. */
function findTargetType(
  ref: RefName,
  named: ServerRef,
  { taggedObjectOf }: Pick<RefEvidence, "taggedObjectOf">,
): AuthoritativeRef["targetType"] {
  const found = isBranch(ref) ? undefined : taggedObjectOf(objectIdOf(named));
  return typeof found === "object" && found.type !== "commit" ? found.type : undefined;
}

/** Nothing proves what servers have in place of a lost commit, so one alone among many must not decide. */
export function findSubstitute(
  ref: RefName,
  lostCommit: string,
  { servers, winnerUrl }: Pick<RefEvidence, "servers" | "winnerUrl">,
): ServerRefCandidate | undefined {
  const groups = groupServerRefCandidates(servers, ref);
  const most = groups.find(({ members }) => 2 * members.length > servers.length);
  // A push may have brought it since.
  return most && most.commitId !== lostCommit ? pickGroupSource(most, winnerUrl) : undefined;
}

/** A server that is known to be ahead may have moved on: until that is judged, the branch stays where it was. */
function isStillAhead(last: AuthoritativeRef, { commitId }: SignedRef, servers: readonly AnsweringServer[]) {
  return (
    isBeyondSigned(last) &&
    last.signed?.commitId === commitId &&
    servers.some(({ url }) => url === last.sourceUrl)
  );
}

/**
 * The one answer to which commit a ref stands for. What nobody has signed is what most servers have, and so is a branch
 * whose signed commit is lost.
 */
export function deriveAuthoritativeRefs(
  evidence: RefEvidence,
  before: RefMap = new Map(),
): Map<RefName, AuthoritativeRef> {
  const { servers, lostServers, signed } = evidence;
  const refs = new Map<RefName, AuthoritativeRef>();
  for (const [name, ref] of signed ?? []) {
    const judged = judgeSignedRef(name, ref, evidence);
    const { commitId } = judged;
    const last = judged.isPending ? before.get(name) : undefined;
    if (last && isStillAhead(last, ref, servers)) {
      refs.set(name, { ...last, isPending: true });
      continue;
    }
    // Whoever has a commit that follows it has the signed one too, though it was looked for in vain before.
    const isLost = isBranch(name) && !judged.ahead && evidence.isLost(name, commitId, servers);
    const substitute = isLost ? findSubstitute(name, commitId, evidence) : undefined;
    const found = isLost ? { ...judged, isLost } : judged;
    refs.set(name, substitute ? { ...found, ...substitute, source: "git", isSubstitute: true } : found);
  }
  for (const server of servers) {
    for (const name of server.refs.keys()) {
      const found = refs.has(name) ? undefined : findUnsignedRef(name, evidence);
      if (found)
        refs.set(name, { ...found, targetType: findTargetType(name, found, evidence), source: "git" });
    }
  }
  for (const { url, refs: told } of lostServers)
    for (const [name, ref] of told)
      if (!refs.has(name)) refs.set(name, { ...ref, source: "git", sourceUrl: url });
  return refs;
}

/**
 * The branch that HEAD stands for, in full. Signed ones go before others: any server may name a branch of its own, and so
 * may a state event that doesn't list it. One that nobody has counts only while there is no other.
 */
export function headRefOf({
  servers,
  lostServers,
  signed,
  signedHeadRef,
  winnerUrl,
}: Pick<RefEvidence, "servers" | "lostServers" | "signed" | "signedHeadRef" | "winnerUrl">):
  | RefName
  | undefined {
  const headOf = ({ symrefs }: AnsweringServer) => symrefs.get("HEAD") ?? [];
  const offered = [
    signedHeadRef ?? [],
    servers.filter(({ url }) => url === winnerUrl).map(headOf),
    servers.map(headOf),
    lostServers.map(headOf),
  ]
    .flat(2)
    .filter(isBranch);
  const isSigned = (name: RefName) => signed?.has(name) === true;
  const isServed = (name: RefName) => [...servers, ...lostServers].some(({ refs }) => refs.has(name));
  const firstSigned = servers.length > 0 ? [...(signed?.keys() ?? [])].find(isBranch) : undefined;
  return offered.find(isSigned) ?? firstSigned ?? offered.find(isServed) ?? offered[0];
}

/** What the chosen source makes of the authoritative refs. */
export function deriveEffectiveRefs(
  viewSource: ExplorerSource,
  authoritativeRefs: RefMap,
  evidence: RefEvidence,
): RefMap {
  const { servers, lostServers, signed } = evidence;
  const chosen = [...servers, ...lostServers].find(({ url }) => url === viewSource);
  if (!chosen && viewSource !== "nostr") return authoritativeRefs;
  const refs = new Map(authoritativeRefs);
  if (viewSource === "nostr") {
    // A signed commit that is lost can't be shown.
    for (const [name, { source, signed, isSubstitute }] of authoritativeRefs)
      if (signed && source === "git" && !isSubstitute) refs.set(name, { ...signed, signed, source: "state" });
  }
  for (const [name, ref] of chosen?.refs ?? []) {
    const targetType = findTargetType(name, ref, evidence);
    refs.set(name, { ...ref, signed: signed?.get(name), targetType, source: "git", sourceUrl: viewSource });
  }
  return refs;
}
