import { joinBytes, readPieces } from "@/lib/byte-streams";
import { GitDataError, TooMuchDataError } from "../objects/git-data-error";
import { MissingRefError, RefusedRequestError } from "./git-errors";
import type { Heard } from "./http-answer";
import { DATA_BAND, ERROR_BAND, FLUSH, PROGRESS_BAND, readPktLineLength } from "./pkt-lines";

/** What a server may say beside the pack, such as how far it has got. */
const MAX_TALK_BYTES = 1024 ** 2;

const textDecoder = new TextDecoder();

/** What is known of a pack once its first bytes are here. */
interface PackBeginning {
  /** How many objects are to come. */
  count: number;
  /** The commits that were said to be here already, as far as the server has them too: what these lead to isn't sent. */
  common: ReadonlySet<string>;
}

/** Takes a pack out of the lines that carry it, piece by piece; of what else they say, only the common commits are kept. */
class PackCollector {
  private readonly pack: Uint8Array[] = [];
  /** The beginning of a line whose rest is still to come. */
  private rest = new Uint8Array();
  private offset = 0;
  state: "negotiation" | "pack" | "done" = "negotiation";
  packSize = 0;
  /** All that came, the pack included. */
  size = 0;
  readonly common = new Set<string>();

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
      const line = textDecoder.decode(payload);
      raiseRefusal(line);
      // "ready" stands behind commits that a server doesn't have.
      const [, common] = /^ACK ([0-9a-f]{40})(?: common)?\s*$/.exec(line) ?? [];
      if (common) this.common.add(common);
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

const PACK_HEADER_BYTES = 12;
const COUNT_OFFSET = 8;

/** From then on a pack is looked at whenever it has doubled. */
const FIRST_LOOK_BYTES = 8 * 1024;

export interface PackReading {
  mostBytes: number;
  /** Told before anything of the pack is read. What it throws ends the reading. */
  onBeginning?: ((beginning: PackBeginning) => void) | undefined;
  /** The rest is not waited for once it is content with what has come. */
  isEnough?: ((beginning: Uint8Array) => Promise<boolean>) | undefined;
}

/** Reads the pack in a server's answer. Only the pack itself counts as getting on with it. */
export async function readPackAnswer(
  { body }: Response,
  heard: Heard,
  { mostBytes, onBeginning, isEnough }: PackReading,
): Promise<Uint8Array<ArrayBuffer>> {
  const collector = new PackCollector();
  let nextLook = FIRST_LOOK_BYTES;
  if (body) {
    await readPieces(body, async (piece) => {
      const before = collector.packSize;
      collector.add(piece);
      heard(collector.packSize - before);
      const { packSize, size, common } = collector;
      if (before < PACK_HEADER_BYTES && packSize >= PACK_HEADER_BYTES) {
        onBeginning?.({ count: new DataView(collector.join().buffer).getUint32(COUNT_OFFSET), common });
      }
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
