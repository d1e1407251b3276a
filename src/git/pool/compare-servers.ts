import { type AnsweringServer, answeringServers } from "./answering-servers";
import type { CloneUrlState, ServerRefStatus } from "./clone-url-tracker";
import type { CrossRefDiscrepancy } from "./pool-state";
import { isUnreadTag, type SignedRef, type SignedRefs } from "./signed-refs";

export interface ServerComparison {
  /** By clone URL, then by ref. */
  statuses: ReadonlyMap<string, ReadonlyMap<string, ServerRefStatus>>;
  discrepancies: readonly CrossRefDiscrepancy[];
}

/** Compares the refs of every server with the signed ones, or, without a state event, with each other. */
export function compareServers(urls: readonly CloneUrlState[], signed: SignedRefs): ServerComparison {
  const servers = answeringServers(urls);
  const expected = signed ?? firstOfEach(servers);
  const names = new Set(servers.flatMap(({ commits }) => [...commits.keys()]));
  const disputed = new Set<string>();
  const statuses = new Map<string, ReadonlyMap<string, ServerRefStatus>>();
  for (const server of servers) {
    const ofServer = new Map<string, ServerRefStatus>();
    for (const name of server.commits.keys()) {
      const status = compareRef(server, name, expected.get(name));
      ofServer.set(name, status);
      if (status === "behind") disputed.add(name);
    }
    statuses.set(server.url, ofServer);
  }
  for (const { url, status } of urls) {
    if (statuses.has(url)) continue;
    const refStatus = status === "untested" ? "unknown" : "error";
    statuses.set(url, new Map([...names].map((name) => [name, refStatus])));
  }
  const discrepancies = [...disputed].flatMap((name) =>
    describeDiscrepancy(name, expected.get(name), servers),
  );
  return { statuses, discrepancies };
}

/** Whether a server has the signed branches and tags, and no others. What else it keeps doesn't matter. */
export function reflectsSignedRefs(
  server: AnsweringServer,
  signed: Exclude<SignedRefs, null | undefined>,
): boolean {
  const names = [...server.commits.keys()].filter((name) => /^refs\/(heads|tags)\//.test(name));
  return names.length === signed.size && names.every((name) => hasSigned(server, name, signed.get(name)));
}

/** Without a signed state, the first server that has a ref is what the others are held against. */
function firstOfEach(servers: readonly AnsweringServer[]): ReadonlyMap<string, SignedRef> {
  const refs = new Map<string, SignedRef>();
  for (const { commits } of servers)
    for (const [name, commitId] of commits) if (!refs.has(name)) refs.set(name, { commitId });
  return refs;
}

function compareRef(server: AnsweringServer, name: string, expected: SignedRef | undefined): ServerRefStatus {
  if (!expected) return "connected";
  if (!hasSigned(server, name, expected)) return "behind";
  // What a signed tag stands for is not known before it was read.
  return isUnreadTag(expected) ? "connected" : "match";
}

function hasSigned({ infoRefs, commits }: AnsweringServer, name: string, signed: SignedRef | undefined) {
  const commitId = commits.get(name);
  const value = infoRefs.refs.get(name);
  if (!signed || commitId === undefined) return false;
  // Some servers don't tell what their tags stand for; what others tell of an unread one is only their word.
  return (
    commitId === signed.commitId || (value === signed.tagId && (commitId === value || isUnreadTag(signed)))
  );
}

function describeDiscrepancy(
  refName: string,
  expected: SignedRef | undefined,
  all: readonly AnsweringServer[],
): CrossRefDiscrepancy[] {
  const servers = all.flatMap((server) => {
    const commit = server.commits.get(refName);
    const matches = compareRef(server, refName, expected) !== "behind";
    return commit === undefined ? [] : [{ url: server.url, commit, matches }];
  });
  if (!expected || servers.length < 2) return [];
  const disagreeCount = servers.filter(({ matches }) => !matches).length;
  return [
    { refName, disagreeCount, totalServers: servers.length, expectedCommit: expected.commitId, servers },
  ];
}
