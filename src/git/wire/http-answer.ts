import { linkAbortSignal } from "@/lib/abort-signals";
import { readByteStream } from "@/lib/byte-streams";
import { GitDataError } from "../objects/git-data-error";
import { GitHttpError } from "./git-errors";

const ERROR_BODY_BYTES = 2048;
const MOST_SILENCE_MS = 20_000;

/**
 * Sends a request and has its answer read, but gives up on a server that stays silent: there may be a healthy
 * one to ask instead. `read` tells by `heard` that bytes have come.
 */
export async function askGitServer<Result>(
  url: string,
  { signal, ...init }: RequestInit,
  read: (response: Response, heard: () => void) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const unlink = linkAbortSignal(controller, signal ?? undefined);
  const giveUp = () => controller.abort(new Error("the git server stopped answering"));
  let timer = setTimeout(giveUp, MOST_SILENCE_MS);
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(giveUp, MOST_SILENCE_MS);
  };
  try {
    const response = await fetch(url, { ...init, signal: controller.signal });
    heard();
    return await read(response, heard);
  } finally {
    clearTimeout(timer);
    unlink();
    controller.abort(); // a body that nobody read would hold its connection
  }
}

/** Reads the body, but never more than `mostBytes`: no server may fill the page's memory. */
export async function readAnswer(
  response: Response,
  mostBytes: number,
  what: string,
  heard?: () => void,
): Promise<Uint8Array<ArrayBuffer>> {
  if (!response.body) return new Uint8Array();
  const { bytes, isTooLong } = await readByteStream(response.body, mostBytes, heard);
  if (isTooLong) throw new GitDataError(`${what} is larger than ${Math.round(mostBytes / 1024 ** 2)} MB`);
  return bytes;
}

/** The start of what a server said about its failure, fit to be shown. */
export async function readErrorBody(response: Response): Promise<string | undefined> {
  if (!response.body) return undefined;
  const { bytes } = await readByteStream(response.body, ERROR_BODY_BYTES);
  const text = new TextDecoder()
    .decode(bytes)
    .replace(/[^\P{Cc}\t\n\r]/gu, "") // control characters but tabs and line ends
    .trim();
  if (text === "") return undefined;
  return bytes.length >= ERROR_BODY_BYTES ? `${text}…` : text;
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
