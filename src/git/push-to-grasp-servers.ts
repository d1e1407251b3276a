import type { NostrEvent } from "applesauce-core/helpers/event";
import { throwIfAborted } from "@/lib/abort-signals";
import { authorizationHeaders, type GitAuthorizationProvider } from "./access/git-authorization";
import { assertFastForward, commitDistances, commitsAmong } from "./commit-graph";
import { type PackableObject, ZERO_OBJECT_ID } from "./objects/git-objects";
import { writePackfile } from "./objects/packfile-writer";
import { GitHttpError } from "./wire/git-errors";
import { type ReceivePackReport, type RefUpdate, sendReceivePack } from "./wire/receive-pack";
import { fetchReceivePackRefs, type InfoRefs, PEELED } from "./wire/ref-advertisement";

/** How the push to one server went. */
export interface PushOutcome {
  cloneUrl: string;
  ok: boolean;
  message: string;
  pending: boolean;
  /** Set when the server answered with an HTTP error, like the next two. */
  httpStatus?: number;
  httpStatusText?: string;
  httpResponseBody?: string;
}

export interface PushProgress {
  /** In the order of the clone URLs. */
  outcomes: readonly PushOutcome[];
  successCount: number;
  totalCount: number;
  pendingCount: number;
  /** How all pushes ended. */
  settled: Promise<PushProgress>;
}

/**
 * Reads a commit or tag with all that it leads to, but for what somebody has who has the others. Gives undefined when
 * that can't be read.
 */
export type FetchCatchUpObjects = (
  id: string,
  have: readonly string[],
) => Promise<readonly PackableObject[] | undefined>;

export interface GraspPush {
  cloneUrls: readonly string[];
  objects: readonly PackableObject[];
  refUpdate: RefUpdate;
  /** The state before the update: the other refs of every server are brought to it as well. */
  currentStateEvent: NostrEvent | undefined;
  fetchCatchUpObjects: FetchCatchUpObjects;
  /** Whether the tip stands on the commit; undefined when that can't be read. */
  isAncestor: (commitId: string, tip: string) => Promise<boolean | undefined>;
  authorizationProvider?: GitAuthorizationProvider;
  signal?: AbortSignal;
  onUpdate?: (progress: PushProgress) => void;
}

type ServerRefs = Promise<InfoRefs | undefined>;

/** What the pushes of one call share. */
interface PushContext extends GraspPush {
  packfile: Uint8Array;
  /** What every server must hold, by ref. */
  desiredRefs: ReadonlyMap<string, string>;
}

/** The branch has moved since the push was prepared, to a commit that the push would drop. */
export class BranchMovedError extends Error {
  constructor(
    refName: string,
    readonly commitId: string,
  ) {
    super(
      `Nothing was pushed: ${refName.replace("refs/heads/", "")} has moved to ${commitId.slice(0, 8)} meanwhile. ` +
        "Check again to build on that.",
    );
  }
}

/** So long all servers are waited for to tell where their branch is. */
const TELLING_REFS_MS = 3_000;
/** An answer later than this is told as such. */
const PROMPT_MS = 10_000;
const QUOTED_LENGTH = 160;

function uniqueObjects(objects: readonly PackableObject[]): PackableObject[] {
  return [...new Map(objects.map((object) => [object.hash, object])).values()];
}

function desiredRefsOf(state: NostrEvent | undefined, { refName, newHash }: RefUpdate): Map<string, string> {
  const refs = new Map((state?.tags ?? []).map(([name = "", value = ""]) => [name, value]));
  refs.set(refName, newHash);
  for (const [name, value] of refs) {
    const isRef = name.startsWith("refs/") && !name.endsWith(PEELED);
    if (!isRef || value === "" || value === ZERO_OBJECT_ID) refs.delete(name);
  }
  return refs;
}

/**
 * Pushes a new branch tip to all servers at once and completes with the first that takes it; the others go on.
 * Fails when none does, and before anything is sent when the branch would lose commits, those included that somebody
 * has pushed meanwhile.
 */
export async function pushToGraspServers(push: GraspPush): Promise<PushProgress> {
  const { cloneUrls, refUpdate, signal, onUpdate } = push;
  throwIfAborted(signal);
  assertFastForward(push.objects, refUpdate.oldHash, refUpdate.newHash);
  if (cloneUrls.length === 0) {
    throw new Error(
      "Push failed: no Grasp servers to push to. A purgatory-capable relay may eventually discard the staged " +
        "state; a relay without purgatory may already be broadcasting it.",
    );
  }
  const objects = uniqueObjects(push.objects);
  const packfile = await writePackfile(objects);
  throwIfAborted(signal);
  const context = {
    ...push,
    objects,
    packfile,
    desiredRefs: desiredRefsOf(push.currentStateEvent, refUpdate),
  };
  const refsOfServers = cloneUrls.map((cloneUrl) => readServerRefs(cloneUrl, context));
  const rival = await findRival(refsOfServers, context);
  if (rival) throw new BranchMovedError(refUpdate.refName, rival);

  const outcomes = cloneUrls.map(
    (cloneUrl): PushOutcome => ({ cloneUrl, ok: false, message: "still syncing", pending: true }),
  );
  const progress = (): PushProgress => ({
    outcomes: [...outcomes],
    successCount: outcomes.filter(({ ok }) => ok).length,
    totalCount: outcomes.length,
    pendingCount: outcomes.filter(({ pending }) => pending).length,
    settled,
  });
  const pushes = cloneUrls.map(async (cloneUrl, i) => {
    const outcome = await pushToGraspServer(cloneUrl, refsOfServers[i], context).catch((failure) =>
      describeFailure(cloneUrl, failure),
    );
    outcomes[i] = outcome;
    const current = progress();
    onUpdate?.(current);
    if (!outcome.ok) throw new Error(outcome.message);
    return current;
  });
  const settled: Promise<PushProgress> = Promise.allSettled(pushes).then(progress);
  try {
    return await Promise.any(pushes);
  } catch {
    throwIfAborted(signal);
    throw new Error("Push failed to all Grasp servers.");
  }
}

/** Undefined when the server doesn't tell them. */
function readServerRefs(cloneUrl: string, { signal, authorizationProvider }: PushContext): ServerRefs {
  const headersFor = (url: string) => authorizationHeaders(authorizationProvider, url, signal);
  return fetchReceivePackRefs(cloneUrl, signal, headersFor).catch(() => undefined);
}

/**
 * The commit that another maintainer has pushed on top of the old one, to whichever server. Servers take what was signed
 * last: if the others took this push now, both would be told that they have merged, and the work of one would be gone.
 */
async function findRival(
  refsOfServers: readonly ServerRefs[],
  context: PushContext,
): Promise<string | undefined> {
  const { refName, oldHash, newHash } = context.refUpdate;
  const found = new Set<string>();
  const all = refsOfServers.map(async (reading) => {
    const current = (await reading)?.refs.get(refName);
    if (current !== undefined && current !== oldHash && current !== newHash) found.add(current);
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise((resolve) => {
    timer = setTimeout(resolve, TELLING_REFS_MS);
  });
  await Promise.race([Promise.all(all), late]);
  clearTimeout(timer);
  throwIfAborted(context.signal);
  const rivals: string[] = [];
  for (const commitId of found) {
    const isRival =
      (await context.isAncestor(oldHash, commitId)) && (await isBuiltOn(commitId, context)) === false;
    if (isRival) rivals.push(commitId);
  }
  // Where servers went on in different directions, none of them says where the branch is.
  return rivals.length === 1 ? rivals[0] : undefined;
}

/** Brings one server to the whole state, not only the updated branch. Fails with the server's failure. */
async function pushToGraspServer(
  cloneUrl: string,
  refsBefore: ServerRefs | undefined,
  context: PushContext,
): Promise<PushOutcome> {
  const { desiredRefs, signal, authorizationProvider } = context;
  const headersFor = (url: string) => authorizationHeaders(authorizationProvider, url, signal);
  const isInPlace = async () => {
    const refs = (await readServerRefs(cloneUrl, context))?.refs;
    throwIfAborted(signal);
    return refs !== undefined && [...desiredRefs].every(([name, value]) => refs.get(name) === value);
  };
  const end = (ok: boolean, message: string): PushOutcome => ({ cloneUrl, ok, message, pending: false });

  try {
    const refs = await refsBefore;
    throwIfAborted(signal);
    const plan = await planPush(refs, context);
    if (plan.problem) return end(false, plan.problem);
    if (plan.updates.length === 0) return end(true, "already matches the state event");
    const packfile =
      plan.objects.length > 0
        ? await writePackfile(uniqueObjects([...context.objects, ...plan.objects]))
        : context.packfile;
    const report = await sendReceivePack(cloneUrl, plan.updates, packfile, signal, headersFor);
    const answeredAt = Date.now();
    const isGood = report.unpackOk && report.refResults.every(({ ok }) => ok);
    // A server may say yes before it has moved its refs, and no although they are where they should be.
    if (isGood && ((await isInPlace()) || (await isInPlace())))
      return end(true, describeAcceptance(answeredAt));
    if (!isGood && (await isInPlace())) return end(true, "accepted");
    return end(false, describeRefusal(report));
  } catch (failure) {
    throwIfAborted(signal);
    if (await isInPlace()) return end(true, "accepted");
    throw failure;
  }
}

interface PushPlan {
  updates: RefUpdate[];
  /** What the server lacks beside the pushed objects. */
  objects: PackableObject[];
  /** Why the server can't be brought to the state. */
  problem?: string;
}

/** Whether the pushed branch keeps a commit that a server has for it: somebody may have pushed since. */
async function isBuiltOn(
  commitId: string,
  { objects, refUpdate: { newHash }, isAncestor }: PushContext,
): Promise<boolean | undefined> {
  const pushed = commitsAmong(objects);
  const tips = [...commitDistances(newHash, pushed).keys()];
  if (tips.includes(commitId)) return true;
  const answers = await Promise.all(
    tips.filter((tip) => !pushed.has(tip)).map((tip) => isAncestor(commitId, tip)),
  );
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false);
}

async function planPush(server: InfoRefs | undefined, context: PushContext): Promise<PushPlan> {
  const { refUpdate, desiredRefs, fetchCatchUpObjects } = context;
  const { refName, oldHash, newHash } = refUpdate;
  // Without its refs the server gets the update as it is, and judges by itself.
  if (!server) return { updates: [refUpdate], objects: [] };
  const plan: PushPlan = { updates: [], objects: [] };
  const have = new Set(server.refs.values());
  const pushed = new Set(context.objects.map(({ hash }) => hash));
  /** Sees to it that the server will have an object, with all that it leads to. */
  const provide = async (id: string): Promise<boolean> => {
    if (have.has(id) || pushed.has(id)) return true;
    const missing = await fetchCatchUpObjects(id, [...have]);
    for (const object of missing ?? []) plan.objects.push(object);
    if (missing) have.add(id);
    return missing !== undefined;
  };

  const current = server.refs.get(refName);
  if (current === oldHash) {
    plan.updates.push(refUpdate);
  } else if (current !== newHash) {
    if (current !== undefined) {
      const at = `server's ${refName} is at ${current.slice(0, 8)}`;
      const isKept = await isBuiltOn(current, context);
      if (!isKept) {
        const outlook = isKept === undefined ? "might be" : "would be";
        const problem = `${at}, which differs from the signed ${oldHash.slice(0, 8)} and ${outlook} lost`;
        return { ...plan, problem };
      }
      if (!(await provide(oldHash))) {
        const problem = `${at} (expected ${oldHash.slice(0, 8)}) and catch-up objects could not be fetched`;
        return { ...plan, problem };
      }
    } else if (oldHash !== ZERO_OBJECT_ID) {
      await provide(oldHash);
    }
    plan.updates.push({ ...refUpdate, oldHash: current ?? ZERO_OBJECT_ID });
  }

  for (const [name, value] of desiredRefs) {
    const there = server.refs.get(name);
    if (name === refName || there === value) continue;
    if (!(await provide(value))) {
      const problem = `server is missing ${name} at ${value.slice(0, 8)} and objects could not be fetched`;
      return { ...plan, problem };
    }
    plan.updates.push({ refName: name, oldHash: there ?? ZERO_OBJECT_ID, newHash: value });
  }
  return plan;
}

function describeAcceptance(answeredAt: number): string {
  const waited = Date.now() - answeredAt;
  if (waited < PROMPT_MS) return "accepted";
  return `accepted eventually (registered ${Math.round(waited / 1000)}s after the push response)`;
}

function describeRefusal({
  serverError,
  unpackOk,
  unpackStatus,
  refResults,
  rawResponse,
}: ReceivePackReport): string {
  if (serverError) return `server rejected push: ${serverError}`;
  if (!unpackOk) {
    return unpackStatus
      ? `unpack failed: ${unpackStatus}`
      : `push failed: server returned no unpack status (${quote(rawResponse)})`;
  }
  const refusals = refResults.flatMap((result) =>
    result.ok ? [] : [`${result.refName}: ${result.reason || "unknown"}`],
  );
  return refusals.join("; ") || "ref update rejected";
}

function quote(response: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the report's side band has them
  const text = response.replace(/[\0-\x1f]+/g, " ").trim() || "empty response";
  return text.length > QUOTED_LENGTH ? `${text.slice(0, QUOTED_LENGTH)}…` : text;
}

function describeFailure(cloneUrl: string, failure: unknown): PushOutcome {
  const outcome = {
    cloneUrl,
    ok: false,
    message: failure instanceof Error ? failure.message : "push failed",
    pending: false,
  };
  if (!(failure instanceof GitHttpError)) return outcome;
  const { status, statusText, responseBody } = failure;
  return {
    ...outcome,
    httpStatus: status,
    ...(statusText !== "" && { httpStatusText: statusText }),
    httpResponseBody: responseBody,
  };
}

export function formatPushSummary({ successCount, totalCount, pendingCount }: PushProgress): string {
  const servers = `Grasp server${totalCount === 1 ? "" : "s"}`;
  const waiting = pendingCount > 0 ? ` (${pendingCount} still syncing)` : "";
  return `Pushed to ${successCount}/${totalCount} ${servers}${waiting}.`;
}
