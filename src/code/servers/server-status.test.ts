/*
 * Pins down how server statuses are condensed into tones, reported per server and put into words.
 * The tables pair inputs with exact results, so a change of wording or priority shows up here.
 * Nothing is fetched: small hand-made states and sample events stand in for the pool.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { CloneUrlState, ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { sampleInfoRefs } from "@/git/wire/sample-info-refs";
import { branchRef } from "@/lib/ref-name";
import { buildServerRefStatuses, healthTones } from "./server-status";
import { type SourceFacts, servesPreviousState, sourceNotes } from "./source-notes";

// The tones are ordered by kind, not by server: an error listed first still ends up last. Five
// statuses shrink to three tones, yet a single error among them keeps its place. Fewer than three
// statuses aren't padded.
it.each<[ServerRefStatus[], string]>([
  [["match", "error", "match"], "success success error"],
  [["match", "match", "match", "match", "match"], "success success success"],
  [["error", "match", "match", "match", "match"], "success success error"],
  [["behind", "behind", "error", "error"], "warning warning error"],
  [["unknown", "connected", "behind", "error"], "warning connected error"],
  [["match"], "success"],
])("shows the health of %s as %s", (statuses, tones) => {
  expect(healthTones(statuses).join(" ")).toBe(tones);
});

it("tells each server's word on the shown ref, in the order of the clone URLs", () => {
  const answered = {
    status: "ok",
    usesProxy: true,
    refStatus: new Map([[branchRef("main"), "behind" as const]]),
    infoRefs: sampleInfoRefs({ "refs/heads/main": "abc" }),
  } as const;
  // The map holds "b" before "a" and lacks "c", which shows that order and length come from the
  // list of clone URLs. For "a" the permanent failure outweighs the "behind" recorded for the ref.
  const urls = new Map<string, CloneUrlState>([
    ["b", { url: "b", ...answered }],
    ["a", { url: "a", ...answered, status: "permanent-failure", lastErrorKind: "not-git" }],
  ]);
  expect(buildServerRefStatuses("refs/heads/main", urls, ["a", "b", "c"])).toMatchObject([
    { url: "a", status: "error", errorKind: "not-git", usesProxy: true },
    { url: "b", status: "behind", serverCommit: "abc", missingHead: true },
    { url: "c", status: "unknown", usesProxy: false },
  ]);
  // Without a ref the server's overall status is reported, here "behind" from its one branch.
  expect(buildServerRefStatuses(undefined, urls, ["b"])[0]?.status).toBe("behind");
});

const ahead = { gitIsAhead: true, hasState: true };
const otherRef = { showsOtherRef: true, hasCurrentRef: true };
// Each row names only the facts that differ from the plain case below. An empty text means that no
// note is expected. The text on an older state ends in a separator because ServerSourceRow appends
// the time.
it.each<[string, Partial<SourceFacts>, string]>([
  ["has the signed commits", { status: "match" }, ""],
  [
    "lacks the shown ref",
    { showsOtherRef: true, hasCurrentRef: false },
    "doesn't have this ref — will show default branch",
  ],
  ["has newer commits", { status: "behind", ...ahead }, "commits not yet announced on Nostr"],
  [
    "has newer commits of the shown ref",
    { status: "behind", ...ahead, ...otherRef, currentRefStatus: "behind" },
    "this ref not yet announced on Nostr",
  ],
  [
    "stands beside one that is ahead",
    { status: "match", ...ahead },
    "serving Nostr state · another server has unannounced commits",
  ],
  [
    "has a ref that nobody signed",
    { status: "match", ...otherRef, currentRefIsSigned: false },
    "this ref not yet announced on Nostr",
  ],
  ["has another commit", { status: "behind" }, "differs from nostr state"],
  [
    "has a later commit of its own",
    { status: "behind", difference: "diverged" },
    "commit diverged from nostr state",
  ],
  ["hasn't caught up", { status: "behind", servesOlderState: true }, "serving older Nostr state ·"],
])("says of a server that %s: %s", (_, facts, text) => {
  // A server that matches the signed state on the default branch, for which sourceNotes has
  // nothing to say.
  const plain: SourceFacts = {
    status: "match",
    hasState: true,
    gitIsAhead: false,
    servesOlderState: false,
    showsOtherRef: false,
    hasCurrentRef: undefined,
    currentRefIsSigned: undefined,
    currentRefStatus: undefined,
    difference: "plain",
  };
  // Joining all notes makes an unexpected extra one fail the test as well.
  expect(
    sourceNotes({ ...plain, ...facts })
      .map((note) => note.text)
      .join(", "),
  ).toBe(text);
});

it("calls a server merely late only when it has the commits of the state before", () => {
  const main = branchRef("main");
  // The tag's name is the full ref and its value the commit, which is what gets compared with the
  // server's refs.
  const before = sampleEvent({
    kind: 30618,
    tags: [
      ["d", "garden"],
      [main, "abc1234"],
    ],
  });
  // The branch is "behind" in every case, so only the commit and the presence of an earlier state
  // decide the outcome.
  const server = (commit: string) => ({
    refStatus: new Map([[main, "behind" as const]]),
    infoRefs: sampleInfoRefs({ [main]: commit }),
  });
  expect(servesPreviousState(server("abc1234"), before)).toBe(true);
  expect(servesPreviousState(server("fff9999"), before)).toBe(false);
  expect(servesPreviousState(server("abc1234"), undefined)).toBe(false);
});
