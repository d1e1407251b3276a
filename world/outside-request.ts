/*
 * Turns a door into a function that requests any URL through it, over TLS or plain HTTP as the
 * door's kind decides. The promise resolves with the response while its body is still unread.
 */
import http, { type IncomingMessage } from "node:http";
import https from "node:https";
import type { Door } from "./doors";

export interface OutsideRequest {
  method?: string;
  headers?: http.OutgoingHttpHeaders;
  body?: Buffer;
}

/** How one peer reaches another: every name leads back to the door they all stand behind. */
export type Reach = (url: string, request?: OutsideRequest) => Promise<IncomingMessage>;

export function reachThrough(door: Door): Reach {
  const client = door.kind === "tls" ? https : http;
  return (url, { method = "GET", headers, body } = {}) =>
    new Promise((resolve, reject) => {
      const { host, pathname, search } = new URL(url);
      client
        .request(
          {
            host: "127.0.0.1",
            port: door.port,
            path: `${pathname}${search}`,
            method,
            headers: { ...headers, host },
            rejectUnauthorized: false,
            agent: false,
          },
          resolve,
        )
        .on("error", reject)
        .end(body);
    });
}
