/*
 * Checks that a release survives being kept as JSON and read back, and that kept text of the wrong
 * shape is cut down to what fits instead of throwing. Both tests go through parseKeptRelease: the
 * first feeds it what releaseToKeep wrote, the second JSON written by hand.
 */
import { expect, it } from "vitest";
import { newReleaseAssetDraft } from "./asset-draft";
import { parseKeptRelease, type ReleaseDraft, releaseToKeep } from "./release-draft";

const uploaded = { url: "https://media.example/x", sha256: "a".repeat(64), size: 4 };
const file = (name: string) => ({
  ...newReleaseAssetDraft(new File(["text"], name, { lastModified: 1 })),
  platforms: ["wasm32"],
});

it("comes back as it was written, with the files that were uploaded and the names of the others", () => {
  const release: ReleaseDraft = {
    application: "32267:ada:app",
    chosen: { from: "tag", tag: { name: "v1", version: "1", commitId: "b".repeat(40) } },
    channel: "lts",
    notes: "Fewer thorns",
    files: [
      { ...file("a.zip"), upload: { status: "uploaded", uploaded } },
      { ...file("b.zip"), upload: { status: "uploading", percent: 40, stalled: false } },
    ],
  };
  const back = parseKeptRelease(JSON.stringify(releaseToKeep(release)));
  const [a, b] = release.files;
  expect(back).toEqual({
    ...release,
    files: [
      { ...a, id: expect.any(String) },
      { ...b, id: expect.any(String), upload: { status: "missing" } },
    ],
  });
  // Ids aren't kept, and reading makes a new draft for each file, so two written and two read ones
  // must give four different ids.
  expect(new Set([...release.files, ...back.files].map(({ id }) => id)).size).toBe(4);
});

it("takes what an older version of the page kept, and nothing that isn't what it should be", () => {
  const label = { name: "a.zip", size: 4, lastModified: 1 };
  // Of the four entries only the first stays: the second has a text where platforms must be a
  // list, the third lacks size and lastModified, and null is no record.
  const { notes, chosen, files } = parseKeptRelease(
    JSON.stringify({
      notes: 3,
      chosen: { tag: "v1" },
      files: [{ file: label }, { file: label, platforms: "wasm32" }, { file: { name: "b.zip" } }, null],
    }),
  );
  expect({ notes, chosen, names: files.map((kept) => kept.filename) }).toEqual({
    notes: "",
    chosen: undefined,
    names: ["a.zip"],
  });
  for (const text of [null, "{", "null", "[]"]) expect(parseKeptRelease(text).files).toEqual([]);
});
