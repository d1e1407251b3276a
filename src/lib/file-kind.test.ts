/*
 * Checks how names and bytes decide what a file is, how extensions are read and set, and how bytes
 * become data addresses. The three byte samples feed the table of kinds, where a known extension
 * wins over the bytes.
 */
import { expect, it } from "vitest";
import {
  bytesToDataUrl,
  fileExtensionOf,
  fileKindFromPath,
  replaceFileExtension,
  withFileExtension,
} from "./file-kind";

const text = new Uint8Array([65, 66]);
const binary = new Uint8Array([65, 0, 66]);
/**
 * The first zero stands at index 8192, just behind the 8192 bytes that looksBinary reads, so this
 * sample passes for text.
 */
const lateZero = new Uint8Array(9000).fill(65, 0, 8192);

it.each([
  ["logo.SVG", undefined, { kind: "svg" }],
  ["docs/README.md", binary, { kind: "markdown" }],
  ["a.png", undefined, { kind: "image", mime: "image/png" }],
  ["a.ogg", undefined, { kind: "video", mime: "video/ogg" }],
  ["a.mp3", undefined, { kind: "audio", mime: "audio/mpeg" }],
  ["a.bin", binary, { kind: "binary" }],
  ["a.bin", lateZero, undefined],
  ["a.bin", text, undefined],
  ["a.constructor", undefined, undefined],
  ["Makefile", undefined, undefined],
  ["md", text, undefined],
  ["svg", binary, { kind: "binary" }],
  ["odd.", binary, undefined],
])("takes %s for what it is", (path, bytes, kind) => {
  expect(fileKindFromPath(path, bytes)).toEqual(kind);
});

it("finds and replaces extensions, but leaves hidden files their names", () => {
  expect(fileExtensionOf("photo.HEIC")).toBe(".heic");
  expect(fileExtensionOf(".env")).toBe("");
  expect(replaceFileExtension("photo.HEIC", ".jpg")).toBe("photo.jpg");
  expect(replaceFileExtension(".env", ".jpg")).toBe(".env.jpg");
  // The extension joins the path, so the query stays behind it.
  expect(withFileExtension("https://media.example/abc?x=1", ".png")).toBe(
    "https://media.example/abc.png?x=1",
  );
  expect(withFileExtension("https://media.example/abc.webp", ".png")).toBe("https://media.example/abc.webp");
});

it("turns large files into data addresses", () => {
  // A million bytes take 31 blocks of 0x8000, the last one partly filled, and cover all byte
  // values across the block borders.
  const bytes = new Uint8Array(1_000_000).map((_, index) => index % 256);
  const address = bytesToDataUrl(bytes, "image/png");
  expect(address.slice(0, 22)).toBe("data:image/png;base64,");
  expect(Buffer.from(address.slice(22), "base64").equals(bytes)).toBe(true);
});
