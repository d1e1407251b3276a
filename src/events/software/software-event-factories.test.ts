/*
 * Checks the tags that the factories write for applications, assets and releases, and the errors
 * they throw for bad input. The shared inputs carry stray spaces, duplicates and upper-case hex,
 * so the expected tags show the tidying as well. Written templates also go through `sampleEvent`
 * into the validators, which shows that the reading side accepts them.
 */
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import {
  type ApplicationInput,
  type AssetInput,
  type ReleaseInput,
  SoftwareApplicationFactory,
  SoftwareAssetFactory,
  SoftwareReleaseFactory,
} from "./software-event-factories";
import { isValidSoftwareApplication, isValidSoftwareAsset, isValidSoftwareRelease } from "./software-records";

/**
 * The same key that `sampleEvent` gives its events, so these coordinates belong to the author of
 * those events.
 */
const publisher = "a".repeat(64);
const hedgerow = repoCoordinate(publisher, "hedgerow");
const tidewater = repoCoordinate(publisher, "tidewater");
const applicationCoordinate = `32267:${publisher}:hedge`;
const hash = "AB".repeat(32);

/**
 * The padded ID still has to match the earlier version's `d`, the blank summary must leave no tag,
 * and "nostr " must merge with "nostr".
 */
const application: ApplicationInput = {
  appId: " hedge ",
  name: " Hedge ",
  summary: " ",
  website: "https://hedge.example",
  description: "  # Hedge",
  images: ["https://hedge.example/1.png"],
  topics: ["nostr", "nostr ", "tools"],
  platforms: ["linux-x86_64"],
  repoCoordinates: [tidewater],
  relayHint: "wss://new.example",
  createdAt: 1000,
};

it("an application keeps the repositories and the custom tags of the version before", async () => {
  // The `alt` and `t` tags here belong to the form and give way to the input. The `a` tag without
  // a value is dropped, while `x-shelf` is unknown to the form and stays.
  const before = sampleEvent({
    kind: 32267,
    tags: [
      ["d", "hedge"],
      ["alt", "old"],
      ["a", hedgerow, "wss://old.example", "more"],
      ["a"],
      ["x-shelf", "3"],
      ["a", tidewater, "wss://old.example"],
      ["t", "gone"],
    ],
  });
  const written = await SoftwareApplicationFactory.create({ ...application, baseEvent: before });
  expect(written).toMatchObject({ kind: 32267, created_at: 1000, content: "  # Hedge" });
  expect(isValidSoftwareApplication(sampleEvent(written))).toBe(true);
  // `hedgerow` stays linked though the input names only `tidewater`, and `tidewater` keeps its old
  // relay hint instead of taking the new one.
  expect(written.tags).toEqual([
    ["d", "hedge"],
    ["name", "Hedge"],
    ["url", "https://hedge.example"],
    ["image", "https://hedge.example/1.png"],
    ["t", "nostr"],
    ["t", "tools"],
    ["a", hedgerow, "wss://old.example", "more"],
    ["a", tidewater, "wss://old.example"],
    ["f", "linux-x86_64"],
    ["x-shelf", "3"],
    ["alt", "Software application: Hedge"],
  ]);
});

it("linking an application changes nothing but its links and its source", async () => {
  // Two `repository` tags, because a new source has to replace them all and not just the first.
  const tags = [
    ["d", "hedge"],
    ["alt", "old"],
    ["repository", "one"],
    ["name", "Hedge"],
    ["repository", "two"],
    ["a", hedgerow],
  ];
  const before = sampleEvent({ kind: 32267, tags, content: "About" });
  const link = (repository?: string) =>
    SoftwareApplicationFactory.linkRepositories(before, {
      repoCoordinates: [hedgerow, tidewater],
      relayHint: "wss://new.example",
      createdAt: 1000,
      repository,
    });
  // A blank source counts as none: both old ones stay where they were, and only the missing link
  // is added at the end.
  expect(await link(" ")).toMatchObject({
    content: "About",
    tags: [...tags, ["a", tidewater, "wss://new.example"]],
  });
  // The gaps skip the two `repository` tags, at indexes 2 and 4.
  const [d, alt, , name, , a] = tags;
  expect((await link("three")).tags).toEqual([
    ...[d, alt, name, a, ["repository", "three"]],
    ["a", tidewater, "wss://new.example"],
  ]);
});

/**
 * A size of 0 is a known size and must be written, unlike a missing one. The blank variant must
 * leave no tag.
 */
const asset: AssetInput = {
  applicationCoordinate,
  appId: "hedge",
  version: " 1.0 ",
  filename: "hedge.zip",
  mimeType: "application/zip",
  sha256: hash,
  size: 0,
  platforms: [],
  supportedNips: ["34", "34"],
  variant: " ",
  apkCertificateHashes: [],
  createdAt: 1000,
};

const release: ReleaseInput = {
  applicationCoordinate,
  appId: "hedge",
  version: "1.0",
  channel: "main",
  commit: ` ${"AB".repeat(20)} `,
  notes: "New",
  assets: [
    { eventId: "1".repeat(64), platforms: ["linux-x86_64"] },
    { eventId: "2".repeat(64), relayHint: "wss://a.example", platforms: ["linux-x86_64", "darwin-arm64"] },
  ],
  createdAt: 1000,
};

it("a release and its files are read as they were written", async () => {
  const file = await SoftwareAssetFactory.create(asset);
  expect(isValidSoftwareAsset(sampleEvent(file))).toBe(true);
  expect(file.tags).toEqual([
    ["a", applicationCoordinate],
    ["i", "hedge"],
    ["filename", "hedge.zip"],
    ["m", "application/zip"],
    ["x", "ab".repeat(32)],
    ["size", "0"],
    ["supported_nip", "34"],
    ["version", "1.0"],
    ["alt", "Software release asset: hedge.zip"],
  ]);
  const written = await SoftwareReleaseFactory.create(release);
  expect(isValidSoftwareRelease(sampleEvent(written))).toBe(true);
  // The first asset has no relay hint, so its `e` tag ends after the ID. Both assets name
  // `linux-x86_64`, which is written once.
  expect(written.tags).toEqual([
    ["d", "hedge@1.0"],
    ["a", applicationCoordinate],
    ["i", "hedge"],
    ["version", "1.0"],
    ["c", "main"],
    ["commit", "ab".repeat(20)],
    ["e", "1".repeat(64)],
    ["e", "2".repeat(64), "wss://a.example"],
    ["f", "linux-x86_64"],
    ["f", "darwin-arm64"],
    ["alt", "Software release: hedge 1.0"],
  ]);
});

// Each call breaks one rule and leaves the rest of the input valid. The `30617` coordinate has the
// right identifier but the wrong kind, and `hash.slice(1)` is one digit short.
it.each([
  [
    "Existing application coordinate does not match",
    () =>
      SoftwareApplicationFactory.create({
        ...application,
        baseEvent: sampleEvent({ kind: 32267, tags: [["d", "else"]] }),
      }),
  ],
  [
    "At least one repository coordinate is required",
    () => SoftwareApplicationFactory.create({ ...application, repoCoordinates: [] }),
  ],
  [
    "Asset application coordinate does not match its ID",
    () => SoftwareAssetFactory.create({ ...asset, appId: "hedg" }),
  ],
  ["Asset SHA-256 hash is invalid", () => SoftwareAssetFactory.create({ ...asset, sha256: hash.slice(1) })],
  [
    "Release application coordinate does not match its ID",
    () => SoftwareReleaseFactory.create({ ...release, applicationCoordinate: `30617:${publisher}:hedge` }),
  ],
  ["Release Git commit ID is invalid", () => SoftwareReleaseFactory.create({ ...release, commit: "ab" })],
  ["At least one release asset is required", () => SoftwareReleaseFactory.create({ ...release, assets: [] })],
])("%s", (message, create) => {
  // The factories check their input before they return anything, so the error comes from the call
  // itself and not from a rejected promise.
  expect(create).toThrow(message);
});
