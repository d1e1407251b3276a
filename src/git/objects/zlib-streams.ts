import { joinBytes, readByteStream } from "@/lib/byte-streams";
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

export function adler32(bytes: Uint8Array): number {
  let a = 1;
  let b = 0;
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

export async function zlibWrap(data: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const compression = new CompressionStream("deflate-raw");
  const writer = compression.writable.getWriter();
  const [{ bytes }] = await Promise.all([
    readByteStream(compression.readable),
    writer.write(unshared(data)),
    writer.close(),
  ]);
  const checksum = new Uint8Array(ADLER_BYTES);
  new DataView(checksum.buffer).setUint32(0, adler32(data));
  return joinBytes([Uint8Array.of(0x78, 0x01), bytes, checksum]);
}
