import { throwIfAborted } from "@/lib/abort-signals";
import { workInSlices } from "@/lib/hand-back-thread";
import { slicesOf } from "@/lib/slices";
import { isFullCommitId } from "../objects/commit-ids";
import { type GitCommit, parseCommitObject } from "../objects/commit-objects";
import {
  type PackContents,
  type PackObject,
  packObjectType,
  parseHistoryInPack,
  parsePackfile,
} from "../objects/packfile-reader";
import { GitStatusError, InvalidObjectIdError, MissingRefError, RefusedRequestError } from "./git-errors";
import { askGitServer, type Heard, readErrorBody } from "./http-answer";
import { type PackReading, readPackAnswer } from "./pack-answer";
import { encodePktLine, FLUSH } from "./pkt-lines";
import type { RequestHeaders } from "./ref-advertisement";

/** How this client introduces itself to git servers. */
const AGENT = "agent=nsa/1.0.0";
/** What the page's memory can take. */
const MAX_PACK_BYTES = 256 * 1024 ** 2;
/** Commits and trees of the largest repositories take less. */
const MAX_FILELESS_BYTES = 64 * 1024 ** 2;

/** What one request to one server needs beside its question. */
export interface UploadPackServer {
  /** The clone URL, or its proxy form. */
  url: string;
  capabilities: readonly string[];
  headers?: RequestHeaders;
  /** Called while an answer takes long. */
  onSlow?: (() => void) | undefined;
}

/** The capabilities to ask for; raises when the server lacks one that this client can't do without. */
export function negotiateCapabilities(offered: readonly string[]): string[] {
  const requested = ["ofs-delta", "no-progress"].filter((name) => offered.includes(name));
  const required = ["multi_ack_detailed", "side-band-64k"];
  for (const name of [...required, "shallow", "object-format=sha1"]) {
    if (!offered.includes(name)) throw new Error(`git server missing required capability: ${name}`);
  }
  return [...requested, ...required];
}

/** Trees down to a depth, where 1 is the root's own entries. The fourth lets the root's small files through. */
export type ObjectFilter =
  "tree:0" | "tree:1" | `combine:tree:${number}+blob:none` | "combine:tree:2+blob:limit=32k" | "blob:none";

interface WantOptions {
  depth?: number | undefined;
  filter?: ObjectFilter | undefined;
  /** Ids of commits that are here already. */
  have?: readonly string[];
}

export function buildWantRequest(
  ids: readonly string[],
  capabilities: readonly string[],
  { depth, filter, have = [] }: WantOptions = {},
): string {
  if (ids.length === 0) throw new Error("at least one object is required");
  for (const id of [...ids, ...have]) if (!isFullCommitId(id)) throw new InvalidObjectIdError(id);
  return [
    ...ids.map((id, i) =>
      encodePktLine(i === 0 ? `want ${id} ${[...capabilities, AGENT].join(" ")}\n` : `want ${id}\n`),
    ),
    depth === undefined ? "" : encodePktLine(`deepen ${depth}\n`),
    filter === undefined ? "" : encodePktLine(`filter ${filter}\n`),
    FLUSH,
    ...have.map((id) => encodePktLine(`have ${id}\n`)),
    encodePktLine("done\n"),
  ].join("");
}

interface PackLimits extends Partial<Pick<PackReading, "mostBytes" | "onBeginning">> {
  /** Only the commits and tags, which come first, are read. */
  historyOnly?: boolean;
}

/** Asks for objects and reads the pack that comes back. */
export async function postUploadPack(
  { url, headers, onSlow }: UploadPackServer,
  body: string,
  signal?: AbortSignal,
  { mostBytes = MAX_PACK_BYTES, historyOnly = false, onBeginning }: PackLimits = {},
): Promise<PackContents["objects"]> {
  const init: RequestInit = {
    method: "POST",
    headers: {
      ...headers,
      "Content-Type": "application/x-git-upload-pack-request",
      Accept: "application/x-git-upload-pack-result",
    },
    body,
    signal,
  };
  let history: PackContents["objects"] | undefined;
  const hasHistory = async (beginning: Uint8Array) => {
    history = await parseHistoryInPack(beginning, signal, mostBytes);
    return history !== undefined;
  };
  const read = async (response: Response, heard: Heard) => {
    const { status, statusText } = response;
    if (status === 200) {
      const isEnough = historyOnly ? hasHistory : undefined;
      return readPackAnswer(response, heard, { mostBytes, onBeginning, isEnough });
    }
    const reason = (await readErrorBody(response)) ?? statusText;
    const isRefused = status === 401 || status === 403;
    const message = isRefused
      ? `HTTP ${status} from git-upload-pack: ${statusText}`
      : `failed to call git-upload-pack: ${reason}`;
    throw new GitStatusError(message, status, statusText);
  };
  const pack = await askGitServer(`${url}/git-upload-pack`, init, read, onSlow);
  return history ?? (await parsePackfile(pack, signal, mostBytes)).objects;
}

/** Asks for objects and, within the depth, for all that they lead to and the filter lets through. */
async function requestObjects(
  server: UploadPackServer,
  ids: readonly string[],
  { filter, ...options }: WantOptions,
  signal: AbortSignal | undefined,
  limits: PackLimits,
): Promise<PackContents["objects"]> {
  throwIfAborted(signal);
  const capabilities = negotiateCapabilities(server.capabilities);
  const request = buildWantRequest(ids, filter ? [...capabilities, "filter"] : capabilities, {
    ...options,
    filter,
  });
  const objects = await postUploadPack(server, request, signal, limits);
  throwIfAborted(signal);
  return objects;
}

/** So many refusals are enough to leave the rest to another server. */
const MOST_REFUSALS = 16;

/**
 * Reads those objects that the server has: one that is missing fails the request for all, so it is narrowed down. What
 * `listRefs` gives, the server says to have: that comes apart from the others first.
 */
export async function findAmong<Found>(
  ids: readonly string[],
  fetchAll: (ids: readonly string[]) => Promise<readonly Found[]>,
  listRefs: () => readonly string[] = () => [],
): Promise<Found[]> {
  const found: Found[] = [];
  let refusals = 0;
  const read = async (some: readonly string[]): Promise<void> => {
    if (refusals >= MOST_REFUSALS || some.length === 0) return;
    try {
      found.push(...(await fetchAll(some)));
    } catch (failure) {
      if (!(failure instanceof MissingRefError)) throw failure;
      refusals++;
      if (some.length === 1) return;
      await Promise.all(partsOf(some).map(read));
    }
  };
  const partsOf = (some: readonly string[]) => {
    const listed = some === ids ? new Set(listRefs()) : undefined;
    const there = some.filter((id) => listed?.has(id));
    if (there.length > 0 && there.length < some.length) return [there, some.filter((id) => !listed?.has(id))];
    return slicesOf(some, Math.ceil(some.length / 2));
  };
  await read(ids);
  return found;
}

const withoutTrees = ({ capabilities }: UploadPackServer): ObjectFilter | undefined =>
  capabilities.includes("filter") ? "tree:0" : undefined;

/** The objects named by `ids`, whatever else the answer holds. */
export async function fetchObjects(
  server: UploadPackServer,
  ids: readonly string[],
  signal?: AbortSignal,
): Promise<PackObject[]> {
  // What is asked for by id passes every filter; a commit would bring a whole snapshot along.
  const want = { depth: 1, filter: withoutTrees(server) };
  const objects = await requestObjects(server, ids, want, signal, { mostBytes: MAX_PACK_BYTES });
  return ids.flatMap((id) => objects.get(id) ?? []);
}

/**
 * Commits and annotated tags alone: those at most `depth` steps from one of the ids, which are the first step. A server
 * that can't leave out their files is left once it begins to send these.
 */
export async function fetchHistory(
  server: UploadPackServer,
  ids: readonly string[],
  depth: number,
  signal?: AbortSignal,
): Promise<PackContents["objects"]> {
  const filter = withoutTrees(server);
  const limits = { mostBytes: MAX_FILELESS_BYTES, historyOnly: !filter };
  return requestObjects(server, ids, { depth, filter }, signal, limits);
}

/** Commits, or how many there are when these are more than were to be read. */
export type CommitsOrCount = readonly GitCommit[] | number;

class TooManyCommits extends Error {
  constructor(readonly count: number) {
    super(`${count} commits are too many`);
  }
}

/**
 * All commits that the tips lead to and the others don't: git itself works that out. Fails on a server that lacks one of
 * the others, and would send what they lead to as well.
 */
export async function fetchCommitsBeyond(
  server: UploadPackServer,
  tips: readonly string[],
  others: readonly string[],
  mostCommits: number,
  signal?: AbortSignal,
): Promise<CommitsOrCount> {
  const filter = withoutTrees(server);
  const onBeginning: PackReading["onBeginning"] = ({ count, common }) => {
    if (!others.every((id) => common.has(id))) throw new RefusedRequestError("unknown commits");
    // Where files can't be left out, they are counted too.
    if (filter && count > mostCommits) throw new TooManyCommits(count);
  };
  const limits = { mostBytes: MAX_FILELESS_BYTES, historyOnly: !filter, onBeginning };
  try {
    const objects = await requestObjects(server, tips, { filter, have: others }, signal, limits);
    const commits = await workInSlices(readCommitsIn(objects), signal);
    return commits.length > mostCommits ? commits.length : commits;
  } catch (failure) {
    if (failure instanceof TooManyCommits) return failure.count;
    throw failure;
  }
}

function* readCommitsIn(objects: PackContents["objects"]): Generator<void, GitCommit[]> {
  const commits: GitCommit[] = [];
  for (const object of objects.values()) {
    if (packObjectType(object) === "commit") commits.push(parseCommitObject(object.data, object.hash));
    yield;
  }
  return commits;
}

export interface CommitsWithTrees {
  commits: readonly GitCommit[];
  objects: PackContents["objects"];
}

export interface CommitPart extends Pick<WantOptions, "depth" | "filter"> {
  /** Fails when the answer takes more, taken out of its pack. */
  mostBytes?: number;
}

/** Commits with the trees that the filter lets through; without one, with all their files too. */
export async function fetchCommitsWithTrees(
  server: UploadPackServer,
  ids: readonly string[],
  { depth = 1, filter, mostBytes = filter ? MAX_FILELESS_BYTES : MAX_PACK_BYTES }: CommitPart,
  signal?: AbortSignal,
): Promise<CommitsWithTrees> {
  const objects = await requestObjects(server, ids, { depth, filter }, signal, { mostBytes });
  return { commits: commitsIn(objects), objects };
}

export function commitsIn(objects: PackContents["objects"]): GitCommit[] {
  return [...objects.values()]
    .filter((object) => packObjectType(object) === "commit")
    .map(({ data, hash }) => parseCommitObject(data, hash));
}
