import { throwIfAborted } from "@/lib/abort-signals";
import { isFullCommitId } from "../objects/commit-ids";
import { type GitCommit, parseCommitObject } from "../objects/commit-objects";
import { GitDataError } from "../objects/git-data-error";
import {
  type PackContents,
  type PackObject,
  packObjectType,
  parsePackfile,
} from "../objects/packfile-reader";
import { GitStatusError, InvalidObjectIdError, MissingRefError } from "./git-errors";
import { askGitServer, readAnswer, readErrorBody } from "./http-answer";
import { DATA_BAND, ERROR_BAND, encodePktLine, FLUSH, PROGRESS_BAND, readPktLineLength } from "./pkt-lines";
import type { RequestHeaders } from "./ref-advertisement";

/** How this client introduces itself to git servers. */
const AGENT = "agent=nsa/1.0.0";
const MAX_PACK_BYTES = 512 * 1024 ** 2;

const textDecoder = new TextDecoder();

/** What one request to one server needs beside its question. */
export interface UploadPackServer {
  /** The clone URL, or its proxy form. */
  url: string;
  capabilities: readonly string[];
  headers?: RequestHeaders;
  /** Called as soon as the server begins to answer. */
  onResponse?: () => void;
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

function negotiateFilter(offered: readonly string[]): string[] {
  const capabilities = negotiateCapabilities(offered);
  if (!offered.includes("filter")) throw new Error("git server does not support filter capability");
  return [...capabilities, "filter"];
}

export type ObjectFilter = "tree:0" | "blob:none";

export interface WantOptions {
  depth?: number;
  filter?: ObjectFilter;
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

/** Asks for objects and reads the pack that comes back. */
export async function postUploadPack(
  { url, headers, onResponse }: UploadPackServer,
  body: string,
  signal?: AbortSignal,
): Promise<PackContents> {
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
  const answer = await askGitServer(`${url}/git-upload-pack`, init, async (response, heard) => {
    onResponse?.();
    const { status, statusText } = response;
    if (status === 200) return readAnswer(response, MAX_PACK_BYTES, "the answer", heard);
    const reason = (await readErrorBody(response)) ?? statusText;
    const isRefused = status === 401 || status === 403;
    const message = isRefused
      ? `HTTP ${status} from git-upload-pack: ${statusText}`
      : `failed to call git-upload-pack: ${reason}`;
    throw new GitStatusError(message, status, statusText);
  });
  if (answer.length === 0) throw new GitDataError("empty response");
  return parsePackfile(extractPack(answer), signal);
}

/**
 * Moves the pack out of the lines that carry it to the start of the same memory. The lines of the negotiation
 * before it say nothing new.
 */
function extractPack(answer: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  let packSize = 0;
  let inPack = false;
  let at = 0;
  while (at < answer.length) {
    const length = readPktLineLength(answer, at);
    if (length === 0) {
      if (inPack) break;
      at += FLUSH.length;
      continue;
    }
    if (length < (inPack ? 5 : 4) || at + length > answer.length) {
      throw new GitDataError(`invalid ${inPack ? "side-band " : ""}pkt-line at offset ${at}`);
    }
    const payload = answer.subarray(at + 4, at + length);
    const band = payload[0] ?? 0;
    inPack ||= band === DATA_BAND || band === PROGRESS_BAND || band === ERROR_BAND;
    if (!inPack) {
      raiseRefusal(textDecoder.decode(payload));
    } else if (band === DATA_BAND) {
      answer.copyWithin(packSize, at + 5, at + length);
      packSize += payload.length - 1;
    } else if (band === ERROR_BAND) {
      throw new Error(textDecoder.decode(payload.subarray(1)).trim());
    }
    at += length;
  }
  return answer.subarray(0, packSize);
}

function raiseRefusal(line: string): void {
  if (line.startsWith("ERR upload-pack: not our ref")) throw new MissingRefError();
  if (line.startsWith("ERR ")) throw new Error(line.trim());
}

/** The objects among `ids` that the server has, whatever else its answer holds. */
export async function fetchObjects(
  server: UploadPackServer,
  ids: readonly string[],
  signal?: AbortSignal,
): Promise<Map<string, PackObject>> {
  const found = new Map<string, PackObject>();
  if (signal?.aborted || ids.length === 0) return found;
  // A tag would bring the whole snapshot it names along; what is asked for by id passes every filter.
  const canFilter = server.capabilities.includes("filter");
  const capabilities = canFilter
    ? negotiateFilter(server.capabilities)
    : negotiateCapabilities(server.capabilities);
  const request = buildWantRequest(ids, capabilities, { depth: 1, filter: canFilter ? "tree:0" : undefined });
  const { objects } = await postUploadPack(server, request, signal);
  if (signal?.aborted) return found;
  for (const id of ids) {
    const object = objects.get(id);
    if (object) found.set(id, object);
  }
  return found;
}

export async function fetchSingleObject(
  server: UploadPackServer,
  id: string,
  signal?: AbortSignal,
): Promise<PackObject | undefined> {
  return (await fetchObjects(server, [id], signal)).get(id);
}

/** Commits alone: those at most `depth` steps from one of the tips, the tips counted as the first step. */
export async function fetchCommitsFiltered(
  server: UploadPackServer,
  tips: readonly string[],
  depth: number,
  signal?: AbortSignal,
): Promise<GitCommit[]> {
  if (signal?.aborted) return [];
  const request = buildWantRequest(tips, negotiateFilter(server.capabilities), { depth, filter: "tree:0" });
  const { objects } = await postUploadPack(server, request, signal);
  if (signal?.aborted) return [];
  return [...objects.values()]
    .filter((object) => packObjectType(object) === "commit")
    .map(({ data, hash }) => parseCommitObject(data, hash));
}

export interface CommitTreeObjects {
  rootTreeHash: string;
  objects: ReadonlyMap<string, PackObject>;
}

/** A commit and all its trees; without file contents, if the server can leave them out. */
export async function fetchCommitTreeObjects(
  server: UploadPackServer,
  id: string,
  signal?: AbortSignal,
): Promise<CommitTreeObjects & { commit: GitCommit }> {
  throwIfAborted(signal);
  const request = server.capabilities.includes("filter")
    ? buildWantRequest([id], negotiateFilter(server.capabilities), { depth: 1, filter: "blob:none" })
    : buildWantRequest([id], negotiateCapabilities(server.capabilities), { depth: 1 });
  const { objects } = await postUploadPack(server, request, signal);
  throwIfAborted(signal);
  const object = objects.get(id);
  if (!object || packObjectType(object) !== "commit") throw new Error(`commit object not found: ${id}`);
  const commit = parseCommitObject(object.data, id);
  if (!objects.has(commit.tree)) throw new Error("root tree object not found");
  return { commit, rootTreeHash: commit.tree, objects };
}
