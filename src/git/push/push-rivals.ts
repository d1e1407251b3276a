import { throwIfAborted } from "@/lib/abort-signals";
import { isDoneWithin } from "@/lib/done-within";
import { type RefName, shortRefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { unique, without } from "@/lib/sets";
import { authorizationHeaders, type GitAuthorizationProvider } from "../access/git-authorization";
import { commitDistances, commitsAmong } from "../commit-graph";
import { shortCommitId } from "../objects/commit-ids";
import type { PackableObject } from "../objects/git-objects";
import type { RefUpdate } from "../wire/receive-pack";
import { fetchReceivePackRefs, type InfoRefs } from "../wire/ref-advertisement";

// Several maintainers may push at the same moment. Each server takes one of the pushes, and not all take the same.

/** A branch on its way to a new tip. */
export interface BranchPush {
  objects: readonly PackableObject[];
  refUpdate: RefUpdate;
  /** Whether the tip stands on the commit; undefined when that can't be read. */
  isAncestor: (commitId: string, tip: string) => Promise<boolean | undefined>;
  authorizationProvider?: GitAuthorizationProvider;
  signal?: AbortSignal;
}

/** The branch has moved since the push was prepared, to a commit that the push would drop. */
export class BranchMovedError extends Error {
  constructor(
    refName: RefName,
    readonly commitId: string,
    wasPushed = false,
  ) {
    const branch = shortRefName(refName);
    const place = shortCommitId(commitId);
    super(
      wasPushed
        ? `Somebody else changed ${branch} at the same moment, and their change counts: it is at ${place} now. ` +
            "Check again to build on that."
        : `Nothing was pushed: ${branch} has moved to ${place} meanwhile. Check again to build on that.`,
    );
  }
}

/** So long the others are waited for once one server has answered. */
export const OTHERS_MS = 3_000;
/** On a slow connection even the first takes its time, and without any answer nothing can be decided. */
const FIRST_MS = 15_000;

export type ServerRefs = Promise<InfoRefs | undefined>;

/** Undefined when the server doesn't tell them. */
export function readServerRefs(
  cloneUrl: string,
  { signal, authorizationProvider }: Pick<BranchPush, "signal" | "authorizationProvider">,
): ServerRefs {
  const headersFor = (url: string) => authorizationHeaders(authorizationProvider, url, signal);
  return fetchReceivePackRefs(cloneUrl, signal, headersFor).catch(() => undefined);
}

/** Where the branches are on each server; undefined for one that doesn't tell in time. */
export async function refsToldSoon(refsOfServers: readonly ServerRefs[]): Promise<(InfoRefs | undefined)[]> {
  const told: (InfoRefs | undefined)[] = refsOfServers.map(() => undefined);
  const answers = refsOfServers.map(async (reading, place) => {
    told[place] = await reading;
    if (!told[place]) throw new Error("the server doesn't tell its refs");
  });
  await isDoneWithin(
    FIRST_MS,
    Promise.any(answers).catch(() => {}),
  );
  await isDoneWithin(OTHERS_MS, Promise.allSettled(answers));
  return [...told];
}

/**
 * The commit that another maintainer has pushed on top of the old one, to whichever server. Servers take what was signed
 * last: if the others took this push now, both would be told that they have merged, and the work of one would be gone.
 */
export async function findRival(
  refsOfServers: readonly ServerRefs[],
  push: BranchPush,
): Promise<string | undefined> {
  const { refName, oldHash, newHash } = push.refUpdate;
  const told = await refsToldSoon(refsOfServers);
  throwIfAborted(push.signal);
  const found = unique(told.flatMap((server) => objectIdOf(server?.refs.get(refName)) ?? []));
  const rivals: string[] = [];
  for (const commitId of without(found, [oldHash, newHash]))
    if (await isRival(commitId, push)) rivals.push(commitId);
  // Where servers went on in different directions, none of them says where the branch is.
  return rivals.length === 1 ? rivals[0] : undefined;
}

/** Whether a commit goes on from the old one without the pushed one. */
async function isRival(commitId: string, push: BranchPush): Promise<boolean> {
  const { oldHash, newHash } = push.refUpdate;
  if (!(await push.isAncestor(oldHash, commitId)) || (await isBuiltOn(commitId, push)) !== false)
    return false;
  return !(await push.isAncestor(newHash, commitId));
}

const BETWEEN_LOOKS_MS = 500;
/** So long a server that stands where it stood is given to take another push. */
const STANDSTILL_MS = 1_000;
/** The same for one that had all commits and refused them: it knows of a newer state, whose push may be a large one. */
const REFUSAL_MS = 15_000;

interface ServerWithoutPush {
  cloneUrl: string;
  hasRefused: boolean;
}

/**
 * Looks for a rival on the servers that didn't take this push. One that stands where it stood may be about to take
 * another one: it is asked more than once. Where servers are slow to tell, what others signed counts.
 */
export async function findLateRival(
  serversWithoutIt: () => readonly ServerWithoutPush[],
  push: BranchPush,
  signedByOthers: () => string | undefined,
): Promise<string | undefined> {
  const { refName, oldHash } = push.refUpdate;
  for (const start = Date.now(); ; ) {
    let patience = 0;
    const refsOfServers = serversWithoutIt().map(async ({ cloneUrl, hasRefused }) => {
      const refs = await readServerRefs(cloneUrl, push);
      if (objectIdOf(refs?.refs.get(refName)) === oldHash)
        patience = Math.max(patience, hasRefused ? REFUSAL_MS : STANDSTILL_MS);
      return refs;
    });
    const rival = await findRival(refsOfServers, push);
    if (rival) return rival;
    const signed = signedByOthers();
    if (signed !== undefined && (await isRival(signed, push))) return signed;
    if (Date.now() - start >= patience) return undefined;
    await new Promise((resolve) => setTimeout(resolve, BETWEEN_LOOKS_MS));
  }
}

/** Whether the pushed branch keeps a commit that a server has for it: somebody may have pushed since. */
export async function isBuiltOn(
  commitId: string,
  { objects, refUpdate: { newHash }, isAncestor }: BranchPush,
): Promise<boolean | undefined> {
  const pushed = commitsAmong(objects);
  const tips = [...commitDistances(newHash, pushed).keys()];
  if (tips.includes(commitId)) return true;
  const answers = await Promise.all(
    tips.filter((tip) => !pushed.has(tip)).map((tip) => isAncestor(commitId, tip)),
  );
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false);
}
