import { throwIfAborted } from "@/lib/abort-signals";
import type { RefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { ZERO_OBJECT_ID } from "../objects/git-objects";
import { gitHttpErrorFromResponse, readAnswer } from "./http-answer";
import { demuxSideBandLines, encodePktLine, FLUSH, splitPktLines } from "./pkt-lines";
import { fetchReceivePackRefs, type HeadersFor } from "./ref-advertisement";

export interface RefUpdate {
  /** What the ref should hold now; `ZERO_OBJECT_ID` when it is to be created. */
  oldHash: string;
  /** `ZERO_OBJECT_ID` deletes the ref. */
  newHash: string;
  refName: RefName;
}

/** The same, whatever the ref holds now. */
type RefValue = Omit<RefUpdate, "oldHash">;

export type RefResult = { refName: string; ok: true } | { refName: string; ok: false; reason: string };

export interface ReceivePackReport {
  unpackOk: boolean;
  /** What followed "unpack ", when the server sent it. */
  unpackStatus?: string;
  refResults: RefResult[];
  serverError?: string;
  /** Empty when no request was needed. */
  rawResponse: string;
}

const MAX_REPORT_BYTES = 4 * 1024 ** 2;

const textEncoder = new TextEncoder();
const textDecoder = new TextDecoder();

/** What stands before the pack in a request. */
export function receivePackCommands(
  updates: readonly RefUpdate[],
  serverCapabilities: readonly string[],
): string {
  const requested = ["report-status", "delete-refs"].filter((name) => serverCapabilities.includes(name));
  const commands = updates.map(({ oldHash, newHash, refName }, i) => {
    const capabilities = i === 0 && requested.length > 0 ? `\0${requested.join(" ")}` : "";
    return encodePktLine(`${oldHash} ${newHash} ${refName}${capabilities}\n`);
  });
  return commands.join("") + FLUSH;
}

export function parseReportStatus(response: string): ReceivePackReport {
  const report: ReceivePackReport = { unpackOk: false, refResults: [], rawResponse: response };
  let lines = splitPktLines(textEncoder.encode(response));
  const first = lines.find((line) => line !== "");
  if (first && first.charCodeAt(0) <= 3) lines = demuxSideBandLines(lines);
  for (const line of lines.map((text) => text.replace(/\n$/, ""))) {
    const [, word, rest = ""] = /^(ERR|unpack|ok|ng) (.*)$/s.exec(line) ?? [];
    if (word === "ERR") {
      report.serverError = rest.trim();
    } else if (word === "unpack") {
      report.unpackStatus = rest;
      report.unpackOk = rest === "ok";
    } else if (word === "ok") {
      report.refResults.push({ refName: rest, ok: true });
    } else if (word === "ng") {
      const [, refName = rest, reason = "unknown error"] = /^(\S*) (.*)$/s.exec(rest) ?? [];
      report.refResults.push({ refName, ok: false, reason });
    }
  }
  return report;
}

/** Pushes to one server: nothing is sent for refs that already are where they should be. */
export async function sendReceivePack(
  cloneUrl: string,
  updates: readonly (RefUpdate | RefValue)[],
  packfile: Blob | Uint8Array<ArrayBuffer>,
  signal?: AbortSignal,
  headersFor?: HeadersFor,
): Promise<ReceivePackReport> {
  throwIfAborted(signal);
  const allOk = (rawResponse: string): ReceivePackReport => ({
    unpackOk: true,
    refResults: updates.map(({ refName }) => ({ refName, ok: true })),
    rawResponse,
  });
  if (updates.length === 0) return allOk("");
  const { refs, capabilities } = await fetchReceivePackRefs(cloneUrl, signal, headersFor);
  throwIfAborted(signal);
  const isInPlace = ({ refName, newHash }: RefValue) =>
    (objectIdOf(refs.get(refName)) ?? ZERO_OBJECT_ID) === newHash;
  const missing = updates
    .filter((update) => !isInPlace(update))
    .map((update) => ({ oldHash: objectIdOf(refs.get(update.refName)) ?? ZERO_OBJECT_ID, ...update }));
  if (missing.length === 0) return allOk("");

  const headers = await headersFor?.(cloneUrl, signal);
  throwIfAborted(signal);
  const requestUrl = `${cloneUrl}/git-receive-pack`;
  // However long it takes: a server is silent while a large pack goes up and while its hooks run.
  const response = await fetch(requestUrl, {
    method: "POST",
    headers: {
      ...headers,
      "Content-Type": "application/x-git-receive-pack-request",
      Accept: "application/x-git-receive-pack-result",
    },
    // Browsers copy bytes for a request on the page's own thread, which takes them seconds. Of a blob they read beside it.
    body: new Blob([receivePackCommands(missing, capabilities), packfile]),
    signal,
  });
  if (!response.ok) throw await gitHttpErrorFromResponse(response, requestUrl, cloneUrl, "push to");
  const text = textDecoder.decode(await readAnswer(response, MAX_REPORT_BYTES, "the server's report"));
  throwIfAborted(signal);
  if (!capabilities.includes("report-status")) return allOk(text);

  const report = parseReportStatus(text);
  const refResults = updates.map((update): RefResult => {
    const { refName } = update;
    if (isInPlace(update)) return { refName, ok: true };
    return (
      report.refResults.find((result) => result.refName === refName) ?? {
        refName,
        ok: false,
        reason: "server omitted this ref from report-status",
      }
    );
  });
  return { ...report, refResults };
}
