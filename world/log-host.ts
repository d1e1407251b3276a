import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { answer, type Host } from "./host";

/** How a log host behaves. Journeys change these fields while it runs. */
export interface LogHostConduct {
  /** Milliseconds before each answer. */
  delay: number;
  /** Answers this instead of a log. */
  status?: number;
}

/** Where a CI service keeps the full logs of its jobs. */
export class LogHost implements Host {
  down = false;
  readonly conduct: LogHostConduct = { delay: 0 };
  /** By path. */
  readonly logs = new Map<string, string>();
  /** The paths that were asked for, with any credentials and referrer that came along. */
  readonly requests: { path: string; cookie?: string | undefined; referer?: string | undefined }[] = [];

  async request({ url: path = "/", headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    this.requests.push({ path, cookie: headers.cookie, referer: headers.referer });
    const { delay, status } = this.conduct;
    if (delay > 0) await sleep(delay);
    const log = status === undefined ? this.logs.get(path) : undefined;
    answer(response, status ?? (log === undefined ? 404 : 200), log, {
      "content-type": "text/plain; charset=utf-8",
      "access-control-allow-origin": "*",
    });
  }
}
