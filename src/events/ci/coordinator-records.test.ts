/*
 * Starts from one valid sample event per CI record format and swaps in tags to probe the rules of
 * its validator from both sides. Accepted and refused variants run through the same table of
 * validators; the last two tests wrap variants in the record classes and read them back. The
 * samples must stay valid, or the refusals would pass for the wrong reason.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  CiCoordinatorAdvertisement,
  CiRepositoryStatus,
  CiRequestReadinessList,
  formatCoordinatorPolicy,
  isCiCoordinatorAdvertisement,
  isCiProviderAdvertisement,
  isCiRepositoryStatus,
  isCiRequestReadinessList,
  isCiServiceControl,
} from "./coordinator-records";

/**
 * Validators measure an expiration against the event's own date, not the clock, so a date this far
 * back works.
 */
const NOW = 1000;
/**
 * 64 lowercase hex digits, as the pubkey pattern demands; the coordinate below needs an owner too.
 */
const ada = "ad".repeat(32);
const repository = `30617:${ada}:tools`;
const relay = "wss://relay.example";
/**
 * Takes text as well, so that malformed times can be written.
 */
const until = (seconds: number | string) => ["expiration", `${seconds}`];
/**
 * Family and selector must match for advertisements and statuses: `linux` is what stands before
 * the colon in `linux:x64`.
 */
const runners = [
  ["W", "linux"],
  ["R", "linux:x64"],
];

/**
 * Expirations of the first three sit exactly on their limit, 1800 or 86,400 seconds after `NOW`,
 * so one second more must fail. A provider has no such limit and gets a year.
 */
const bases = {
  advertisement: { kind: 19843, tags: [["M", "open"], ["X", "automatic"], ...runners, until(NOW + 1800)] },
  readiness: { kind: 19844, tags: [["a", repository], ["p", ada, relay], until(NOW + 86_400)] },
  status: {
    kind: 39844,
    tags: [["d", repository], ["a", repository], ["s", "acting"], ...runners, until(NOW + 86_400)],
  },
  request: {
    kind: 9843,
    tags: [
      ["a", repository, relay],
      ["p", ada],
    ],
  },
  provider: { kind: 19845, tags: [...runners, until(NOW + 31_536_000)] },
};
type Format = keyof typeof bases;
const isValid: Record<Format, (event: NostrEvent) => boolean> = {
  advertisement: isCiCoordinatorAdvertisement,
  readiness: isCiRequestReadinessList,
  status: isCiRepositoryStatus,
  request: isCiServiceControl,
  provider: isCiProviderAdvertisement,
};

/** The base with other tags in place of those of the same names. */
function variant(format: Format, tags: string[][] = [], more: Partial<NostrEvent> = {}): NostrEvent {
  // Replacing by name drops all base tags of that name, so a row that gives one `W` must give
  // whatever else of `W` it needs. New tags come after the kept ones, in the order given.
  const names = tags.map(([name]) => name);
  const kept = bases[format].tags.filter(([name]) => !names.includes(name));
  return sampleEvent({ kind: bases[format].kind, created_at: NOW, tags: [...kept, ...tags], ...more });
}

/**
 * Without arguments the tag names no relay, which is one of the refused cases.
 */
const secretsKey = (...rest: string[]) => ["secrets-key", "nip44-v2", ada, ...rest];

describe("accepts", () => {
  // Unknown policies pass, because only the presence of a single value is checked; runner names
  // are compared in lowercase and without repeats. A family ends at the first colon, so
  // `linux:x64:` still belongs to `linux`. In a readiness list, the same repository with and
  // without a relay makes two different tags, not a duplicate. Providers need a family and a
  // selector, but these need not match.
  it.each<[Format, string, string[][]]>([
    ["advertisement", "the sample", []],
    ["advertisement", "a policy of tomorrow", [["M", "lottery"]]],
    ["advertisement", "a recipient of secrets", [secretsKey(relay, "ws://localhost:7000")]],
    [
      "advertisement",
      "runners in capitals",
      [
        ["W", "Linux"],
        ["W", "linux"],
        ["R", "LINUX:x64"],
      ],
    ],
    ["advertisement", "a selector of several parts", [["R", "linux:x64:"]]],
    ["readiness", "the sample", []],
    ["readiness", "nothing supported", [until(NOW + 1)]],
    [
      "readiness",
      "a repository with and without a relay",
      [
        ["a", repository],
        ["a", repository, relay],
      ],
    ],
    ["status", "the sample", []],
    [
      "status",
      "secrets of all ages",
      [
        ["secret", "A"],
        ["secret", "_B2", ada, "5"],
        ["secret", "C", ada, "5", "sealed"],
      ],
    ],
    ["request", "the sample", []],
    ["provider", "the sample", []],
    ["provider", "runners that don't fit together", [["R", "any"]]],
  ])("%s: %s", (format, _, tags) => {
    expect(isValid[format](variant(format, tags))).toBe(true);
  });
});

describe("refuses", () => {
  // Times must be plain digits: `+1009` and `1009.0` fail although `Number` would read both, and
  // 9007199254740992 is one more than the largest safe integer. Two expirations fail even if
  // either alone would do. Families and selectors are checked in both directions, hence a row for
  // each. A relay must already be in its normalized form, without the closing slash. The `p` tag
  // of a request takes no relay, unlike that of a readiness list.
  it.each<[Format, string, string[][], Partial<NostrEvent>?]>([
    ["advertisement", "a second too long", [until(NOW + 1801)]],
    ["advertisement", "over before it began", [until(NOW)]],
    ["advertisement", "two expirations", [until(NOW + 1), until(NOW + 2)]],
    ["advertisement", "a time with a sign", [until(`+${NOW + 9}`)]],
    ["advertisement", "a time with a fraction", [until(`${NOW + 9}.0`)]],
    ["advertisement", "content", [], { content: "hello" }],
    ["advertisement", "an identifier", [["d", ""]]],
    [
      "advertisement",
      "two billing policies",
      [
        ["B", "not-required"],
        ["B", "out-of-band"],
      ],
    ],
    [
      "advertisement",
      "a selector without family",
      [
        ["R", "windows:x64"],
        ["R", "linux:x64"],
      ],
    ],
    [
      "advertisement",
      "a family without selector",
      [
        ["W", "linux"],
        ["W", "windows"],
      ],
    ],
    ["advertisement", "a selector that ends with its colon", [["R", "linux:"]]],
    [
      "advertisement",
      "a selector that begins with it",
      [
        ["W", ""],
        ["R", ":x64"],
      ],
    ],
    ["advertisement", "secrets without a relay", [secretsKey()]],
    ["advertisement", "a relay written otherwise", [secretsKey(`${relay}/`)]],
    ["advertisement", "a relay twice", [secretsKey(relay, relay)]],
    ["advertisement", "a relay that is a page", [secretsKey("https://relay.example")]],
    ["advertisement", "a key too short", [["secrets-key", "nip44-v2", ada.slice(1), relay]]],
    ["readiness", "a second too long", [until(NOW + 86_401)]],
    ["readiness", "one more element", [["a", repository, relay, ""]]],
    ["readiness", "a person in capitals", [["p", ada.toUpperCase()]]],
    [
      "readiness",
      "the same twice",
      [
        ["p", ada],
        ["p", ada],
      ],
    ],
    [
      "status",
      "another copy in first place",
      [
        ["a", `${repository}2`],
        ["a", repository],
      ],
    ],
    ["status", "a secret in small letters", [["secret", "token"]]],
    ["status", "a secret's source without a time", [["secret", "TOKEN", ada]]],
    ["status", "another state", [["s", "idle"]]],
    ["request", "a relay beside the coordinator", [["p", ada, relay]]],
    ["request", "an expiration", [until(NOW + 9)]],
    [
      "request",
      "two repositories",
      [
        ["a", repository],
        ["a", repository],
      ],
    ],
    ["provider", "a time beyond all numbers", [until("9007199254740992")]],
  ])("%s: %s", (format, _, tags, more) => {
    // `more` overrides fields of the event itself, such as `content`.
    expect(isValid[format](variant(format, tags, more))).toBe(false);
  });
});

it("reads what a coordinator says of itself", () => {
  const advertisement = new CiCoordinatorAdvertisement(
    variant("advertisement", [
      ["M", "lottery"],
      ["B", "out-of-band"],
      ["software", "loom", "1.2"],
      secretsKey(relay),
    ]),
  );
  // `lottery` passes validation but is none of the known policies, so the getter gives undefined
  // and the label falls back.
  expect(formatCoordinatorPolicy(advertisement.admissionPolicy)).toBe("Not advertised");
  expect(formatCoordinatorPolicy(advertisement.billingPolicy)).toBe("out of band");
  expect([advertisement.software, advertisement.version]).toEqual(["loom", "1.2"]);
  expect(advertisement.secretsRecipient).toEqual({ pubkey: ada, relays: [relay] });
  // Here the clock does count: the record expires at 2800, long past, and can still be constructed
  // and read.
  expect(advertisement.isLive).toBe(false);
  // The constructor validates again, so an event of another format can't be wrapped by mistake.
  expect(() => new CiCoordinatorAdvertisement(variant("readiness"))).toThrow(
    "Invalid CI coordinator advertisement",
  );
});

it("reads which repositories it would serve, and what it holds for one", () => {
  const readiness = new CiRequestReadinessList(variant("readiness"));
  // This coordinate is not in the list; ada's `p` tag covers it. The next line leaves out her
  // pubkey, and the owner inside the coordinate does not make up for that.
  expect(readiness.supportsRepository([`30617:${ada}:other`], [ada])).toBe(true);
  expect(readiness.supportsRepository([`30617:${ada}:other`], [])).toBe(false);
  // Repeated workflow paths are no breach of the format; they are reduced to one on reading.
  const status = new CiRepositoryStatus(
    variant("status", [
      ["secret", "A"],
      ["secret", "B", ada, "5", "sealed"],
      ["workflow-path", "ci.yml"],
      ["workflow-path", "ci.yml"],
    ]),
  );
  // A secret without a source has only its name and counts as unsealed; `5` becomes a number.
  expect(status.secrets).toEqual([
    { name: "A", sealed: false },
    { name: "B", sourcePubkey: ada, createdAt: 5, sealed: true },
  ]);
  expect(status.workflowPaths).toEqual(["ci.yml"]);
});
