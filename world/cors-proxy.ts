/*
 * Relays a request to the host that its path begins with, and streams the reply back under headers
 * that open it to every origin. A preflight is answered on the spot; anything else is logged,
 * handed to `reach` and piped through. What fails on the way ends as a 502.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { answer, type Host, readBody } from "./host";
import type { Reach } from "./outside-request";

/** Forwards "/host/path" to that host, and lets any web page read the answer. */
export class CorsProxy implements Host {
  down = false;
  /** Every forwarded address, with the authorization it should never have been sent. */
  readonly requests: { url: string; authorization?: string }[] = [];

  constructor(
    private readonly scheme: "http" | "https",
    private readonly reach: Reach,
  ) {}

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader("access-control-allow-origin", "*");
    if (request.method === "OPTIONS") {
      return answer(response, 204, "", {
        "access-control-allow-headers": "*",
        "access-control-allow-methods": "GET, POST, OPTIONS",
      });
    }
    const url = `${this.scheme}:/${request.url}`;
    const { authorization, host: _, origin: __, ...headers } = request.headers;
    this.requests.push({ url, authorization });
    try {
      const body = await readBody(request);
      const reply = await this.reach(url, { method: request.method, headers, body });
      for (const [name, value] of Object.entries(reply.headers)) {
        // The host's own rules for other origins are dropped, else they could replace the "*" set
        // above.
        if (value !== undefined && !name.startsWith("access-control-")) response.setHeader(name, value);
      }
      response.writeHead(reply.statusCode ?? 502);
      await pipeline(reply, response);
    } catch {
      // Once headers are out the status can't change, so a broken connection has to tell of the
      // failure.
      if (response.headersSent) response.destroy();
      else answer(response, 502, "the host behind the proxy gave no answer");
    }
  }
}
