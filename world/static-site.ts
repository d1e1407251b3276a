import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, normalize } from "node:path";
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

/** A folder served the way the client is deployed: unknown paths get its front page. */
export class StaticSite implements Host {
  down = false;

  constructor(private readonly folder: string) {}

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = normalize(decodeURIComponent(new URL(request.url ?? "/", "http://site").pathname));
    const type = types[extname(path)];
    const file = type && (await readFile(join(this.folder, path)).catch(() => undefined));
    if (file) return answer(response, 200, file, { "content-type": type });
    answer(response, 200, await readFile(join(this.folder, "index.html")), {
      "content-type": "text/html; charset=utf-8",
    });
  }
}
