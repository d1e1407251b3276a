/** What a file is to those who look at it; nothing for plain text. */
export type FileKind =
  { kind: "svg" | "markdown" | "binary" } | { kind: "image" | "video" | "audio"; mime: string };

const MARKDOWN_EXTENSIONS = new Set(["md", "markdown"]);

/** In this order: an ogg file is taken for a video. */
const MEDIA_TYPES = [
  [
    "image",
    new Map([
      ["jpg", "image/jpeg"],
      ["jpeg", "image/jpeg"],
      ["png", "image/png"],
      ["gif", "image/gif"],
      ["bmp", "image/bmp"],
      ["webp", "image/webp"],
      ["ico", "image/x-icon"],
      ["tiff", "image/tiff"],
      ["tif", "image/tiff"],
      ["avif", "image/avif"],
    ]),
  ],
  [
    "video",
    new Map([
      ["mp4", "video/mp4"],
      ["webm", "video/webm"],
      ["ogg", "video/ogg"],
      ["mov", "video/quicktime"],
      ["avi", "video/x-msvideo"],
      ["mkv", "video/x-matroska"],
      ["m4v", "video/mp4"],
      ["3gp", "video/3gpp"],
    ]),
  ],
  [
    "audio",
    new Map([
      ["mp3", "audio/mpeg"],
      ["wav", "audio/wav"],
      ["flac", "audio/flac"],
      ["aac", "audio/aac"],
      ["m4a", "audio/mp4"],
      ["opus", "audio/opus"],
      ["aiff", "audio/aiff"],
      ["au", "audio/basic"],
    ]),
  ],
] as const;

/** The kind of a file by its name, and when that says nothing, by its bytes. */
export function fileKindFromPath(path: string, bytes?: Uint8Array): FileKind | undefined {
  if (path.endsWith(".")) return undefined;
  const [, extension] = /\.([^.]+)$/.exec(path.toLowerCase()) ?? []; // a program may be called "md"
  const kind = extension === undefined ? undefined : kindOfExtension(extension);
  return kind ?? (bytes && looksBinary(bytes) ? { kind: "binary" } : undefined);
}

function kindOfExtension(extension: string): FileKind | undefined {
  if (extension === "svg") return { kind: "svg" };
  if (MARKDOWN_EXTENSIONS.has(extension)) return { kind: "markdown" };
  for (const [kind, types] of MEDIA_TYPES) {
    const mime = types.get(extension);
    if (mime !== undefined) return { kind, mime };
  }
  return undefined;
}

/** Text holds no zero bytes. */
export function looksBinary(bytes: Uint8Array): boolean {
  return bytes.subarray(0, 8192).includes(0);
}

export function isMarkdownFilename(name: string): boolean {
  return /\.(md|markdown)$/i.test(name);
}

/** The extension with its dot, in lower case; the empty text when there is none. A dot at the start begins a name. */
export function fileExtensionOf(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot).toLowerCase() : "";
}

export function replaceFileExtension(name: string, extension: string): string {
  return name.slice(0, name.length - fileExtensionOf(name).length) + extension;
}

/** The address with the extension at the end of its path, unless the last part of that has one. */
export function withFileExtension(address: string, extension: string): string {
  if (extension === "" || !URL.canParse(address)) return address;
  const url = new URL(address);
  if (url.pathname.slice(url.pathname.lastIndexOf("/")).includes(".")) return address;
  url.pathname += extension;
  return url.href;
}

/** The bytes as an address that an image element can show. */
export function bytesToDataUrl(bytes: Uint8Array, mime: string): string {
  let binary = "";
  // In blocks: as arguments of one call, the bytes of a large file would not fit on the stack.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  }
  return `data:${mime};base64,${btoa(binary)}`;
}
