import { GitDataError } from "../objects/git-data-error";
import { GitHttpError } from "./git-errors";

const ERROR_BODY_BYTES = 2048;

/** Reads the body up to its end, but never more than `mostBytes`: no server may fill the page's memory. */
export async function readAnswer(
  response: Response,
  mostBytes: number,
  what: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const { chunks, size, isCut } = await readStart(response, mostBytes);
  if (isCut) throw new GitDataError(`${what} is larger than ${Math.round(mostBytes / 1024 ** 2)} MB`);
  return joinBytes(chunks, size);
}

async function readStart(response: Response, mostBytes: number) {
  const chunks: Uint8Array[] = [];
  let size = 0;
  const reader = response.body?.getReader();
  while (reader && size <= mostBytes) {
    const { done, value } = await reader.read();
    if (done) return { chunks, size, isCut: false };
    chunks.push(value);
    size += value.length;
  }
  // Whether the rest can be cancelled makes no difference to what was read.
  reader?.cancel().catch(() => {});
  return { chunks, size, isCut: size > mostBytes };
}

export function joinBytes(chunks: readonly Uint8Array[], size: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(size);
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** The start of what a server said about its failure, fit to be shown. */
export async function readErrorBody(response: Response): Promise<string | undefined> {
  const { chunks, size } = await readStart(response, ERROR_BODY_BYTES - 1);
  const text = new TextDecoder()
    .decode(joinBytes(chunks, size).subarray(0, ERROR_BODY_BYTES))
    .replace(/[^\P{Cc}\t\n\r]/gu, "") // control characters but tabs and line ends
    .trim();
  if (text === "") return undefined;
  return size >= ERROR_BODY_BYTES ? `${text}…` : text;
}

export async function gitHttpErrorFromResponse(
  response: Response,
  requestUrl: string,
  cloneUrl: string,
  verb: "read refs from" | "push to",
): Promise<GitHttpError> {
  const { status, statusText } = response;
  const label = `HTTP ${status}${statusText && ` ${statusText}`}`;
  let message = `Git server returned ${label} while attempting to ${verb} ${cloneUrl}.`;
  if (status === 401 || status === 403) {
    message = `Authorization failed (${label}) while attempting to ${verb} ${cloneUrl}.`;
  } else if (status === 404) {
    message = `Repository not found (${label}) at ${cloneUrl}.`;
  }
  const body = await readErrorBody(response).catch(() => undefined);
  return new GitHttpError(message, status, statusText, requestUrl, body);
}
