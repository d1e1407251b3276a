import type { IncomingMessage, ServerResponse } from "node:http";
import type { WebSocket } from "ws";

/** What answers under one outside name. */
export interface Host {
  /** While true, this name answers nobody, as if the machine were off. */
  down?: boolean;
  request(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  /** A WebSocket was opened; hosts without this refuse them. */
  connect?(socket: WebSocket): void;
}

export async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks);
}

export function answer(
  response: ServerResponse,
  status: number,
  body: string | Buffer = "",
  headers: Record<string, string> = {},
): void {
  response.writeHead(status, headers).end(body);
}

export function answerJson(
  response: ServerResponse,
  value: unknown,
  headers: Record<string, string> = {},
): void {
  answer(response, 200, JSON.stringify(value), {
    "content-type": "application/json",
    "access-control-allow-origin": "*",
    ...headers,
  });
}
