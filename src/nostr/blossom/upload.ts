import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { authorizationHeader, blossomAuthorization } from "@/events/server-authorization";
import { linkAbortSignal } from "@/lib/abort-signals";
import { fileExtensionOf, withFileExtension } from "@/lib/file-kind";
import { webUrl } from "@/lib/safe-url";
import { unique } from "@/lib/sets";
import { hashFile } from "./hash-file";
import { downscaleImageForUpload, imageMetadataTags } from "./image-preparation";

// Blossom servers keep files under their hash, so the same file may lie on many of them.

const STALLED_AFTER_MS = 10_000;
const MIRROR_TIMEOUT_MS = 30_000;

interface UploadSigner {
  signEvent(template: EventTemplate): Promise<NostrEvent> | NostrEvent;
}

export interface UploadProgress {
  /** In percent. */
  onProgress?: (percent: number) => void;
  /** Whether nothing has moved for a while. */
  onStalled?: (isStalled: boolean) => void;
}

export interface BlossomUploadOptions extends UploadProgress {
  signal?: AbortSignal;
  /** Takes an image as it is, however large. */
  preserveOriginal?: boolean;
}

/** What a server says of a file it has stored. */
interface BlobDescriptor {
  url: string;
  sha256: string;
  size: number;
  type?: string;
}

export function parseBlossomUploadResponse(answer: unknown): BlobDescriptor {
  if (typeof answer !== "object" || answer === null) throw new Error("Blossom: response is not an object");
  const { url, sha256, size, type }: { [Field in keyof BlobDescriptor]?: unknown } = answer;
  if (typeof url !== "string") throw new Error("Blossom: missing url");
  if (typeof sha256 !== "string") throw new Error("Blossom: missing sha256");
  if (typeof size !== "number") throw new Error("Blossom: missing size");
  return { url, sha256, size, ...(typeof type === "string" && { type }) };
}

/** A file with what every server needs to know before it takes it. */
interface SignedFile {
  file: File;
  sha256: string;
  authorization: string;
}

/**
 * Stores a file on the first server that takes it, and has the others copy it from there. Gives the tags that
 * describe it: its address first.
 */
export async function uploadToBlossom(
  original: File,
  servers: readonly string[],
  signer: UploadSigner,
  options: BlossomUploadOptions = {},
): Promise<string[][]> {
  const { signal, preserveOriginal = false, onProgress } = options;
  if (servers.length === 0) throw new Error("No Blossom servers configured");
  const refuseWhenCancelled = () => {
    if (signal?.aborted) throw uploadCancelled();
  };
  refuseWhenCancelled();
  const file = preserveOriginal ? original : await downscaleImageForUpload(original);
  refuseWhenCancelled();
  const sha256 = await hashFile(file, signal).finally(refuseWhenCancelled);
  // Servers keep the file under its hash: what people call it is none of their business.
  const event = await signer.signEvent(blossomAuthorization("Upload file", sha256, file.size));
  refuseWhenCancelled();

  const signed = { file, sha256, authorization: authorizationHeader(event) };
  const stored = await uploadToFirstServer(signed, unique(servers), options);
  onProgress?.(100);
  const { dim, blurhash } = await imageMetadataTags(file);

  const others = servers.filter((server) => server !== servers.find((first) => stored.url.startsWith(first)));
  mirrorBlossomBlob(stored.url, sha256, others, signer).catch(() => {}); // one copy is enough
  return [
    ["url", withFileExtension(stored.url, fileExtensionOf(file.name))],
    ["x", sha256],
    ["size", String(file.size)],
    ...(dim ? [["dim", dim]] : []),
    ...(blurhash ? [["blurhash", blurhash]] : []),
  ];
}

function uploadCancelled(): Error {
  return new DOMException("Upload cancelled", "AbortError");
}

async function uploadToFirstServer(
  signed: SignedFile,
  servers: readonly string[],
  { signal, onProgress, onStalled }: BlossomUploadOptions,
): Promise<BlobDescriptor> {
  const race = new AbortController();
  const unlink = linkAbortSignal(race, signal);
  /** The servers that may still take it, and whether each has stalled. */
  const running = new Map(servers.map((server) => [server, false]));
  let highest = 0;
  const tellStalled = () => {
    if (!race.signal.aborted) onStalled?.(running.size > 0 && [...running.values()].every(Boolean));
  };
  const upload = async (server: string) => {
    try {
      return await uploadToOneServer(server, signed, race.signal, {
        onProgress(percent) {
          if (race.signal.aborted || percent <= highest) return;
          highest = percent;
          onProgress?.(percent);
        },
        onStalled(isStalled) {
          running.set(server, isStalled);
          tellStalled();
        },
      });
    } catch (error) {
      running.delete(server);
      tellStalled();
      throw error;
    }
  };

  onProgress?.(0);
  onStalled?.(false);
  try {
    return await Promise.any(servers.map(upload));
  } catch (error) {
    if (signal?.aborted) throw uploadCancelled();
    const failures: unknown[] = error instanceof AggregateError ? error.errors : [error];
    const reasons = failures.map((failure) => (failure instanceof Error ? failure.message : String(failure)));
    throw new AggregateError(failures, `No media server took the file. ${reasons.join(" ")}`);
  } finally {
    race.abort();
    unlink();
    onStalled?.(false);
  }
}

/** Sends the file with the one kind of request that tells how much has left the device. */
function uploadToOneServer(
  server: string,
  { file, sha256, authorization }: SignedFile,
  signal: AbortSignal,
  { onProgress, onStalled }: Required<UploadProgress>,
): Promise<BlobDescriptor> {
  return new Promise((resolve, reject) => {
    const endpoint = new URL("/upload", server);
    const fail = (reason: string) => reject(new Error(`${endpoint.host}: ${reason}.`));
    const request = new XMLHttpRequest();
    let silence: ReturnType<typeof setTimeout>;
    let isStalled = false;
    const setStalled = (next: boolean) => {
      if (next !== isStalled) onStalled(next);
      isStalled = next;
    };
    const waitForMore = () => {
      clearTimeout(silence);
      silence = setTimeout(() => setStalled(true), STALLED_AFTER_MS);
    };

    request.upload.onprogress = ({ loaded, total }) => {
      waitForMore();
      setStalled(false);
      if (total > 0) onProgress((loaded / total) * 100);
    };
    request.onload = () => {
      if (request.status < 200 || request.status > 299) {
        fail(request.getResponseHeader("X-Reason") || `HTTP ${request.status}`);
        return;
      }
      try {
        const stored = parseBlossomUploadResponse(JSON.parse(request.responseText));
        // These values get signed: no server may slip in another file.
        if (stored.sha256.toLowerCase() !== sha256 || stored.size !== file.size) fail("stored another file");
        else if (!webUrl(stored.url)) fail("gave no web address");
        else resolve(stored);
      } catch {
        fail("gave an answer that can't be read");
      }
    };
    request.onerror = () => fail("can't be reached");
    request.onabort = () => fail("stopped");
    request.onloadend = () => {
      clearTimeout(silence);
      signal.removeEventListener("abort", abort);
    };
    const abort = () => request.abort();
    signal.addEventListener("abort", abort);

    request.open("PUT", endpoint);
    request.setRequestHeader("Authorization", authorization);
    request.setRequestHeader("Content-Type", file.type || "application/octet-stream");
    waitForMore();
    request.send(file);
  });
}

/** Has other servers copy a file. Done when each has answered, whatever it said. */
async function mirrorBlossomBlob(
  blobUrl: string,
  sha256: string,
  servers: readonly string[],
  signer: UploadSigner,
): Promise<void> {
  if (servers.length === 0) return;
  const event = await signer.signEvent(blossomAuthorization("Mirror blob", sha256));
  const headers = { "Content-Type": "application/json", Authorization: authorizationHeader(event) };
  await Promise.allSettled(
    servers.map(async (server) =>
      fetch(new URL("/mirror", server), {
        method: "PUT",
        headers,
        body: JSON.stringify({ url: blobUrl }),
        signal: AbortSignal.timeout(MIRROR_TIMEOUT_MS),
      }),
    ),
  );
}
