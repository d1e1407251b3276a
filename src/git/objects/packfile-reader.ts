import { bytesToHex } from "@noble/hashes/utils.js";
import { workInSlices } from "@/lib/hand-back-thread";
import { GitDataError, TooMuchDataError } from "./git-data-error";
import { type GitObjectType, gitObjectId, type PackableObject, sha1Digest } from "./git-objects";
import { inflateZlibAt } from "./zlib-streams";

/** An object read from a pack. */
export interface PackObject {
  /** The number of its type; deltas have the type of the object they make. */
  type: number;
  /** The size in its header; for an object built from a delta, the delta's length. */
  size: number;
  data: Uint8Array<ArrayBuffer>;
  /** Where its header starts in the pack. */
  offset: number;
  hash: string;
}

export interface PackContents {
  objects: Map<string, PackObject>;
  version: number;
  count: number;
}

/** What was read from a pack so far. Deltas name their bases by id or by place. */
interface KnownPackObjects {
  byId: Map<string, PackObject>;
  byOffset: Map<number, PackObject>;
  /** What the rest may unfold into. */
  bytesLeft: number;
}

const OBJECT_TYPES: readonly (GitObjectType | undefined)[] = [undefined, "commit", "tree", "blob", "tag"];
const OFFSET_DELTA = 6;
const REFERENCE_DELTA = 7;

const HASH_BYTES = 20;
const PACK_HEADER_BYTES = 12;
/** DEFLATE can't shrink data further than this: a larger declared size is a lie. */
const MAX_INFLATE_RATIO = 1032;
/** A few bytes can unfold into gigabytes, so what a pack may hold is limited. */
const MAX_UNPACKED_BYTES = 256 * 1024 ** 2;
/** What an object takes beside its data; an empty one has nine bytes in the pack. */
const OBJECT_BYTES = 400;

export function packObjectType(object: PackObject): GitObjectType | undefined {
  return OBJECT_TYPES[object.type];
}

export function toPackableObject(object: PackObject): PackableObject | undefined {
  const type = packObjectType(object);
  return type && { type, data: object.data, hash: object.hash };
}

/** Reads all objects of a pack, in slices, so that a large one doesn't freeze the page. */
export async function parsePackfile(
  pack: Uint8Array<ArrayBuffer>,
  signal?: AbortSignal,
  mostBytes = MAX_UNPACKED_BYTES,
): Promise<PackContents> {
  const view = new DataView(pack.buffer, pack.byteOffset, pack.byteLength);
  const magic = String.fromCharCode(...pack.subarray(0, 4));
  if (magic !== "PACK") throw new GitDataError(`invalid packfile header: ${magic}`);
  if (pack.length < PACK_HEADER_BYTES + HASH_BYTES) throw new GitDataError("packfile is cut short");
  const version = view.getUint32(4);
  if (version !== 2) throw new GitDataError(`unsupported packfile version: ${version}`);
  const count = view.getUint32(8);

  const checksum = sha1Digest(pack.subarray(0, -HASH_BYTES));
  const objects = await workInSlices(readObjects(pack, count, mostBytes), signal);
  if (bytesToHex(await checksum) !== bytesToHex(pack.subarray(-HASH_BYTES))) {
    throw new GitDataError("packfile checksum does not match");
  }
  return { objects, version, count };
}

/**
 * The commits and tags of a pack that is still arriving: git puts them first. Undefined as long as nothing else has come
 * that would end them.
 */
export async function parseHistoryInPack(
  beginning: Uint8Array,
  signal: AbortSignal | undefined,
  mostBytes: number,
): Promise<PackContents["objects"] | undefined> {
  const known = nothingKnown(mostBytes);
  function* read(): Generator<void, PackContents["objects"] | undefined> {
    for (let at = PACK_HEADER_BYTES; ; ) {
      const { object, end } = yield* readPackObject(beginning, at, known);
      const type = packObjectType(object);
      if (type === "tree" || type === "blob") return known.byId;
      at = keep(object, end, known);
      yield;
    }
  }
  return workInSlices(read(), signal).catch((failure) => {
    // Where the bytes end, an object looks damaged.
    if (!(failure instanceof GitDataError) || failure instanceof TooMuchDataError) throw failure;
    return undefined;
  });
}

const nothingKnown = (mostBytes: number): KnownPackObjects => ({
  byId: new Map(),
  byOffset: new Map(),
  bytesLeft: mostBytes,
});

/** Gives where the next object starts. */
function keep(object: PackObject, end: number, known: KnownPackObjects): number {
  known.byId.set(object.hash, object);
  known.byOffset.set(object.offset, object);
  known.bytesLeft -= OBJECT_BYTES + object.data.length;
  return end;
}

function* readObjects(
  pack: Uint8Array,
  count: number,
  mostBytes: number,
): Generator<void, Map<string, PackObject>> {
  const known = nothingKnown(mostBytes);
  let at = PACK_HEADER_BYTES;
  for (let left = count; left > 0; left--) {
    const { object, end } = yield* readPackObject(pack, at, known);
    at = keep(object, end, known);
    yield;
  }
  const objectsEnd = pack.length - HASH_BYTES;
  if (at > objectsEnd) throw new GitDataError("packfile is cut short");
  if (at < objectsEnd) throw new GitDataError("packfile holds more than its objects");
  return known.byId;
}

/** Reads the object whose header starts at `offset`, in steps, and tells where the next one starts. */
function* readPackObject(
  pack: Uint8Array,
  offset: number,
  known: KnownPackObjects,
): Generator<void, { object: PackObject; end: number }> {
  let at = offset;
  let byte = pack[at++] ?? 0;
  const storedType = (byte >> 4) & 7;
  let size = byte & 0x0f;
  // Sizes and distances can exceed 31 bits, where shifting would wrap around.
  for (let scale = 0x10; byte & 0x80; scale *= 0x80) {
    byte = pack[at++] ?? 0;
    size += (byte & 0x7f) * scale;
  }

  let base: PackObject | undefined;
  if (storedType === OFFSET_DELTA) {
    byte = pack[at++] ?? 0;
    let distance = byte & 0x7f;
    while (byte & 0x80) {
      byte = pack[at++] ?? 0;
      distance = (distance + 1) * 0x80 + (byte & 0x7f);
    }
    base = known.byOffset.get(offset - distance);
    if (!base) throw new GitDataError(`base object not found at offset ${offset - distance}`);
  } else if (storedType === REFERENCE_DELTA) {
    const id = bytesToHex(pack.subarray(at, at + HASH_BYTES));
    at += HASH_BYTES;
    base = known.byId.get(id);
    if (!base) throw new GitDataError(`base object not found with name ${id}`);
  }

  const type = base?.type ?? storedType;
  const typeName = OBJECT_TYPES[type];
  if (!typeName) throw new GitDataError(`unknown object type: ${type}`);
  if (size > (pack.length - at) * MAX_INFLATE_RATIO) throw new GitDataError("packfile is cut short");
  if (size > known.bytesLeft) throw new TooMuchDataError();
  const { data: inflated, end } = yield* inflateZlibAt(pack, at, size);
  const data = base ? yield* applyGitDelta(inflated, base.data, known.bytesLeft) : inflated;
  const hash = yield* gitObjectId(typeName, data);
  return { object: { type, size, data, offset, hash }, end };
}

/** Below this, copying byte by byte is quicker than a call that does it. */
const SHORT_COPY = 32;

/** So much is copied before the thread can be handed back; a command costs as much as some bytes. */
const BYTES_PER_STEP = 4 * 1024 ** 2;
const COMMAND_COST = 32;

/** Builds an object from its base and the commands of a delta: copy a range of the base, or insert bytes. */
function* applyGitDelta(
  delta: Uint8Array,
  base: Uint8Array,
  mostBytes: number,
): Generator<void, Uint8Array<ArrayBuffer>> {
  let at = 0;
  function readSize(): number {
    let size = 0;
    let scale = 1;
    let byte: number;
    do {
      byte = delta[at++] ?? 0;
      size += (byte & 0x7f) * scale;
      scale *= 0x80;
    } while (byte & 0x80);
    return size;
  }

  const baseSize = readSize();
  const targetSize = readSize();
  if (baseSize !== base.length) throw new GitDataError("delta does not fit its base");
  if (targetSize > mostBytes) throw new TooMuchDataError();
  const target = new Uint8Array(targetSize);
  let filled = 0;
  let work = 0;
  while (at < delta.length) {
    if (work > BYTES_PER_STEP) {
      work = 0;
      yield;
    }
    const command = delta[at++] ?? 0;
    if (command === 0) throw new GitDataError("invalid delta command");
    let source = delta;
    let from = at;
    let size = command;
    if (command & 0x80) {
      source = base;
      from = 0;
      size = 0;
      if (command & 0x01) from = delta[at++] ?? 0;
      if (command & 0x02) from += (delta[at++] ?? 0) * 0x100;
      if (command & 0x04) from += (delta[at++] ?? 0) * 0x10000;
      if (command & 0x08) from += (delta[at++] ?? 0) * 0x1000000;
      if (command & 0x10) size = delta[at++] ?? 0;
      if (command & 0x20) size += (delta[at++] ?? 0) * 0x100;
      if (command & 0x40) size += (delta[at++] ?? 0) * 0x10000;
      if (size === 0) size = 0x10000;
    } else {
      at += size;
    }
    if (from + size > source.length) throw new GitDataError("delta reaches beyond its base");
    if (filled + size > targetSize) throw new GitDataError("delta makes more than it declared");
    if (size < SHORT_COPY) {
      for (let i = 0; i < size; i++) target[filled + i] = source[from + i] ?? 0;
    } else {
      target.set(source.subarray(from, from + size), filled);
    }
    filled += size;
    work += size + COMMAND_COST;
  }
  if (filled !== targetSize) throw new GitDataError("delta makes less than it declared");
  return target;
}
