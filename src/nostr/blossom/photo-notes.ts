// Cameras write into a photo where it was taken, when and by whom. Under its hash an uploaded file can't be called back.

/**
 * The photo without such notes, in its parts; the picture itself, its colours and how it is turned stay as they are.
 * Undefined when that takes drawing it anew.
 */
export function photoWithoutNotes(photo: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] | undefined {
  try {
    if (startsWith(photo, 0, "\xff\xd8")) return jpegWithoutNotes(photo);
    if (startsWith(photo, 1, "PNG")) return pngWithoutNotes(photo);
    if (startsWith(photo, 8, "WEBP")) return webpWithoutNotes(photo);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error; // it is cut short, or no such photo at all
  }
  return undefined;
}

function startsWith(bytes: Uint8Array, at: number, text: string): boolean {
  return Array.from(text).every((sign, i) => bytes[at + i] === sign.charCodeAt(0));
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer, byteOffset, byteLength);

const JPEG_END = 0xd9;
const JPEG_SCAN = 0xda;

function jpegWithoutNotes(photo: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  const view = viewOf(photo);
  const kept = [photo.subarray(0, 2)];
  let at = 2;
  for (let marker = view.getUint8(at + 1); marker !== JPEG_END; marker = view.getUint8(at + 1)) {
    if (photo[at] !== 0xff) throw new RangeError("No segment begins here");
    const headEnd = at + 2 + view.getUint16(at + 2);
    const end = marker === JPEG_SCAN ? endOfScan(photo, headEnd) : headEnd;
    const segment = photo.subarray(at, end);
    if (startsWith(segment, 4, "Exif\0")) kept.push(...turnOnly(orientationIn(segment.subarray(10))));
    else if (isPartOfPicture(marker, segment)) kept.push(segment);
    at = end;
  }
  // What follows are previews and short films, with notes of their own.
  return [...kept, photo.subarray(at, at + 2)];
}

/** Within the picture's own bytes, a marker is followed by a zero, or only says where decoding may start again. */
function endOfScan(photo: Uint8Array, start: number): number {
  for (let at = photo.indexOf(0xff, start); at >= 0; at = photo.indexOf(0xff, at + 1)) {
    const next = photo[at + 1] ?? 0;
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at;
  }
  throw new RangeError("The picture has no end");
}

/** Besides comments, all segments for applications are notes, but for those that tell how to read the colours. */
function isPartOfPicture(marker: number, segment: Uint8Array): boolean {
  const isNote = marker === 0xfe || (marker >= 0xe0 && marker <= 0xef);
  return !isNote || ["JFIF\0", "ICC_PROFILE\0", "Adobe"].some((name) => startsWith(segment, 4, name));
}

const ORIENTATION = 0x0112;
const UPRIGHT = 1;

/** One of eight ways to turn and mirror it. */
function orientationIn(exif: Uint8Array): number {
  const view = viewOf(exif);
  const isLittleEndian = startsWith(exif, 0, "II");
  const directory = view.getUint32(4, isLittleEndian);
  for (let i = 0; i < view.getUint16(directory, isLittleEndian); i++) {
    const entry = directory + 2 + i * 12;
    if (view.getUint16(entry, isLittleEndian) === ORIENTATION)
      return view.getUint16(entry + 8, isLittleEndian);
  }
  return UPRIGHT;
}

/** A segment that says nothing but how the photo is turned. */
function turnOnly(orientation: number): Uint8Array<ArrayBuffer>[] {
  if (orientation === UPRIGHT) return [];
  const head = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode("Exif\0\0MM\0*"), 0, 0, 0, 8];
  const entry = [0, 1, ORIENTATION >> 8, ORIENTATION & 0xff, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0];
  return [Uint8Array.from([...head, ...entry, 0, 0, 0, 0])];
}

const textAt = (bytes: Uint8Array, at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));

/** Cameras hardly make photos of this kind and the next: one that has to be turned is drawn anew. */
function pngWithoutNotes(photo: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] | undefined {
  const view = viewOf(photo);
  const kept = [photo.subarray(0, 8)];
  for (let at = 8, type = ""; type !== "IEND"; ) {
    const end = at + 12 + view.getUint32(at);
    type = textAt(photo, at + 4);
    const chunk = photo.subarray(at, end);
    if (type === "eXIf" && orientationIn(chunk.subarray(8)) !== UPRIGHT) return undefined;
    if (!["eXIf", "tEXt", "zTXt", "iTXt", "tIME"].includes(type)) kept.push(chunk);
    at = end;
  }
  return kept;
}

const NOTES_IN_WEBP = 0b1100;

function webpWithoutNotes(photo: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] | undefined {
  const view = viewOf(photo);
  const kept: Uint8Array<ArrayBuffer>[] = [];
  const fileEnd = 8 + view.getUint32(4, true);
  for (let at = 12; at < fileEnd; ) {
    const type = textAt(photo, at);
    const size = view.getUint32(at + 4, true);
    const chunk = photo.slice(at, at + 8 + size + (size % 2));
    at += chunk.length;
    if (type === "EXIF" && orientationIn(chunk.subarray(8)) !== UPRIGHT) return undefined;
    if (type === "VP8X") chunk[8] = (chunk[8] ?? 0) & ~NOTES_IN_WEBP;
    if (type !== "EXIF" && type !== "XMP ") kept.push(chunk);
  }
  const head = photo.slice(0, 12);
  viewOf(head).setUint32(4, 4 + kept.reduce((length, chunk) => length + chunk.length, 0), true);
  return [head, ...kept];
}

/** As phones write it ("+52.3731+004.8922/"), editing programs, and cameras that note their whole way. */
const PLACE_IN_VIDEO = /[+-]\d\d\.\d+[+-]\d{3}\.\d|GPSLatitude|gpmd/;
const LONGEST_PLACE = 50;
const SLICE_BYTES = 1_000_000;

/** Whoever attaches what they recorded of their screen has nothing to be asked. */
export async function videoTellsPlace(video: Blob): Promise<boolean> {
  for (let at = 0; at < video.size; at += SLICE_BYTES) {
    const slice = await video.slice(at, at + SLICE_BYTES + LONGEST_PLACE).arrayBuffer();
    if (PLACE_IN_VIDEO.test(new TextDecoder("latin1").decode(slice))) return true;
  }
  return false;
}
