import { sha1 } from "@noble/hashes/legacy.js";
import { bytesToHex } from "@noble/hashes/utils.js";

/** Stands for the absence of an object: the old value of a ref that is created, the new one of a deleted ref. */
export const ZERO_OBJECT_ID = "0".repeat(40);

export const GIT_OBJECT_TYPES = ["commit", "tree", "blob", "tag"] as const;
export type GitObjectType = (typeof GIT_OBJECT_TYPES)[number];

/** An object ready to be written into a packfile: its bytes without git's own header, and its id. */
export interface PackableObject {
  type: GitObjectType;
  data: Uint8Array;
  hash: string;
}

/** Platform calls refuse memory shared between threads. Nothing in this product shares any. */
export function unshared(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return bytes as Uint8Array<ArrayBuffer>;
}

const textEncoder = new TextEncoder();

/** The bytes that git hashes: type, length and a zero byte in front of the data. */
function gitObjectBytes(type: GitObjectType, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const header = textEncoder.encode(`${type} ${data.length}\0`);
  const bytes = new Uint8Array(header.length + data.length);
  bytes.set(header);
  bytes.set(data, header.length);
  return bytes;
}

/** Holds header and data of small objects side by side, so that they are hashed in one go. */
const scratch = new Uint8Array(16 * 1024);

const BYTES_PER_STEP = 1024 ** 2;

/**
 * The id of an object, in steps. Thousands of small objects are hashed while a pack is read, and the platform's
 * digest would cost a turn of the event loop for each of them.
 */
export function* gitObjectId(type: GitObjectType, data: Uint8Array): Generator<void, string> {
  const header = `${type} ${data.length}\0`;
  for (let i = 0; i < header.length; i++) scratch[i] = header.charCodeAt(i);
  const size = header.length + data.length;
  if (size > scratch.length) {
    const digest = sha1.create().update(scratch.subarray(0, header.length));
    for (let at = 0; at < data.length; at += BYTES_PER_STEP) {
      if (at > 0) yield;
      digest.update(data.subarray(at, at + BYTES_PER_STEP));
    }
    return bytesToHex(digest.digest());
  }
  scratch.set(data, header.length);
  return bytesToHex(sha1(scratch.subarray(0, size)));
}

/** From this size on the platform's digest, which works beside the page's own thread, is worth its wait. */
const PLATFORM_DIGEST_BYTES = 16 * 1024;

export async function sha1Digest(bytes: Uint8Array): Promise<Uint8Array> {
  // Pages served over plain HTTP have no `subtle`.
  if (bytes.length >= PLATFORM_DIGEST_BYTES && globalThis.crypto?.subtle) {
    return new Uint8Array(await crypto.subtle.digest("SHA-1", unshared(bytes)));
  }
  return sha1(bytes);
}

async function sha1Hex(bytes: Uint8Array): Promise<string> {
  return bytesToHex(await sha1Digest(bytes));
}

export async function makePackableObject(type: GitObjectType, data: Uint8Array): Promise<PackableObject> {
  return { type, data, hash: await sha1Hex(gitObjectBytes(type, data)) };
}

export function makeBlobObject(data: Uint8Array): Promise<PackableObject> {
  return makePackableObject("blob", data);
}

export function hashGitBlob(data: Uint8Array): Promise<string> {
  return sha1Hex(gitObjectBytes("blob", data));
}
