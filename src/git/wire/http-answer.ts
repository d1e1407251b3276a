import { linkAbortSignal } from "@/lib/abort-signals";
import { readByteStream } from "@/lib/byte-streams";
import { takeEarlyResponse } from "@/lib/early-answers";
import { TooMuchDataError } from "../objects/git-data-error";
import { GitHttpError } from "./git-errors";

const ERROR_BODY_BYTES = 2048;

/** Less than this in the times below is as good as nothing. */
const LEAST_BYTES = 32 * 1024;
/** From then on another server may be asked as well. */
export const SLOW_AFTER_MS = 3_000;
/** Even one that sends all the time may never end. */
const TOO_LONG_MS = 15_000;
/** Without a sign of life, and with nothing else: servers tell that they are still at work. */
const MOST_SILENCE_MS = 20_000;
const MOST_WORK_MS = 60_000;
const LOOK_EVERY_MS = 500;

/** Told of every piece that comes, with the bytes in it that were asked for. */
export type Heard = (bytes: number) => void;

/**
 * Sends a request and has its answer read, but gives up on a server that doesn't get on with it: there may be a healthy
 * one to ask instead. `onSlow` is called while it takes long.
 */
export async function askGitServer<Result>(
  url: string,
  { signal, ...init }: RequestInit,
  read: (response: Response, heard: Heard) => Promise<Result>,
  onSlow?: () => void,
): Promise<Result> {
  const early = takeEarlyResponse(url, init.body);
  const controller = early?.end ?? new AbortController();
  const unlink = linkAbortSignal(controller, signal ?? undefined);
  const start = performance.now();
  let lastSign = start;
  let lastGain = start;
  let bytes = 0;
  const heard = (count: number) => {
    lastSign = performance.now();
    bytes += count;
    if (bytes < LEAST_BYTES) return;
    lastGain = lastSign;
    bytes = 0;
  };
  const watch = setInterval(() => {
    const now = performance.now();
    if (now - lastGain >= SLOW_AFTER_MS || now - start >= TOO_LONG_MS) onSlow?.();
    if (now - lastSign < MOST_SILENCE_MS && now - lastGain < MOST_WORK_MS) return;
    controller.abort(new Error("the git server stopped answering"));
  }, LOOK_EVERY_MS);
  try {
    const response =
      (await early?.response.catch(() => undefined)) ??
      (await fetch(url, { ...init, signal: controller.signal }));
    heard(0);
    return await read(response, heard);
  } finally {
    clearInterval(watch);
    unlink();
    controller.abort(); // a body that nobody read would hold its connection
  }
}

/** Reads the body, but never more than `mostBytes`: no server may fill the page's memory. */
export async function readAnswer(
  response: Response,
  mostBytes: number,
  what: string,
  heard?: Heard,
): Promise<Uint8Array<ArrayBuffer>> {
  if (!response.body) return new Uint8Array();
  const { bytes, isTooLong } = await readByteStream(response.body, mostBytes, heard);
  if (isTooLong) throw new TooMuchDataError(what);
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
