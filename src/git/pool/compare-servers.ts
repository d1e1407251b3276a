import { isBranchOrTag, type RefName } from "@/lib/ref-name";
import type { ServerRef } from "../wire/ref-advertisement";
import { type AnsweringServer, serversWithRefs } from "./answering-servers";
import type { CloneUrlState, ServerRefStatus } from "./clone-url-tracker";
import type { CrossRefDiscrepancy } from "./pool-state";
import type { SignedRef, SignedRefs } from "./signed-refs";

interface ServerComparison {
  /** By clone URL, then by ref. */
  statuses: ReadonlyMap<string, ReadonlyMap<RefName, ServerRefStatus>>;
  discrepancies: readonly CrossRefDiscrepancy[];
}

/** Compares the refs of every server with the signed ones, or, without a state event, with each other. */
export function compareServers(urls: readonly CloneUrlState[], signed: SignedRefs): ServerComparison {
  const { servers } = serversWithRefs(urls);
  const expected = signed ?? firstOfEach(servers);
  const disputed = new Set<RefName>();
  const statuses = new Map<string, ReadonlyMap<RefName, ServerRefStatus>>();
  for (const { url, refs } of servers) {
    const ofServer = new Map<RefName, ServerRefStatus>();
    for (const [name, ref] of refs) {
      const status = compareRef(ref, expected.get(name));
      ofServer.set(name, status);
      if (status === "behind") disputed.add(name);
    }
    statuses.set(url, ofServer);
  }
  const silent = urls.filter(({ url }) => !statuses.has(url));
  const names = silent.length > 0 ? new Set(servers.flatMap(({ refs }) => [...refs.keys()])) : [];
  for (const { url, status } of silent) {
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
  { refs }: AnsweringServer,
  signed: Exclude<SignedRefs, null | undefined>,
): boolean {
  const own = [...refs].filter(([name]) => isBranchOrTag(name));
  return own.length === signed.size && own.every(([name, ref]) => isAsSigned(ref, signed.get(name)));
}

/** Without a signed state, the first server that has a ref is what the others are held against. */
function firstOfEach(servers: readonly AnsweringServer[]): ReadonlyMap<RefName, SignedRef> {
  const first = new Map<RefName, SignedRef>();
  for (const { refs } of servers)
    for (const [name, { commitId }] of refs) if (!first.has(name)) first.set(name, { commitId });
  return first;
}

function compareRef(ref: ServerRef, expected: SignedRef | undefined): ServerRefStatus {
  if (!expected) return "connected";
  if (!isAsSigned(ref, expected)) return "behind";
  // What a signed tag stands for is not known before it was read.
  return expected.isUnread ? "connected" : "match";
}

function isAsSigned({ commitId, tagId }: ServerRef, signed: SignedRef | undefined): boolean {
  if (!signed) return false;
  // Some servers don't tell what their tags stand for; what others tell of an unread one is only their word.
  return (
    commitId === signed.commitId ||
    commitId === signed.tagId ||
    (tagId !== undefined && tagId === signed.tagId && signed.isUnread === true)
  );
}

function describeDiscrepancy(
  refName: RefName,
  expected: SignedRef | undefined,
  all: readonly AnsweringServer[],
): CrossRefDiscrepancy[] {
  const servers = all.flatMap(({ url, refs }) => {
    const ref = refs.get(refName);
    return ref ? [{ url, commit: ref.commitId, matches: compareRef(ref, expected) !== "behind" }] : [];
  });
  if (!expected || servers.length < 2) return [];
  const disagreeCount = servers.filter(({ matches }) => !matches).length;
  return [
    { refName, disagreeCount, totalServers: servers.length, expectedCommit: expected.commitId, servers },
  ];
}
