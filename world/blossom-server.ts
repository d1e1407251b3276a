/*
 * Plays a media server that holds files in memory under their SHA-256, and misbehaves on request.
 * Uploads and mirror requests differ only in where the bytes come from; both end in one step that
 * waits, checks the permission, stores the file and describes it. Downloads find the file by the
 * hash in the path. The conduct is read while requests are handled, so a changed field takes
 * effect without a restart. Files can also be stored directly, with no permission asked.
 */
import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { NostrEvent } from "nostr-tools/pure";
import { answer, answerJson, type Host, readBody } from "./host";
import type { Reach } from "./outside-request";
import { verifyEvent } from "./signatures";

interface Blob {
  bytes: Buffer;
  type: string;
}

/** How a media server behaves. Journeys change these fields while it runs. */
export interface BlossomConduct {
  /** Milliseconds before each answer to an upload. */
  delay: number;
  /** Stops reading uploads halfway, and never answers. */
  stalls: boolean;
  /** Drops the connection halfway through each download. */
  breaksOff: boolean;
  /** Goes on sending after the end of each download. */
  neverEnds: boolean;
  /** Refuses uploads for this reason. */
  refuses?: string;
  /** Describes what it stored by the hash of something else. */
  namesWrongHash: boolean;
}

const hashOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

/** What is wrong with the permission to upload these bytes, if anything. */
function problemWith(request: IncomingMessage, hash: string): string | undefined {
  // Expects "Nostr", a space and the event as base64 JSON; a missing header ends in the first
  // refusal.
  const [scheme, token = ""] = (request.headers.authorization ?? "").split(" ");
  if (scheme !== "Nostr") return "no authorization event";
  let event: NostrEvent;
  try {
    event = JSON.parse(Buffer.from(token, "base64").toString());
  } catch {
    return "the authorization is no event";
  }
  const has = (name: string, value: string) => event.tags.some((tag) => tag[0] === name && tag[1] === value);
  const now = Date.now() / 1000;
  const expiration = Number(event.tags.find((tag) => tag[0] === "expiration")?.[1]);
  if (!verifyEvent(event) || event.kind !== 24242) return "the authorization event is not valid";
  // A missing expiration becomes NaN, for which every comparison is false. The negated form
  // therefore refuses it, where `expiration <= now` would let it pass. The sender's clock may be
  // up to 5 seconds ahead.
  if (event.created_at > now + 5 || !(expiration > now)) return "the authorization event has expired";
  // The "x" tag must name the hash of the bytes that arrived, so a permission for one file doesn't
  // serve for another.
  if (!has("t", "upload") || !has("x", hash)) return "the authorization is for something else";
  return undefined;
}

/** A media server that keeps files under their hash. */
export class BlossomServer implements Host {
  down = false;
  readonly conduct: BlossomConduct = {
    delay: 0,
    stalls: false,
    breaksOff: false,
    neverEnds: false,
    namesWrongHash: false,
  };
  readonly blobs = new Map<string, Blob>();

  /** The origin is its own address, such as "https://blossom.example". */
  constructor(
    private readonly origin: string,
    private readonly reach: Reach,
  ) {}

  /** Stores a file and gives its address. */
  store(bytes: Buffer, type: string): string {
    const hash = hashOf(bytes);
    // The same bytes stored again replace their entry, so the later type counts.
    this.blobs.set(hash, { bytes, type });
    return `${this.origin}/${hash}`;
  }

  async request(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Set before any answer, so that pages of other origins can read refusals, too, and the reason
    // in their header.
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("access-control-expose-headers", "X-Reason");
    const path = request.url ?? "/";
    // A browser's preflight request carries no authorization, and must succeed before the real
    // upload is sent.
    if (request.method === "OPTIONS") {
      return answer(response, 204, "", {
        "access-control-allow-headers": "Authorization, Content-Type, Content-Length, X-SHA-256, *",
        "access-control-allow-methods": "GET, HEAD, PUT, OPTIONS",
      });
    }
    if (request.method === "PUT" && path === "/upload") return this.receive(request, response);
    if (request.method === "PUT" && path === "/mirror") return this.mirror(request, response);
    if (this.conduct.stalls) return;
    // What follows the 64 digits is ignored, so a hash with ".png" after it finds the same file.
    const blob = this.blobs.get(/^\/([0-9a-f]{64})/.exec(path)?.[1] ?? "");
    if (!blob) return answer(response, 404);
    // Announces the full length but sends half, 2 of 5 bytes for example, so the client can tell
    // that the file is incomplete. The connection drops only in the callback of the write, after
    // that half was handed on.
    if (this.conduct.breaksOff) {
      response.writeHead(200, { "content-length": blob.bytes.length });
      return void response.write(blob.bytes.subarray(0, blob.bytes.length / 2), () => response.destroy());
    }
    if (this.conduct.neverEnds) {
      response.write(blob.bytes);
      // Without an announced length the client can't know where the file ends. The timer must stop
      // when the connection closes, or it would run on.
      const more = setInterval(() => response.write("more"), 10);
      return void response.on("close", () => clearInterval(more));
    }
    answer(response, 200, blob.bytes, {
      "content-type": blob.type,
      "cache-control": "max-age=31536000, immutable",
    });
  }

  private async receive(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // With nobody reading, the buffers fill up and a large upload comes to a halt.
    if (this.conduct.stalls) return void request.pause();
    const bytes = await readBody(request);
    await this.keep(request, response, {
      bytes,
      type: request.headers["content-type"] ?? "application/octet-stream",
    });
  }

  private async mirror(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url } = JSON.parse((await readBody(request)).toString());
    // A failed connection and any status but 200 get the same answer.
    const reply = await this.reach(url).catch(() => undefined);
    if (reply?.statusCode !== 200)
      return answer(response, 502, "", { "x-reason": "could not fetch the file" });
    const bytes = await readBody(reply);
    await this.keep(request, response, {
      bytes,
      type: reply.headers["content-type"] ?? "application/octet-stream",
    });
  }

  private async keep(request: IncomingMessage, response: ServerResponse, blob: Blob): Promise<void> {
    // Read before the wait, so a change during the delay doesn't touch this upload. The permission
    // is checked after it and may have expired by then.
    const { delay, refuses, namesWrongHash } = this.conduct;
    const hash = hashOf(blob.bytes);
    if (delay > 0) await new Promise((resolve) => setTimeout(resolve, delay));
    // A set refusal wins over the permission check, and gives 403 instead of 401.
    const problem = refuses ?? problemWith(request, hash);
    if (problem) return answer(response, refuses ? 403 : 401, problem, { "x-reason": problem });
    const url = this.store(blob.bytes, blob.type);
    // Only `sha256` can be wrong here: it is then the hash of the true hash's text, while `url`
    // keeps the true one.
    answerJson(response, {
      url,
      sha256: namesWrongHash ? hashOf(Buffer.from(hash)) : hash,
      size: blob.bytes.length,
      type: blob.type,
      uploaded: Math.floor(Date.now() / 1000),
    });
  }
}
