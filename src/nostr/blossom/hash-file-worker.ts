import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { messageOf } from "@/lib/error-message";
import type { FileHashAnswer } from "./hash-file";

const PIECE = 4 * 1024 * 1024;

async function hash(file: File): Promise<FileHashAnswer> {
  const hasher = sha256.create();
  try {
    for (let start = 0; start < file.size; start += PIECE)
      hasher.update(new Uint8Array(await file.slice(start, start + PIECE).arrayBuffer()));
  } catch (error) {
    return { problem: messageOf(error, "The file can't be read.") };
  }
  return { sha256: bytesToHex(hasher.digest()) };
}

self.onmessage = async ({ data }: MessageEvent<File>) => self.postMessage(await hash(data));
