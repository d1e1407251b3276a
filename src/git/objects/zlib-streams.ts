import { readPieces } from "@/lib/byte-streams";
import { handBackThread } from "@/lib/hand-back-thread";
import { GitDataError } from "./git-data-error";
import { unshared } from "./git-objects";
import { inflateInto } from "./inflate";

const ZLIB_HEADER_BYTES = 2;
const ADLER_BYTES = 4;
const ADLER_MODULUS = 65521;
/** So many bytes can be summed before the sums must be reduced to stay exact 32-bit numbers. */
const ADLER_RUN = 3800;

/**
 * Inflates the zlib stream that starts inside a larger buffer, in steps, and tells where it ended. The declared size
 * is binding: no stream unfolds into more memory than it announced. Its Adler-32 is skipped, since whoever reads
 * packs checks SHA-1 sums over the same bytes.
 */
export function* inflateZlibAt(
  bytes: Uint8Array,
  offset: number,
  size: number,
): Generator<void, { data: Uint8Array<ArrayBuffer>; end: number }> {
  const method = bytes[offset] ?? 0;
  const flags = bytes[offset + 1] ?? 0;
  const wantsDictionary = (flags & 0x20) !== 0;
  if ((method & 0x0f) !== 8 || (method * 256 + flags) % 31 !== 0 || wantsDictionary) {
    throw new GitDataError("damaged zlib stream: unknown header");
  }
  const data = new Uint8Array(size);
  const end = (yield* inflateInto(data, bytes, offset + ZLIB_HEADER_BYTES)) + ADLER_BYTES;
  if (end > bytes.length) throw new GitDataError("the zlib stream is cut short");
  return { data, end };
}

/** Of bytes that follow others, whose checksum is given. */
export function adler32(bytes: Uint8Array, before = 1): number {
  let a = before % 0x10000;
  let b = Math.floor(before / 0x10000);
  for (let start = 0; start < bytes.length; start += ADLER_RUN) {
    const end = Math.min(start + ADLER_RUN, bytes.length);
    for (let i = start; i < end; i++) {
      a += bytes[i] ?? 0;
      b += a;
    }
    a %= ADLER_MODULUS;
    b %= ADLER_MODULUS;
  }
  return b * 0x10000 + a;
}

/** Browsers compress a piece on the page's own thread, and all of it before anything else. */
const PIECE_BYTES = 256 * 1024;

/** Gives the stream in pieces: what is large is joined once, by whoever needs it whole. */
export async function zlibWrap(data: Uint8Array): Promise<Uint8Array[]> {
  const compression = new CompressionStream("deflate-raw");
  const writer = compression.writable.getWriter();
  let checksum = 1;
  const write = async () => {
    for (let at = 0; at < data.length; at += PIECE_BYTES) {
      if (at > 0) await handBackThread();
      const piece = data.subarray(at, at + PIECE_BYTES);
      checksum = adler32(piece, checksum);
      await writer.write(unshared(piece));
    }
    await writer.close();
  };
  const parts: Uint8Array[] = [Uint8Array.of(0x78, 0x01)];
  const read = readPieces(compression.readable, (piece) => void parts.push(piece));
  await Promise.all([read, write()]);
  const end = new Uint8Array(ADLER_BYTES);
  new DataView(end.buffer).setUint32(0, checksum);
  return [...parts, end];
}
