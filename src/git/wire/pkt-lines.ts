import { GitDataError } from "../objects/git-data-error";

const LENGTH_DIGITS = 4;
const LENGTH_PATTERN = /^[0-9a-f]{4}$/i;
export const FLUSH = "0000";
export const DATA_BAND = 1;
export const PROGRESS_BAND = 2;
export const ERROR_BAND = 3;

const textEncoder = new TextEncoder();
const textDecoder = new TextDecoder();

/** The length that a line states for itself, its four digits included; 0 for a flush. */
export function readPktLineLength(bytes: Uint8Array, offset: number): number {
  if (offset + LENGTH_DIGITS > bytes.length) throw new GitDataError("truncated pkt-line length");
  const digits = String.fromCharCode(...bytes.subarray(offset, offset + LENGTH_DIGITS));
  if (!LENGTH_PATTERN.test(digits)) {
    throw new GitDataError(`invalid pkt-line length at offset ${offset}`);
  }
  return Number.parseInt(digits, 16);
}

/** Lengths count the bytes that are sent, not the characters. */
export function encodePktLine(payload: string): string {
  if (payload === "") return FLUSH;
  const length = textEncoder.encode(payload).length + LENGTH_DIGITS;
  return length.toString(16).padStart(LENGTH_DIGITS, "0") + payload;
}

/** The payloads of all lines up to the first that is none; a flush gives an empty one. */
export function splitPktLines(bytes: Uint8Array): string[] {
  const payloads: string[] = [];
  let at = 0;
  while (at + LENGTH_DIGITS <= bytes.length) {
    const digits = String.fromCharCode(...bytes.subarray(at, at + LENGTH_DIGITS));
    const length = LENGTH_PATTERN.test(digits) ? Number.parseInt(digits, 16) : -1;
    if (length !== 0 && length < LENGTH_DIGITS) break;
    payloads.push(textDecoder.decode(bytes.subarray(at + LENGTH_DIGITS, at + length)));
    at += length || LENGTH_DIGITS;
  }
  return payloads;
}

/** Takes the band off each payload: data stays, progress goes, the server's own error is raised. */
export function demuxSideBandLines(payloads: readonly string[]): string[] {
  return payloads.flatMap((payload) => {
    const band = payload.charCodeAt(0);
    if (band === PROGRESS_BAND) return [];
    if (band === ERROR_BAND) throw new Error(`git server error: ${payload.slice(1).trim()}`);
    return band === DATA_BAND ? payload.slice(1) : payload;
  });
}
