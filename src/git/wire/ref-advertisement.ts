import { throwIfAborted } from "@/lib/abort-signals";
import { isFullCommitId } from "../objects/commit-ids";
import { GitDataError } from "../objects/git-data-error";
import { ZERO_OBJECT_ID } from "../objects/git-objects";
import { GitFetchError, GitNaturalHttpError } from "./git-errors";
import { askGitServer, gitHttpErrorFromResponse, type Heard, readAnswer } from "./http-answer";
import { readPktLineLength } from "./pkt-lines";

/** What a server says it has. */
export interface InfoRefs {
  /**
   * Object ids by ref name, in the server's order. An annotated tag has a second entry, its name followed by
   * "^{}", with the commit that it tags: the server's word, until somebody has read the tag.
   */
  refs: ReadonlyMap<string, string>;
  capabilities: readonly string[];
  /** The targets of symbolic refs, such as "refs/heads/main" for "HEAD". */
  symrefs: ReadonlyMap<string, string>;
  /** Where the server sent on whoever asked for them: browsers would lose a request for objects on that way. */
  movedTo?: string | undefined;
}

/** Git's mark for what an annotated tag points at. */
export const PEELED = "^{}";

/** The object that a ref stands for: for an annotated tag, what it tags. */
export function peeledRef(refs: InfoRefs["refs"], name: string): string | undefined {
  return refs.get(name + PEELED) ?? refs.get(name);
}

const commitTables = new WeakMap<InfoRefs, ReadonlyMap<string, string>>();

/** What every ref stands for, by its name. Made once: old repositories have thousands of tags. */
export function peeledRefs(infoRefs: InfoRefs): ReadonlyMap<string, string> {
  const known = commitTables.get(infoRefs);
  if (known) return known;
  const table = new Map<string, string>();
  for (const name of infoRefs.refs.keys()) {
    const commitId = name.endsWith(PEELED) ? undefined : peeledRef(infoRefs.refs, name);
    if (commitId !== undefined) table.set(name, commitId);
  }
  commitTables.set(infoRefs, table);
  return table;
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

/** What git names in place of refs when it has none, to have a line for its capabilities. */
const NO_REFS = "capabilities^{}";

const isPlainRef = (name: string) => name !== "" && !name.endsWith(PEELED);

/** Only tags point at something else: for a branch, such a line would pass another commit off as its own. */
function isPeeledTag(name: string, refs: InfoRefs["refs"]): boolean {
  const tag = name.slice(0, -PEELED.length);
  return tag.startsWith("refs/tags/") && isPlainRef(tag) && refs.has(tag);
}

export function parseRefAdvertisement(bytes: Uint8Array): InfoRefs {
  const refs = new Map<string, string>();
  const symrefs = new Map<string, string>();
  let capabilities: string[] = [];
  let isFromGit = false;
  for (const line of readLines(bytes)) {
    const idEnd = line.indexOf(" ");
    isFromGit ||= line.startsWith("# service=");
    if (line.startsWith("# service=") || idEnd < 0) continue;
    const [text = "", offered] = line.slice(idEnd + 1).split("\0");
    if (offered !== undefined) capabilities = offered.split(/\s+/).filter((token) => token !== "");
    const name = text.trim();
    const id = line.slice(0, idEnd).toLowerCase();
    if (!isFullCommitId(id)) continue; // such as the commits where a shallow copy ends
    if (name === NO_REFS || isPlainRef(name) || isPeeledTag(name, refs)) refs.set(name, id);
  }
  if (capabilities.includes("object-format=sha256")) {
    throw new GitFetchError("The repository names its objects in a way that can't be read", "packfile-error");
  }
  // Many versions of git leave that line out for an empty repository, and would look like no git server at all.
  if (isFromGit && refs.size === 0) refs.set(NO_REFS, ZERO_OBJECT_ID);
  for (const capability of capabilities) {
    const symref = /^symref=([^:]+):(.+)$/.exec(capability);
    if (symref?.[1] && symref[2]) symrefs.set(symref[1], symref[2]);
  }
  return { refs, capabilities, symrefs };
}

export async function fetchUploadPackRefs(
  cloneUrl: string,
  headers?: RequestHeaders,
  signal?: AbortSignal,
  onSlow?: () => void,
): Promise<InfoRefs> {
  throwIfAborted(signal);
  const init: RequestInit = { headers, signal, cache: "no-store" };
  const read = async (response: Response, heard: Heard): Promise<InfoRefs> => {
    const { ok, status, statusText, redirected, url } = response;
    if (!ok) throw new GitNaturalHttpError(status, statusText);
    const info = parseRefAdvertisement(
      await readAnswer(response, MAX_ADVERTISEMENT_BYTES, "the list of refs", heard),
    );
    const isMoved = redirected && url.endsWith(REFS_REQUEST);
    return isMoved ? { ...info, movedTo: url.slice(0, -REFS_REQUEST.length) } : info;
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
  if (advertisement.refs.size === 0 && advertisement.capabilities.length === 0) {
    throw new Error(
      `No git data returned from ${requestUrl}. The server may not support git-receive-pack or returned a non-git response.`,
    );
  }
  return advertisement;
}
