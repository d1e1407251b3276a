export type FetchedFile =
  | { readonly status: "fetched"; readonly content: Blob }
  /** Whoever answered sent something else. */
  | { readonly status: "forged" }
  /** Whoever answered sends more than was released, or the release tells too little. */
  | { readonly status: "too-long" }
  /** Whoever answered stopped halfway. */
  | { readonly status: "broken-off" }
  /** Whoever asked for it no longer wants it. */
  | { readonly status: "stopped" }
  /** Nobody has it, or nobody lets a page read it: many servers let only the browser itself do so. */
  | { readonly status: "unreadable" };

export interface FileRequest {
  readonly addresses: readonly string[];
  readonly sha256: string;
  /** In bytes: no more is read. Undefined where the release doesn't say. */
  readonly size: number | undefined;
}

export type FileWorkerMessage = { readonly received: number } | FetchedFile;

/**
 * A signed release names a file by its hash. Servers are asked in turn until one sends what has that hash; a large file
 * is read and hashed apart from the page.
 */
export function fetchReleasedFile(
  request: FileRequest,
  signal: AbortSignal,
  onProgress: (received: number) => void,
): Promise<FetchedFile> {
  const worker = new Worker(new URL("./fetch-file-worker.ts", import.meta.url), { type: "module" });
  return new Promise<FetchedFile>((resolve) => {
    worker.onmessage = ({ data }: MessageEvent<FileWorkerMessage>) => {
      if ("received" in data) onProgress(data.received);
      else resolve(data);
    };
    worker.onerror = () => resolve({ status: "unreadable" });
    signal.addEventListener("abort", () => resolve({ status: "stopped" }));
    worker.postMessage({ ...request, sha256: request.sha256.toLowerCase() } satisfies FileRequest);
  }).finally(() => worker.terminate());
}
