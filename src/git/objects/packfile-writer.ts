/*
 * Builds a whole pack in memory: a 12-byte header, then for each object its type and size followed
 * by its zlib stream, then a SHA-1 over everything before it. Batches are compressed one after
 * another, and the objects keep the order in which they came.
 */
import { joinBytes } from "@/lib/byte-streams";
import { type GitObjectType, type PackableObject, sha1Digest } from "./git-objects";
import { zlibWrap } from "./zlib-streams";

const TYPE_NUMBERS: Record<GitObjectType, number> = { commit: 1, tree: 2, blob: 3, tag: 4 };
const HASH_BYTES = 20;
/** How many objects are compressed at the same time. */
const WRITE_BATCH = 64;

export function writePackObjectHeader(type: number, size: number): Uint8Array<ArrayBuffer> {
  const bytes = [((type & 7) << 4) | (size & 0x0f)];
  // Dividing instead of shifting keeps sizes beyond 32 bits right. Size 16 of type 3 first gives
  // 0x30 with 1 left over, so the top bit is set and 0x01 follows: b0 01.
  for (let rest = Math.floor(size / 0x10); rest > 0; rest = Math.floor(rest / 0x80)) {
    bytes[bytes.length - 1] = (bytes.at(-1) ?? 0) | 0x80;
    bytes.push(rest & 0x7f);
  }
  return Uint8Array.from(bytes);
}

/** Writes each object whole and in order, as a push sends them. */
export async function writePackfile(objects: readonly PackableObject[]): Promise<Uint8Array<ArrayBuffer>> {
  const header = new Uint8Array(12);
  const view = new DataView(header.buffer);
  header.set(new TextEncoder().encode("PACK"));
  view.setUint32(4, 2);
  view.setUint32(8, objects.length);

  const chunks: Uint8Array[] = [header];
  for (let start = 0; start < objects.length; start += WRITE_BATCH) {
    const batch = objects.slice(start, start + WRITE_BATCH);
    const streams = await Promise.all(batch.map((object) => zlibWrap(object.data)));
    batch.forEach((object, i) => {
      chunks.push(writePackObjectHeader(TYPE_NUMBERS[object.type], object.data.length));
      for (const piece of streams[i] ?? []) chunks.push(piece);
    });
  }

  // The checksum's place is kept free, so the pieces are joined only once.
  const pack = joinBytes([...chunks, new Uint8Array(HASH_BYTES)]);
  const end = pack.length - HASH_BYTES;
  pack.set(await sha1Digest(pack.subarray(0, end)), end);
  return pack;
}
