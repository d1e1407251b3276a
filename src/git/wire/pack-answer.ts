import { joinBytes, readPieces } from "@/lib/byte-streams";
import { GitDataError, TooMuchDataError } from "../objects/git-data-error";
import { MissingRefError, RefusedRequestError } from "./git-errors";
import type { Heard } from "./http-answer";
import { DATA_BAND, ERROR_BAND, FLUSH, PROGRESS_BAND, readPktLineLength } from "./pkt-lines";

/** What a server may say beside the pack, such as how far it has got. */
const MAX_TALK_BYTES = 1024 ** 2;

const textDecoder = new TextDecoder();

/** Takes a pack out of the lines that carry it, piece by piece; what else they say is not kept. */
class PackCollector {
  private readonly pack: Uint8Array[] = [];
  /** The beginning of a line whose rest is still to come. */
  private rest = new Uint8Array();
  private offset = 0;
  state: "negotiation" | "pack" | "done" = "negotiation";
  packSize = 0;
  /** All that came, the pack included. */
  size = 0;

  add(piece: Uint8Array): void {
    this.size += piece.length;
    const bytes = this.rest.length > 0 ? joinBytes([this.rest, piece]) : piece;
    let at = 0;
    while (at + FLUSH.length <= bytes.length && this.state !== "done") {
      const length = this.readLength(bytes, at);
      if (at + length > bytes.length) break;
      if (length > 0) this.takeLine(bytes.subarray(at + FLUSH.length, at + length));
      else if (this.state === "pack") this.state = "done";
      at += length || FLUSH.length;
    }
    this.offset += at;
    this.rest = new Uint8Array(bytes.subarray(at));
  }

  private readLength(bytes: Uint8Array, at: number): number {
    const length = readPktLineLength(bytes, at);
    const least = this.state === "pack" ? 5 : 4;
    if (length === 0 || length >= least) return length;
    throw this.damage(this.offset + at);
  }

  private damage(offset: number): GitDataError {
    return new GitDataError(
      `invalid ${this.state === "pack" ? "side-band " : ""}pkt-line at offset ${offset}`,
    );
  }

  private takeLine(payload: Uint8Array): void {
    const band = payload[0] ?? 0;
    if (band === DATA_BAND || band === PROGRESS_BAND || band === ERROR_BAND) this.state = "pack";
    if (this.state === "negotiation") {
      raiseRefusal(textDecoder.decode(payload));
    } else if (band === DATA_BAND) {
      this.pack.push(payload.subarray(1));
      this.packSize += payload.length - 1;
    } else if (band === ERROR_BAND) {
      throw new RefusedRequestError(textDecoder.decode(payload.subarray(1)).trim());
    }
  }

  join(): Uint8Array<ArrayBuffer> {
    return joinBytes(this.pack);
  }

  stop(): "enough" {
    this.state = "done";
    return "enough";
  }

  finish(): Uint8Array<ArrayBuffer> {
    if (this.size === 0) throw new GitDataError("empty response");
    if (this.state !== "done" && this.rest.length > 0) throw this.damage(this.offset);
    return this.join();
  }
}

/** The lines of the negotiation say nothing new, unless the server refuses. */
function raiseRefusal(line: string): void {
  if (line.startsWith("ERR upload-pack: not our ref")) throw new MissingRefError();
  if (line.startsWith("ERR ")) throw new RefusedRequestError(line.trim());
}

/** From then on a pack is looked at whenever it has doubled. */
const FIRST_LOOK_BYTES = 8 * 1024;

/**
 * Reads the pack in a server's answer. Only the pack itself counts as getting on with it. The rest is not waited for once
 * `isEnough` is content with what has come.
 */
export async function readPackAnswer(
  { body }: Response,
  mostBytes: number,
  heard: Heard,
  isEnough?: (beginning: Uint8Array) => Promise<boolean>,
): Promise<Uint8Array<ArrayBuffer>> {
  const collector = new PackCollector();
  let nextLook = FIRST_LOOK_BYTES;
  if (body) {
    await readPieces(body, async (piece) => {
      const before = collector.packSize;
      collector.add(piece);
      heard(collector.packSize - before);
      const { packSize, size } = collector;
      if (packSize > mostBytes || size - packSize > MAX_TALK_BYTES) throw new TooMuchDataError("the answer");
      if (isEnough && packSize >= nextLook) {
        nextLook = 2 * packSize;
        if (await isEnough(collector.join())) return collector.stop();
      }
      return collector.state === "done" ? "enough" : undefined;
    });
  }
  return collector.finish();
}
