import { createHash } from "node:crypto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { FetchedFile, FileRequest } from "./fetch-released-file";

const bytes = new TextEncoder().encode("Hedgerow 1.0");
const sha256 = createHash("sha256").update(bytes).digest("hex");
const isStopped = vi.fn();

/** The one goes on for ever with what it sends, the other has the file. */
const servers: Record<string, () => ReadableStream<Uint8Array>> = {
  // Each pull sends the same 12 bytes again, so with a released size of 12 the second chunk is
  // already too much.
  endless: () => new ReadableStream({ pull: (sending) => sending.enqueue(bytes) }),
  honest: () => new Blob([bytes]).stream(),
};

const worker = {
  // Does nothing until the import below puts the worker's own handler in its place.
  onmessage: async (_message: { data: FileRequest }): Promise<void> => {},
  postMessage: vi.fn<(message: FetchedFile) => void>(),
};
beforeEach(async () => {
  vi.stubGlobal("self", worker);
  vi.stubGlobal("fetch", async (address: string, { signal }: RequestInit) => {
    signal?.addEventListener("abort", () => isStopped(address));
    return new Response(servers[address]?.());
  });
  // Has to follow the stubs, as the module finds its global scope when it loads. Later imports
  // come from the cache, which works because `worker` stays the same object and keeps its handler.
  await import("./fetch-file-worker");
});
afterEach(() => vi.unstubAllGlobals());

async function fetchFrom(addresses: string[], size: number | undefined): Promise<FetchedFile | undefined> {
  // Waiting for the handler makes sure that the last message answers this request.
  await worker.onmessage({ data: { addresses, sha256, size } });
  return worker.postMessage.mock.lastCall?.[0];
}

it("gives up a server that sends more than was released, and takes the file from the next", async () => {
  expect(await fetchFrom(["endless"], bytes.length)).toEqual({ status: "too-long" });
  expect(isStopped).toHaveBeenCalledWith("endless");
  expect(await fetchFrom(["endless", "honest"], bytes.length)).toMatchObject({ status: "fetched" });
});

it("takes a file whose size nobody told", async () => {
  expect(await fetchFrom(["honest"], undefined)).toMatchObject({ status: "fetched" });
});
