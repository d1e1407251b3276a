/*
 * Pins down which versions are offered for a set of tags, and in which order the reasons against
 * publishing are told. The first test also resolves a chosen tag again after the tags have
 * changed. The second starts from a form without problems and overrides a few fields for each
 * case; many cases break two rules at once, to prove which of them is told first.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { SoftwareApplication } from "@/events/software/software-records";
import { newReleaseAssetDraft, type ReleaseAssetDraft } from "./asset-draft";
import {
  chosenBuild,
  plainCertificateHash,
  type ReleaseForm,
  releaseProblem,
  versionChoices,
} from "./release-form";

const [ada, ben] = ["a".repeat(64), "b".repeat(64)];
const commit = (digit: string) => digit.repeat(40);
const application = new SoftwareApplication(
  sampleEvent({
    kind: 32267,
    pubkey: ada,
    tags: [
      ["d", "app"],
      ["name", "App"],
    ],
  }),
);

it("offers each version once, on the commit of the tag that is named exactly like it", () => {
  // "V2.0.0" and "2.0.0" are both version 2.0.0. The later tag replaces the earlier since its name
  // equals the version, yet it stays first in the list, because a Map keeps the place of a key
  // that is set again.
  const choices = versionChoices([
    { name: "V2.0.0", commitId: commit("1") },
    { name: "v1.0", commitId: commit("2") },
    { name: "2.0.0", commitId: commit("3") },
    { name: "version-2", commitId: commit("4") },
  ]);
  expect(choices.map(({ name, version, commitId }) => [name, version, commitId[0]])).toEqual([
    ["2.0.0", "2.0.0", "3"],
    ["v1.0", "1.0", "2"],
    ["version-2", "version-2", "4"],
  ]);
  const [tag] = choices;
  if (!tag) return expect.unreachable();
  // The tag now points to commit 5, which wins over the remembered commit 3. When the tag is gone
  // from the list, the remembered commit is used.
  const moved = versionChoices([{ name: "2.0.0", commitId: commit("5") }]);
  expect(chosenBuild({ from: "tag", tag }, moved)).toEqual({ version: "2.0.0", commit: commit("5") });
  expect(chosenBuild({ from: "tag", tag }, [])).toEqual({ version: "2.0.0", commit: commit("3") });
});

it("tells the first thing that keeps a release from being published", () => {
  const upload = {
    status: "uploaded",
    uploaded: { url: "https://media.example/x", sha256: ada, size: 1 },
  } as const;
  const file = (name: string, changes: Partial<ReleaseAssetDraft> = {}) => ({
    ...newReleaseAssetDraft(new File(["x"], name)),
    upload,
    ...changes,
  });
  // An empty commit and empty notes are no problem; only a commit that was filled in has to be a
  // full id.
  const whole: ReleaseForm = {
    pubkey: ada,
    application,
    existingVersions: ["1.0"],
    tagOfTypedVersion: undefined,
    version: "2.0",
    commit: "",
    channel: "main",
    notes: "",
    drafts: [file("app.zip")],
  };
  const problem = (changes: Partial<ReleaseForm>) => releaseProblem({ ...whole, ...changes });
  const tagOfTypedVersion = { name: "v2.0", version: "2.0", commitId: commit("1") };
  expect(problem({})).toBeUndefined();
  expect(problem({ pubkey: undefined, version: "" })).toBe("Log in to publish a release.");
  expect(problem({ pubkey: ben, version: "" })).toBe("Select an application you publish.");
  expect(problem({ version: "", channel: "" })).toBe("Enter a release version.");
  expect(problem({ version: "1.0", channel: "" })).toBe("App already has a 1.0 release.");
  expect(problem({ tagOfTypedVersion, channel: "" })).toBe("Use the v2.0 Git tag for this version.");
  expect(problem({ channel: " ", commit: "abc" })).toBe("Enter a release channel.");
  expect(problem({ commit: "abc", drafts: [] })).toMatch(/^The build commit must be a full/);
  expect(problem({ notes: "nsec1qqqq", drafts: [] })).toMatch(/^Secret key detected/);
  // The key sits in a detail of a file here, so the search has to cover the drafts and not just
  // the notes.
  expect(problem({ drafts: [file("a", { variant: "nsec1qqqq" })] })).toMatch(/^Secret key detected/);
  expect(problem({ drafts: [] })).toBe("Add at least one release file.");
  expect(problem({ drafts: [file("a", { upload: { status: "queued" } })] })).toMatch(/^Wait for every/);
  // The first file passes. The second lacks a MIME type too, but its commit is told first.
  expect(problem({ drafts: [file("a"), file("b", { commit: "abc", mimeType: "" })] })).toBe(
    "b has an invalid build commit ID.",
  );
  expect(problem({ drafts: [file("a", { mimeType: " " })] })).toBe("a needs a MIME type.");
  const apk = (...hashes: string[]) =>
    problem({ drafts: [file("a.apk", { versionCode: "7", apkCertificateHashes: hashes })] });
  // 32 pairs joined by colons; without the colons and in small letters they are the 64 digits that
  // a hash needs.
  const printed = Array.from({ length: 32 }, () => "AB").join(":");
  expect(apk(plainCertificateHash(printed))).toBeUndefined();
  // One good hash doesn't make up for a bad one: slice(3) cuts off a pair with its colon and
  // leaves only 31.
  for (const hashes of [[], [ada, printed.slice(3)]])
    expect(apk(...hashes)).toBe("a.apk needs an Android version code and APK certificate hash.");
});
