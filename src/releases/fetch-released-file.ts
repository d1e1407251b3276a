import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";

export type FetchedFile =
  | { readonly status: "fetched"; readonly content: Blob }
  /** Whoever answered sent something else. */
  | { readonly status: "forged" }
  /** Nobody has it, or nobody lets a page read it: many servers let only the browser itself do so. */
  | { readonly status: "unreadable" };

/** A signed release names a file by its hash. Servers are asked in turn until one sends what has that hash. */
export async function fetchReleasedFile(
  addresses: readonly string[],
  expected: string,
  onProgress: (received: number) => void,
): Promise<FetchedFile> {
  let isForged = false;
  for (const address of addresses) {
    try {
      const response = await fetch(address, { credentials: "omit", referrerPolicy: "no-referrer" });
      if (!response.ok || !response.body) continue;
      const hash = sha256.create();
      let received = 0;
      // The browser keeps what it has read where there is room: nothing holds the whole file in memory.
      const hashing = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(chunk, controller) {
          hash.update(chunk);
          received += chunk.length;
          onProgress(received);
          controller.enqueue(chunk);
        },
      });
      const content = await new Response(response.body.pipeThrough(hashing)).blob();
      if (bytesToHex(hash.digest()) === expected.toLowerCase()) return { status: "fetched", content };
      isForged = true;
    } catch {
      // The next one may have it.
    }
  }
  return { status: isForged ? "forged" : "unreadable" };
}
