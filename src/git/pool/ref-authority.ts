import { commitIdsMatch } from "../objects/commit-ids";
import { type InfoRefs, peeledRefs } from "../wire/ref-advertisement";
import type { CloneUrlState, ServerRefStatus } from "./clone-url-tracker";
import type { AuthoritativeRef, CrossRefDiscrepancy, GitPoolState, ViewSource } from "./pool-state";
import type { KnownState } from "./repository-state-tracker";

type RefMap = ReadonlyMap<string, AuthoritativeRef>;

/** A server that answers, with the refs that it says it has. */
export interface AnsweringServer {
  url: string;
  infoRefs: InfoRefs;
  /** What its refs stand for, by name. */
  commits: ReadonlyMap<string, string>;
}

/** What one server has under a name. */
export interface ServerRefCandidate {
  /** For an annotated tag the commit that it tags. */
  commitId: string;
  sourceUrl: string;
  /** The annotated tag itself. */
  rawTagOid?: string;
}

/** The servers that agree about a ref. */
export interface ServerRefGroup {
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
export type DescentOf = (ref: string, ancestor: string, commitId: string) => DescentVerdict;

export interface RefEvidence {
  /** In the order of the clone URLs. */
  servers: readonly AnsweringServer[];
  state: KnownState;
  winnerUrl: string | undefined;
  descentOf: DescentOf;
}

export function answeringServers(urls: Iterable<CloneUrlState>): AnsweringServer[] {
  const servers: AnsweringServer[] = [];
  for (const { url, status, infoRefs } of urls)
    if (status === "ok" && infoRefs) servers.push({ url, infoRefs, commits: peeledRefs(infoRefs) });
  return servers;
}

function candidateOf(
  { url, infoRefs, commits }: AnsweringServer,
  ref: string,
): ServerRefCandidate | undefined {
  const commitId = commits.get(ref);
  if (commitId === undefined) return undefined;
  const value = infoRefs.refs.get(ref);
  return { commitId, sourceUrl: url, ...(value !== commitId && { rawTagOid: value }) };
}

/** Whether no server that has the ref has anything else there: so it is for nearly all of thousands of tags. */
function isUndisputed(commitId: string, ref: string, servers: readonly AnsweringServer[]): boolean {
  for (const { commits } of servers) if ((commits.get(ref) ?? commitId) !== commitId) return false;
  return true;
}

export function groupServerRefCandidates(servers: readonly AnsweringServer[], ref: string): ServerRefGroup[] {
  const groups: ServerRefGroup[] = [];
  for (const server of servers) {
    const candidate = candidateOf(server, ref);
    if (!candidate) continue;
    const { commitId } = candidate;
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

function standsFor(commitId: string, { members }: ServerRefGroup): boolean {
  return members.some(
    (member) =>
      commitIdsMatch(member.commitId, commitId) ||
      (member.rawTagOid !== undefined && commitIdsMatch(member.rawTagOid, commitId)),
  );
}

/** The whole id of the signed commit: a state event may abbreviate it or name the tag in its place. */
export function getStateRefAnchor(stateCommit: string, groups: readonly ServerRefGroup[]): string {
  return groups.find((group) => standsFor(stateCommit, group))?.commitId ?? stateCommit;
}

/**
 * The newest commit that is proven to descend from the signed one; undefined while a proof is awaited, and
 * when two servers went on from it in different directions.
 */
function selectVerifiedDescendant(
  ref: string,
  anchor: string,
  groups: readonly ServerRefGroup[],
  { descentOf, winnerUrl }: RefEvidence,
): ServerRefCandidate | undefined {
  const proven: { group: ServerRefGroup; history: ReadonlySet<string> }[] = [];
  for (const group of groups) {
    if (commitIdsMatch(group.commitId, anchor)) continue;
    const history = descentOf(ref, anchor, group.commitId);
    if (history === "pending") return undefined;
    if (typeof history === "object") proven.push({ group, history });
  }
  const newest = proven.filter(({ history }) => proven.every(({ group }) => history.has(group.commitId)));
  return selectLargestGroup(
    newest.map(({ group }) => group),
    winnerUrl,
  );
}

/** Whether a commit is known to lie aside of what was signed for the ref. */
export function isProvenUnrelated(
  ref: string,
  commitId: string,
  { servers, state, descentOf }: RefEvidence,
): boolean {
  const signed = state?.refs.find(({ name }) => name === ref);
  if (!signed) return false;
  const anchor = getStateRefAnchor(signed.commitId, groupServerRefCandidates(servers, ref));
  return descentOf(ref, anchor, commitId) === "unrelated";
}

/** The signed commit, or one of the servers' that is proven to follow it. */
function judgeSignedRef(ref: string, commitId: string, evidence: RefEvidence): AuthoritativeRef {
  if (isUndisputed(commitId, ref, evidence.servers)) return { commitId, source: "state" };
  const groups = groupServerRefCandidates(evidence.servers, ref);
  const anchor = getStateRefAnchor(commitId, groups);
  const descendant = selectVerifiedDescendant(ref, anchor, groups, evidence);
  if (!descendant) return { commitId: anchor, source: "state" };
  return { commitId: descendant.commitId, source: "git", sourceUrl: descendant.sourceUrl };
}

/** What most servers have under a name that nobody has signed. */
function judgeUnsignedRef(ref: string, { servers, winnerUrl }: RefEvidence): AuthoritativeRef | undefined {
  const found = selectLargestGroup(groupServerRefCandidates(servers, ref), winnerUrl);
  return found && { commitId: found.commitId, source: "git", sourceUrl: found.sourceUrl };
}

/** Every ref with the commit that it stands for. */
export function deriveAuthoritativeRefs(evidence: RefEvidence): Map<string, AuthoritativeRef> {
  const { servers, state } = evidence;
  const refs = new Map<string, AuthoritativeRef>();
  for (const { name, commitId } of state?.refs ?? [])
    refs.set(name, judgeSignedRef(name, commitId, evidence));
  for (const { commits } of servers) {
    for (const name of commits.keys()) {
      const ref = refs.has(name) ? undefined : judgeUnsignedRef(name, evidence);
      if (ref) refs.set(name, ref);
    }
  }
  return refs;
}

/** The ref that HEAD names: as signed, else as the preferred server says. */
export function headRefOf(
  { urls, winnerUrl, defaultBranch }: Pick<GitPoolState, "urls" | "winnerUrl" | "defaultBranch">,
  state: KnownState,
): string | undefined {
  return (
    state?.headRef ??
    (winnerUrl === undefined ? undefined : urls.get(winnerUrl)?.headRef) ??
    (defaultBranch === undefined ? undefined : `refs/heads/${defaultBranch}`)
  );
}

export function deriveAuthoritativeHead(pool: GitPoolState, state: KnownState): AuthoritativeRef | undefined {
  const headRef = headRefOf(pool, state);
  const known = headRef === undefined ? undefined : pool.authoritativeRefs.get(headRef);
  if (known) return known;
  if (state) return { commitId: state.headCommitId, source: "state" };
  return pool.latestCommit && { commitId: pool.latestCommit.hash, source: "git", sourceUrl: pool.winnerUrl };
}

/** What the chosen source makes of the authoritative refs. */
export function deriveEffectiveRefs(
  viewSource: ViewSource,
  authoritativeRefs: RefMap,
  { servers, state }: RefEvidence,
  urls: ReadonlyMap<string, CloneUrlState>,
): RefMap {
  if (viewSource === "authoritative") return authoritativeRefs;
  const refs = new Map(authoritativeRefs);
  if (viewSource === "nostr") {
    for (const { name, commitId } of state?.refs ?? []) {
      const anchor = getStateRefAnchor(commitId, groupServerRefCandidates(servers, name));
      refs.set(name, { commitId: anchor, source: "state" });
    }
    return refs;
  }
  const advertised = urls.get(viewSource)?.infoRefs;
  for (const [name, commitId] of advertised ? peeledRefs(advertised) : []) {
    refs.set(name, { commitId, source: "git", sourceUrl: viewSource });
  }
  return refs;
}

export interface RefComparison {
  /** By clone URL. */
  statuses: Map<string, Map<string, ServerRefStatus>>;
  discrepancies: CrossRefDiscrepancy[];
}

/** Compares the refs of every server with the signed ones, or, without a state event, with each other. */
export function computeRefStatuses(urls: Iterable<CloneUrlState>, state: KnownState): RefComparison {
  const all = [...urls];
  const servers = answeringServers(all);
  const names = new Set(servers.flatMap(({ commits }) => [...commits.keys()]));
  const signed = state && new Map(state.refs.map(({ name, commitId }) => [name, commitId]));
  const expected = (name: string) =>
    signed ? signed.get(name) : servers.find(({ commits }) => commits.has(name))?.commits.get(name);
  const disputed = new Set<string>();
  const statuses = new Map<string, Map<string, ServerRefStatus>>();
  for (const server of servers) {
    const ofServer = new Map<string, ServerRefStatus>();
    for (const [name, commitId] of server.commits) {
      const expectedCommit = expected(name);
      const isMatch =
        expectedCommit === commitId || (expectedCommit !== undefined && has(server, name, expectedCommit));
      ofServer.set(name, expectedCommit === undefined ? "connected" : isMatch ? "match" : "behind");
      if (expectedCommit !== undefined && !isMatch) disputed.add(name);
    }
    statuses.set(server.url, ofServer);
  }
  for (const { url, status } of all) {
    if (status === "ok") continue;
    const refStatus = status === "untested" ? "unknown" : "error";
    statuses.set(url, new Map([...names].map((name) => [name, refStatus])));
  }
  const discrepancies = [...names].flatMap((refName) => {
    const expectedCommit = disputed.has(refName) ? expected(refName) : undefined;
    return expectedCommit === undefined ? [] : (describeDiscrepancy(refName, expectedCommit, servers) ?? []);
  });
  return { statuses, discrepancies };
}

function has(server: AnsweringServer, ref: string, expectedCommit: string): boolean {
  const candidate = candidateOf(server, ref);
  return (
    candidate !== undefined &&
    standsFor(expectedCommit, { commitId: candidate.commitId, members: [candidate] })
  );
}

function describeDiscrepancy(
  refName: string,
  expectedCommit: string,
  all: readonly AnsweringServer[],
): CrossRefDiscrepancy | undefined {
  const servers = all.flatMap((server) => {
    const commit = server.commits.get(refName);
    return commit === undefined
      ? []
      : [{ url: server.url, commit, matches: has(server, refName, expectedCommit) }];
  });
  if (servers.length < 2) return undefined;
  const disagreeCount = servers.filter(({ matches }) => !matches).length;
  return { refName, disagreeCount, totalServers: servers.length, expectedCommit, servers };
}
