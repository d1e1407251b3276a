import { throwIfAborted } from "@/lib/abort-signals";
import { isRefName, type RefName, tagName, tagRef } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { isFullCommitId } from "../objects/commit-ids";
import { GitDataError } from "../objects/git-data-error";
import { GitFetchError, GitNaturalHttpError } from "./git-errors";
import { askGitServer, gitHttpErrorFromResponse, type Heard, readAnswer } from "./http-answer";
import { readPktLineLength } from "./pkt-lines";

/** What a server has under a name, or says it has. */
export interface ServerRef {
  /** For an annotated tag the commit that it tags: the server's word, until somebody has read the tag. */
  commitId: string;
  /** The annotated tag itself. */
  tagId?: string;
}

/** What a server says it has. */
export interface InfoRefs {
  /** By full name, in the server's order. */
  refs: ReadonlyMap<RefName, ServerRef>;
  capabilities: readonly string[];
  /** The targets of symbolic refs, such as "refs/heads/main" for "HEAD". */
  symrefs: ReadonlyMap<RefName, RefName>;
  /** Where the server sent on whoever asked for them: browsers would lose a request for objects on that way. */
  movedTo?: string | undefined;
  /** It has only the newest part of the history. */
  isShallow?: boolean;
}

/** All that refs stand for: commits, and the annotated tags that name them. */
export function objectIdsOf(refs: InfoRefs["refs"]): string[] {
  return [...refs.values()].flatMap(({ commitId, tagId }) =>
    tagId === undefined ? commitId : [tagId, commitId],
  );
}

export type RequestHeaders = Readonly<Record<string, string>>;
/** Gives the extra headers of a request to a clone URL, such as its authorization. */
export type HeadersFor = (cloneUrl: string, signal?: AbortSignal) => Promise<RequestHeaders | undefined>;

/** Room for some 400,000 refs. */
const MAX_ADVERTISEMENT_BYTES = 32 * 1024 ** 2;

const REFS_REQUEST = "/info/refs?service=git-upload-pack";

const textDecoder = new TextDecoder();

/** The lines of an advertisement; none at all when the answer isn't one. */
function* readLines(bytes: Uint8Array): Generator<string, void> {
  const start = textDecoder.decode(bytes.subarray(0, 4));
  if (!/^[0-9a-f]{4}$/i.test(start) || Number.parseInt(start, 16) > bytes.length) return;
  let at = 0;
  let endsWithFlush = false;
  while (at < bytes.length) {
    const length = readPktLineLength(bytes, at);
    endsWithFlush = length === 0;
    if (length === 0) {
      at += 4;
      continue;
    }
    if (length < 4 || at + length > bytes.length) throw new GitDataError("the list of refs is cut short");
    yield textDecoder.decode(bytes.subarray(at + 4, at + length));
    at += length;
  }
  if (!endsWithFlush) throw new GitDataError("the list of refs is cut short");
}

/** Git's mark for the line with what an annotated tag points at. */
const PEELED = "^{}";

/** Undefined when the answer doesn't come from git. */
export function parseRefAdvertisement(bytes: Uint8Array): InfoRefs | undefined {
  const refs = new Map<RefName, ServerRef>();
  const symrefs = new Map<RefName, RefName>();
  let capabilities: string[] = [];
  let isFromGit = false;
  let isShallow = false;
  for (const line of readLines(bytes)) {
    const idEnd = line.indexOf(" ");
    isFromGit ||= line.startsWith("# service=");
    if (line.startsWith("# service=") || idEnd < 0) continue;
    isShallow ||= line.startsWith("shallow "); // and the commit where it ends
    const [text = "", offered] = line.slice(idEnd + 1).split("\0");
    if (offered !== undefined) capabilities = offered.split(/\s+/).filter((token) => token !== "");
    const name = text.trim();
    const id = line.slice(0, idEnd).toLowerCase();
    if (!isFullCommitId(id)) continue;
    isFromGit = true;
    if (!name.endsWith(PEELED)) {
      if (isRefName(name)) refs.set(name, { commitId: id });
      continue;
    }
    // Only tags point at something else: for a branch, such a line would pass another commit off as its own.
    const tag = tagName(name.slice(0, -PEELED.length));
    const tagId = tag === undefined ? undefined : objectIdOf(refs.get(tagRef(tag)));
    if (tag !== undefined && tagId !== undefined && tagId !== id)
      refs.set(tagRef(tag), { commitId: id, tagId });
  }
  if (capabilities.includes("object-format=sha256")) {
    throw new GitFetchError("The repository names its objects in a way that can't be read", "packfile-error");
  }
  for (const capability of capabilities) {
    const [, name = "", target = ""] = /^symref=([^:]+):(.+)$/.exec(capability) ?? [];
    if (isRefName(name) && isRefName(target)) symrefs.set(name, target);
  }
  if (!isFromGit && capabilities.length === 0) return undefined;
  return { refs, capabilities, symrefs, ...(isShallow && { isShallow }) };
}

export async function fetchUploadPackRefs(
  cloneUrl: string,
  headers?: RequestHeaders,
  signal?: AbortSignal,
  onSlow?: () => void,
): Promise<InfoRefs | undefined> {
  throwIfAborted(signal);
  const init: RequestInit = { headers, signal, cache: "no-store" };
  const read = async (response: Response, heard: Heard): Promise<InfoRefs | undefined> => {
    const { ok, status, statusText, redirected, url } = response;
    if (!ok) throw new GitNaturalHttpError(status, statusText);
    const info = parseRefAdvertisement(
      await readAnswer(response, MAX_ADVERTISEMENT_BYTES, "the list of refs", heard),
    );
    const isMoved = redirected && url.endsWith(REFS_REQUEST);
    return info && isMoved ? { ...info, movedTo: url.slice(0, -REFS_REQUEST.length) } : info;
  };
  const info = await askGitServer(cloneUrl + REFS_REQUEST, init, read, onSlow);
  throwIfAborted(signal);
  return info;
}

export async function fetchReceivePackRefs(
  cloneUrl: string,
  signal?: AbortSignal,
  headersFor?: HeadersFor,
): Promise<InfoRefs> {
  throwIfAborted(signal);
  const headers = await headersFor?.(cloneUrl, signal);
  throwIfAborted(signal);
  const requestUrl = `${cloneUrl}/info/refs?service=git-receive-pack`;
  const init: RequestInit = {
    headers: { ...headers, Accept: "application/x-git-receive-pack-advertisement" },
    signal,
    cache: "no-store",
  };
  const bytes = await askGitServer(requestUrl, init, async (response, heard) => {
    if (!response.ok) throw await gitHttpErrorFromResponse(response, requestUrl, cloneUrl, "read refs from");
    return readAnswer(response, MAX_ADVERTISEMENT_BYTES, "the list of refs", heard);
  });
  throwIfAborted(signal);
  const advertisement = parseRefAdvertisement(bytes);
  if (!advertisement) {
    throw new Error(
      `No git data returned from ${requestUrl}. The server may not support git-receive-pack or returned a non-git response.`,
    );
  }
  return advertisement;
}
