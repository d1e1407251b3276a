export function joinBytes(chunks: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 0));
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** Hands over the pieces of a stream as they come, until it ends or `take` says that this was enough. */
export async function readPieces(
  stream: ReadableStream<Uint8Array>,
  take: (piece: Uint8Array) => "enough" | undefined | Promise<"enough" | undefined>,
): Promise<void> {
  const reader = stream.getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done || (await take(value)) === "enough") return;
    }
  } finally {
    reader.cancel().catch(() => {}); // what was read stands, whatever becomes of the rest
  }
}

/** Reads a stream to its end, or cancels it once more than `mostBytes` have come. */
export async function readByteStream(
  stream: ReadableStream<Uint8Array>,
  mostBytes = Number.POSITIVE_INFINITY,
  onBytes?: (count: number) => void,
): Promise<{ bytes: Uint8Array<ArrayBuffer>; isTooLong: boolean }> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  await readPieces(stream, (piece) => {
    onBytes?.(piece.length);
    pieces.push(piece);
    size += piece.length;
    return size > mostBytes ? "enough" : undefined;
  });
  const isTooLong = size > mostBytes;
  const bytes = joinBytes(pieces);
  return { bytes: isTooLong ? bytes.subarray(0, mostBytes) : bytes, isTooLong };
}
