import { readPieces } from "@/lib/byte-streams";
import { handBackThread } from "@/lib/hand-back-thread";
import { GitDataError } from "./git-data-error";
import { unshared } from "./git-objects";
import { inflateInto } from "./inflate";

const ZLIB_HEADER_BYTES = 2;
const ADLER_BYTES = 4;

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

/** Browsers compress a piece on the page's own thread, and all of it before anything else. */
const PIECE_BYTES = 256 * 1024;

/** Gives the stream in pieces: what is large is joined once, by whoever needs it whole. */
export async function zlibWrap(data: Uint8Array): Promise<Uint8Array[]> {
  const compression = new CompressionStream("deflate");
  const writer = compression.writable.getWriter();
  const write = async () => {
    for (let at = 0; at < data.length; at += PIECE_BYTES) {
      if (at > 0) await handBackThread();
      await writer.write(unshared(data.subarray(at, at + PIECE_BYTES)));
    }
    await writer.close();
  };
  const parts: Uint8Array[] = [];
  const read = readPieces(compression.readable, (piece) => void parts.push(piece));
  await Promise.all([read, write()]);
  return parts;
}
