import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { photoWithoutNotes } from "./photo-notes";

// Each photo says in every way that its format has that it was taken in Amsterdam.
const readPhoto = async (name: string) =>
  new Uint8Array(await readFile(new URL(`photos-with-notes/${name}`, import.meta.url)));
const clean = (photo: Uint8Array<ArrayBuffer>) => Buffer.concat(photoWithoutNotes(photo) ?? []);

test.each(["gate.jpg", "gate.png", "gate.webp"])("nothing in %s tells where it was taken", async (name) => {
  const photo = await readPhoto(name);
  const cleaned = clean(photo);
  expect(cleaned.length).toBeGreaterThan(300);
  expect(cleaned.toString("latin1")).not.toMatch(/Amsterdam|GPS|xmp/i);
  expect(clean(Uint8Array.from(cleaned)).equals(cleaned)).toBe(true);
});

test("a photo that can't be followed to its end is left to whoever can draw it", async () => {
  const photo = await readPhoto("gate.jpg");
  for (const length of [0, 3, 300, 2100]) expect(photoWithoutNotes(photo.slice(0, length))).toBeUndefined();
  expect(photoWithoutNotes(new TextEncoder().encode("ftypheic"))).toBeUndefined();
});
