import type { NostrEvent } from "applesauce-core/helpers/event";
import { getStateRefs } from "@/events/repository/state-event";
import { throwIfAborted } from "@/lib/abort-signals";
import { isDoneWithin } from "@/lib/done-within";
import { countedText } from "@/lib/number-text";
import { type RefName, shortRefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { authorizationHeaders } from "../access/git-authorization";
import { assertFastForward } from "../commit-graph";
import { shortCommitId } from "../objects/commit-ids";
import { type PackableObject, ZERO_OBJECT_ID } from "../objects/git-objects";
import { writePackfile } from "../objects/packfile-writer";
import { GitHttpError } from "../wire/git-errors";
import {
  type ReceivePackReport,
  type RefResult,
  type RefUpdate,
  sendReceivePack,
} from "../wire/receive-pack";
import { type InfoRefs, objectIdsOf } from "../wire/ref-advertisement";
import {
  BranchMovedError,
  type BranchPush,
  findLateRival,
  findRival,
  isBuiltOn,
  OTHERS_MS,
  readServerRefs,
  type ServerRefs,
} from "./push-rivals";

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
type FetchCatchUpObjects = (
  id: string,
  have: readonly string[],
) => Promise<readonly PackableObject[] | undefined>;

interface GraspPush extends BranchPush {
  cloneUrls: readonly string[];
  /** The other refs of every server are brought to what it says as well. */
  currentStateEvent: NostrEvent | undefined;
  fetchCatchUpObjects: FetchCatchUpObjects;
  onUpdate?: (progress: PushProgress) => void;
}

/** A push that one server has taken. */
export interface TakenPush extends PushProgress {
  /**
   * The commit to which somebody else has moved the branch on other servers at the same moment. Waits for the answers
   * of all servers that were there before the push. Also told is what others have signed for the branch since.
   */
  findRival: (signedByOthers: () => string | undefined) => Promise<string | undefined>;
  /** Brings the servers that took this push to a rival's commit, as far as they let it happen. Never fails. */
  giveWayTo: (rival: string) => Promise<void>;
}

/** What the pushes of one call share. */
interface PushContext extends GraspPush {
  /** All servers get the same, and nobody copies it for each. */
  packfile: Blob;
  /** What every server must hold, by ref. */
  desiredRefs: ReadonlyMap<RefName, string>;
  /** All that branches and tags of the servers stand at, as far as they have told. */
  served: Set<string>;
  /** The clone URLs of those that had all commits, and didn't let the branch move there. */
  refusing: Set<string>;
}

/** An answer later than this is told as such. */
const PROMPT_MS = 10_000;
const QUOTED_LENGTH = 160;

function uniqueObjects(objects: readonly PackableObject[]): PackableObject[] {
  return [...new Map(objects.map((object) => [object.hash, object])).values()];
}

function desiredRefsOf(state: NostrEvent | undefined, { refName, newHash }: RefUpdate): Map<RefName, string> {
  const signed = state ? getStateRefs(state) : [];
  const refs = new Map(signed.map((ref) => [ref.name, objectIdOf(ref)]));
  refs.set(refName, newHash);
  for (const [name, id] of refs) if (id === ZERO_OBJECT_ID) refs.delete(name);
  return refs;
}

/**
 * Pushes a new branch tip to all servers at once and completes with the first that takes it; the others go on.
 * Fails when none does, and before anything is sent when the branch would lose commits, those included that somebody
 * has pushed meanwhile.
 */
export async function pushToGraspServers(push: GraspPush): Promise<TakenPush> {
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
  const packfile = new Blob([await writePackfile(objects)]);
  throwIfAborted(signal);
  const context = {
    ...push,
    objects,
    packfile,
    desiredRefs: desiredRefsOf(push.currentStateEvent, refUpdate),
    served: new Set<string>(),
    refusing: new Set<string>(),
  };
  const refsOfServers = cloneUrls.map((cloneUrl) => readServerRefs(cloneUrl, context));
  const present = new Set<string>();
  refsOfServers.forEach(async (reading, i) => {
    const cloneUrl = cloneUrls[i];
    const server = await reading;
    if (cloneUrl === undefined || !server) return;
    present.add(cloneUrl);
    for (const id of objectIdsOf(server.refs)) context.served.add(id);
  });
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
  const waitedFor = pushes.filter((_, i) => present.has(cloneUrls[i] ?? ""));
  const withoutIt = () =>
    outcomes
      .filter(({ cloneUrl, ok }) => !ok && present.has(cloneUrl))
      .map(({ cloneUrl }) => ({ cloneUrl, hasRefused: context.refusing.has(cloneUrl) }));
  try {
    return {
      ...(await Promise.any(pushes)),
      findRival: async (signedByOthers) => {
        await isDoneWithin(OTHERS_MS, Promise.allSettled(waitedFor));
        return findLateRival(withoutIt, context, signedByOthers);
      },
      giveWayTo: async (rival) => {
        const taken = outcomes.filter(({ ok }) => ok);
        await Promise.allSettled(taken.map(({ cloneUrl }) => replacePushed(cloneUrl, rival, context)));
      },
    };
  } catch {
    throwIfAborted(signal);
    throw new Error("Push failed to all Grasp servers.");
  }
}

/** Brings one server to the whole state, not only the updated branch. Fails with the server's failure. */
async function pushToGraspServer(
  cloneUrl: string,
  refsBefore: ServerRefs | undefined,
  context: PushContext,
): Promise<PushOutcome> {
  const { refUpdate, desiredRefs, signal, authorizationProvider } = context;
  const headersFor = (url: string) => authorizationHeaders(authorizationProvider, url, signal);
  let unpushedRefs: ReadonlySet<RefName> = new Set();
  /** What the server has of the push now. */
  const readPlace = async (): Promise<"all" | "branch" | undefined> => {
    const refs = (await readServerRefs(cloneUrl, context))?.refs;
    throwIfAborted(signal);
    const isAsWanted = ([name, value]: [RefName, string]) =>
      objectIdOf(refs?.get(name)) === value || unpushedRefs.has(name);
    if (refs && [...desiredRefs].every(isAsWanted)) return "all";
    return objectIdOf(refs?.get(refUpdate.refName)) === refUpdate.newHash ? "branch" : undefined;
  };
  const end = (ok: boolean, message: string): PushOutcome => ({ cloneUrl, ok, message, pending: false });

  try {
    const refs = await refsBefore;
    throwIfAborted(signal);
    const plan = await planPush(refs, context);
    if (plan.problem) return end(false, plan.problem);
    unpushedRefs = plan.unpushedRefs;
    if (plan.updates.length === 0) return end(true, "already matches the state event");
    const packfile =
      plan.objects.length > 0
        ? await writePackfile(uniqueObjects([...context.objects, ...plan.objects]))
        : context.packfile;
    const report = await sendReceivePack(cloneUrl, plan.updates, packfile, signal, headersFor);
    const answeredAt = Date.now();
    const isGood = report.unpackOk && report.refResults.every(({ ok }) => ok);
    // A server may say yes before it has moved its refs, and no although they are where they should be.
    let place = await readPlace();
    if (isGood && place !== "all") place = await readPlace();
    if (place === "all") return end(true, isGood ? describeAcceptance(answeredAt) : "accepted");
    // What was to be pushed is there, and is told as done: the next push tries the others again.
    if (place === "branch") return end(true, describePart(refUpdate, describeRefusal(report)));
    const isRefusal = ({ refName, ok }: RefResult) => refName === refUpdate.refName && !ok;
    if (report.unpackOk && report.refResults.some(isRefusal)) context.refusing.add(cloneUrl);
    return end(false, describeRefusal(report));
  } catch (failure) {
    throwIfAborted(signal);
    const place = await readPlace();
    if (place === "all") return end(true, "accepted");
    if (place === "branch")
      return end(true, describePart(refUpdate, describeFailure(cloneUrl, failure).message));
    throw failure;
  }
}

/** Takes the pushed commit back from a server, in favour of another one. */
async function replacePushed(cloneUrl: string, commitId: string, context: PushContext): Promise<void> {
  const { refName, newHash } = context.refUpdate;
  const { signal, authorizationProvider } = context;
  const refs = (await readServerRefs(cloneUrl, context))?.refs;
  if (!refs || objectIdOf(refs.get(refName)) !== newHash) return;
  const objects = await context.fetchCatchUpObjects(commitId, objectIdsOf(refs));
  if (!objects) return;
  const update = { refName, oldHash: newHash, newHash: commitId };
  const headersFor = (url: string) => authorizationHeaders(authorizationProvider, url, signal);
  await sendReceivePack(cloneUrl, [update], await writePackfile(uniqueObjects(objects)), signal, headersFor);
}

interface PushPlan {
  updates: RefUpdate[];
  /** What the server lacks beside the pushed objects. */
  objects: PackableObject[];
  /** Signed, but on no server: whoever signed them has yet to push them, and nobody else has to wait for that. */
  unpushedRefs: Set<RefName>;
  /** Why the server can't be brought to the state. */
  problem?: string;
}

async function planPush(server: InfoRefs | undefined, context: PushContext): Promise<PushPlan> {
  const { refUpdate, desiredRefs, fetchCatchUpObjects } = context;
  const { refName, oldHash, newHash } = refUpdate;
  // Without its refs the server gets the update as it is, and judges by itself.
  if (!server) return { updates: [refUpdate], objects: [], unpushedRefs: new Set() };
  const plan: PushPlan = { updates: [], objects: [], unpushedRefs: new Set() };
  const have = new Set(objectIdsOf(server.refs));
  const pushed = new Set(context.objects.map(({ hash }) => hash));
  /** Sees to it that the server will have an object, with all that it leads to. */
  const provide = async (id: string): Promise<boolean> => {
    if (have.has(id) || pushed.has(id)) return true;
    const missing = await fetchCatchUpObjects(id, [...have]);
    for (const object of missing ?? []) plan.objects.push(object);
    if (missing) have.add(id);
    return missing !== undefined;
  };

  const current = objectIdOf(server.refs.get(refName));
  if (current === oldHash) {
    plan.updates.push(refUpdate);
  } else if (current !== newHash) {
    if (current !== undefined) {
      const at = `server's ${refName} is at ${shortCommitId(current)}`;
      const isKept = await isBuiltOn(current, context);
      if (!isKept) {
        const outlook = isKept === undefined ? "might be" : "would be";
        const problem = `${at}, which differs from the signed ${shortCommitId(oldHash)} and ${outlook} lost`;
        return { ...plan, problem };
      }
      if (!(await provide(oldHash))) {
        const problem = `${at} (expected ${shortCommitId(oldHash)}) and catch-up objects could not be fetched`;
        return { ...plan, problem };
      }
    } else if (oldHash !== ZERO_OBJECT_ID) {
      await provide(oldHash);
    }
    plan.updates.push({ ...refUpdate, oldHash: current ?? ZERO_OBJECT_ID });
  }

  for (const [name, value] of desiredRefs) {
    const there = objectIdOf(server.refs.get(name));
    if (name === refName || there === value) continue;
    if (!(await provide(value))) {
      if (!context.served.has(value)) {
        plan.unpushedRefs.add(name);
        continue;
      }
      const problem = `server is missing ${name} at ${shortCommitId(value)} and objects could not be fetched`;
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

const describePart = ({ refName }: RefUpdate, problem: string) =>
  `accepted ${shortRefName(refName)}, but not everything else (${problem})`;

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
  const waiting = pendingCount > 0 ? ` (${pendingCount} still syncing)` : "";
  return `Pushed to ${successCount}/${countedText(totalCount, "Grasp server")}${waiting}.`;
}
