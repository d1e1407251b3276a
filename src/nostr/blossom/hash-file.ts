import { bytesToHex } from "@noble/hashes/utils.js";

/** The browser hashes only what lies in memory as a whole, and copies it for that. */
const MOST_AT_ONCE = 8 * 1024 * 1024;

/** What the worker answers with. */
export type FileHashAnswer = { readonly sha256: string } | { readonly problem: string };

/** The SHA-256 of a file, however large: a large one is read piece by piece, apart from the page. */
export async function hashFile(file: File, signal?: AbortSignal): Promise<string> {
  if (file.size > MOST_AT_ONCE) return hashApart(file, signal);
  return bytesToHex(new Uint8Array(await crypto.subtle.digest("SHA-256", await file.arrayBuffer())));
}

function hashApart(file: File, signal: AbortSignal | undefined): Promise<string> {
  const worker = new Worker(new URL("./hash-file-worker.ts", import.meta.url), { type: "module" });
  const end = new AbortController();
  return new Promise<string>((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<FileHashAnswer>) => {
      if ("sha256" in data) resolve(data.sha256);
      else reject(new Error(data.problem));
    };
    worker.onerror = () => reject(new Error("The file can't be read at the moment. Please try again."));
    signal?.addEventListener("abort", () => reject(signal.reason), { signal: end.signal });
    worker.postMessage(file);
  }).finally(() => {
    worker.terminate();
    end.abort();
  });
}
