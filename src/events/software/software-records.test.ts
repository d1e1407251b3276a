/*
 * Feeds sample events to the validity checks and to the classes that read applications, releases
 * and assets. The release cases start from tags that pass and change or add a few, so a failing
 * row points at the rule concerned. The others pin down values that are derived and not just read:
 * the address of a release's application, its commit, links to the web, and the file name and size
 * of an asset.
 */
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  isValidSoftwareAsset,
  isValidSoftwareRelease,
  releaseApplicationAddress,
  SoftwareApplication,
  SoftwareAsset,
  SoftwareRelease,
} from "./software-records";

const [publisher, other] = ["a".repeat(64), "b".repeat(64)];
const hash = "c".repeat(64);

describe("releases", () => {
  const release = (...tags: string[][]) => sampleEvent({ kind: 30063, pubkey: publisher, tags });
  const valid = [
    ["d", "app@1.0"],
    ["i", "app"],
    ["version", "1.0"],
    ["c", "main"],
    ["e", hash, ""],
    ["e", "x"],
  ];

  it.each([
    ["complete", valid, true],
    ["of another version", valid.map((tag) => (tag[0] === "version" ? ["version", "2.0"] : tag)), false],
    ["without files", valid.filter(([name]) => name !== "e"), false],
    ["without a channel", valid.filter(([name]) => name !== "c"), false],
  ])("%s", (_, tags, expected) => {
    expect(isValidSoftwareRelease(release(...tags))).toBe(expected);
  });

  // The first row also shows that a pubkey in capitals comes out in small letters. In the second,
  // one address has the wrong identifier and the other the wrong kind, so both are passed over and
  // the release's own pubkey is used.
  it.each([
    [
      "the one it names",
      [["a", `32267:${other.toUpperCase()}:app`, "wss://relay.example"]],
      other,
      ["wss://relay.example"],
    ],
    [
      "its author's when it names another",
      [
        ["a", `32267:${other}:else`],
        ["a", `30617:${other}:app`],
      ],
      publisher,
      [],
    ],
  ])("belong to %s", (_, tags, pubkey, relayHints) => {
    const event = release(...valid, ...tags);
    expect(releaseApplicationAddress(event)).toEqual({ kind: 32267, pubkey, identifier: "app", relayHints });
    expect(new SoftwareRelease(event).applicationCoordinate).toBe(`32267:${pubkey}:app`);
  });

  it("read commit and files", () => {
    const read = new SoftwareRelease(release(...valid, ["commit", ` ${"AB".repeat(20)} `]));
    // toEqual treats an undefined relayHint as absent, so the id is enough here.
    expect([read.commit, read.assets]).toEqual(["ab".repeat(20), [{ id: hash }]]);
  });
});

it("an application links to web pages only", () => {
  const tags = [
    ["d", "app"],
    ["name", "App"],
    ["url", "javascript:alert(1)"],
    ["icon", "https://A.example"],
  ];
  const application = new SoftwareApplication(sampleEvent({ kind: 32267, tags }));
  expect([application.website, application.icon]).toEqual([undefined, "https://a.example/"]);
  // Only the d tag is left, and an application without a name is refused.
  expect(() => new SoftwareApplication(sampleEvent({ kind: 32267, tags: tags.slice(0, 1) }))).toThrow(
    "Invalid software application event",
  );
});

it.each([
  [
    [
      ["filename", "App.apk"],
      ["url", "https://a.example/b.apk"],
    ],
    "App.apk",
  ],
  [[["url", "https://a.example/x/My%20App.apk"]], "My App.apk"],
  [[["url", `https://a.example/${hash}`]], "app-1.0.apk"],
  [[["url", `https://a.example/${hash}.zip`]], "app-1.0.apk"],
  [
    [
      ["m", "application/zip"],
      ["url", `https://a.example/${hash}.zip`],
    ],
    "app-1.0.zip",
  ],
  [[["url", "https://a.example/%E0%A4%A"]], "app-1.0.apk"],
  [[], "app-1.0.apk"],
])("an asset with %j is saved as %s", (tags, filename) => {
  const type = "application/vnd.android.package-archive";
  // The row's tags come first because the first tag of a name wins: application/zip in a row hides
  // the type given here. Number() would read the size 1e3 as 1000, but only plain digits are
  // accepted.
  const event = sampleEvent({
    kind: 3063,
    tags: [...tags, ["i", "app"], ["version", "1.0"], ["m", type], ["x", hash], ["size", "1e3"]],
  });
  expect(isValidSoftwareAsset(event)).toBe(true);
  expect([new SoftwareAsset(event).filename, new SoftwareAsset(event).size]).toEqual([filename, undefined]);
});

it.each([
  ["1000", 1000],
  ["0", undefined],
  ["000", undefined],
  ["-1", undefined],
  ["", undefined],
])("an asset whose size is given as '%s' has %s bytes", (text, size) => {
  const named = [
    ["i", "app"],
    ["version", "1.0"],
    ["m", "application/zip"],
    ["x", hash],
    ["url", "https://a.example/b.zip"],
  ];
  const event = sampleEvent({ kind: 3063, tags: [...named, ["size", text]] });
  expect(new SoftwareAsset(event).size).toBe(size);
});
