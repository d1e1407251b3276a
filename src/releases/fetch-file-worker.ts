/*
 * Fetches one requested file inside a worker and answers with messages. Addresses are tried in
 * order until a body has the wanted SHA-256; each body is hashed while it streams in, so it is
 * read only once. Counts of received bytes may come first, and the final message carries a status
 * instead, which is how the page tells the two apart.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { abortOnSilence } from "@/lib/abort-signals";
import type { FetchedFile, FileRequest, FileWorkerMessage } from "./fetch-released-file";

/** How much of a file is in memory before the browser puts it where there is room. */
const PIECE_BYTES = 8 * 1024 * 1024;

/** A server that sends nothing for so long is given up for the next one. */
const PATIENCE_MS = 20_000;

const tell = (message: FileWorkerMessage) => self.postMessage(message);

async function readAndHash(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
  { size = Number.POSITIVE_INFINITY, onPiece }: { size: number | undefined; onPiece: () => void },
): Promise<{ hash: string; content: Blob } | "too-long"> {
  const reader = body.getReader();
  const hasher = sha256.create();
  const pieces: Blob[] = [];
  let chunks: Uint8Array<ArrayBuffer>[] = [];
  let inMemory = 0;
  let received = 0;
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    onPiece();
    hasher.update(next.value);
    chunks.push(next.value);
    inMemory += next.value.length;
    received += next.value.length;
    // A body of exactly the stated size passes, one byte more ends the reading. Without a size the
    // limit is infinite.
    if (received > size) return "too-long";
    // Progress is told only when a piece is full, so a file under 8 MiB reports none.
    if (inMemory < PIECE_BYTES) continue;
    pieces.push(new Blob(chunks));
    chunks = [];
    inMemory = 0;
    tell({ received });
  }
  return { hash: bytesToHex(hasher.digest()), content: new Blob([...pieces, ...chunks]) };
}

async function fetchFrom({ addresses, sha256, size }: FileRequest): Promise<FetchedFile> {
  // Of several failures the most telling one is kept: "too-long" outranks "forged", which outranks
  // "broken-off", which outranks "unreadable".
  let failure: Exclude<FetchedFile["status"], "fetched" | "stopped"> = "unreadable";
  for (const address of addresses) {
    // Tells a body that failed midway from an address that never gave one.
    let isReading = false;
    const controller = new AbortController();
    const silence = abortOnSilence(controller, PATIENCE_MS);
    try {
      const response = await fetch(address, {
        credentials: "omit",
        referrerPolicy: "no-referrer",
        signal: controller.signal,
      });
      if (!response.ok || !response.body) continue;
      isReading = true;
      const file = await readAndHash(response.body, { size, onPiece: silence.heard });
      controller.abort(); // it may go on sending for ever
      if (file === "too-long") failure = file;
      else if (file.hash === sha256) return { status: "fetched", content: file.content };
      else if (failure !== "too-long") failure = "forged";
    } catch {
      // The next one may have it.
      if (isReading && failure === "unreadable") failure = "broken-off";
    } finally {
      silence.end();
    }
  }
  return { status: failure };
}

self.onmessage = async ({ data }: MessageEvent<FileRequest>) => tell(await fetchFrom(data));
