import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, normalize } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { answer, type Host } from "./host";

const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".txt": "text/plain",
  ".wasm": "application/wasm",
};

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path; // "%" by itself names no file, but may be part of the client's own address
  }
}

/** A folder served the way the client is deployed: compressed, and unknown paths get its front page. */
export class StaticSite implements Host {
  down = false;
  private readonly compressed = new Map<string, Promise<Buffer>>();

  constructor(private readonly folder: string) {}

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = normalize(decodePath(new URL(request.url ?? "/", "http://site").pathname));
    const isFile = extname(path) in types && (await this.read(path).catch(() => undefined));
    const file = isFile ? path : "/index.html";
    answer(response, 200, await this.read(file), {
      "content-type": types[extname(file)] ?? "",
      "content-encoding": "gzip",
      "cache-control": cachingOf(file),
    });
  }

  private read(path: string): Promise<Buffer> {
    const known = this.compressed.get(path);
    const file = known ?? readFile(join(this.folder, path)).then((content) => promisify(gzip)(content));
    this.compressed.set(path, file);
    return file;
  }
}

/** Built files change their names with what is in them. */
function cachingOf(path: string): string {
  if (path.startsWith("/assets/")) return "max-age=31536000, immutable";
  return path.endsWith(".html") ? "no-cache" : "max-age=600";
}
