export function joinBytes(chunks: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 0));
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** Reads a stream to its end, or cancels it once more than `mostBytes` have come. Each piece calls `onBytes`. */
export async function readByteStream(
  stream: ReadableStream<Uint8Array>,
  mostBytes = Number.POSITIVE_INFINITY,
  onBytes?: () => void,
): Promise<{ bytes: Uint8Array<ArrayBuffer>; isTooLong: boolean }> {
  const chunks: Uint8Array[] = [];
  const reader = stream.getReader();
  let size = 0;
  while (size <= mostBytes) {
    const { done, value } = await reader.read();
    if (done) return { bytes: joinBytes(chunks), isTooLong: false };
    onBytes?.();
    chunks.push(value);
    size += value.length;
  }
  reader.cancel().catch(() => {}); // what was read stands, whatever becomes of the rest
  return { bytes: joinBytes(chunks).subarray(0, mostBytes), isTooLong: true };
}
