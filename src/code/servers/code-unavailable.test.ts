/*
 * Tests the classification of a single server and the overall reason given for missing code.
 * Server states are built from a healthy default plus a few changes, so that each case shows just
 * what matters to it. The first test is a table of states and expected results; the second feeds
 * whole sets of servers through the description and compares the resulting kind.
 */
import { expect, test } from "vitest";
import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import { sampleInfoRefs } from "@/git/wire/sample-info-refs";
import type { RefListItem } from "../refs/ref-list";
import {
  type CodeUnavailableDetail,
  classifyServerAvailability,
  describeCodeUnavailable,
  type ServerAvailability,
} from "./code-unavailable";

/**
 * `a` is the commit that both tests request, and `b` stands for some other commit. Both have the
 * 40 characters of a SHA-1 id.
 */
const [a, b] = ["a".repeat(40), "b".repeat(40)];

/**
 * Every named ref points at `a`. The change is spread last, so it can override even the status and
 * refs of the healthy default.
 */
function server(change: Partial<CloneUrlState> = {}, ...names: string[]): CloneUrlState {
  const infoRefs = sampleInfoRefs(Object.fromEntries(names.map((name) => [name, a])));
  const known = { url: "one", usesProxy: false, refStatus: new Map() };
  return { ...known, status: "ok", infoRefs, ...change };
}

const main = "refs/heads/main";
const missing: CodeUnavailableDetail = { kind: "commit-missing", requestedRef: "main", requestedCommit: a };
/**
 * Without a second argument the fetch was for the requested commit. `answered("ok", b)` succeeded
 * for another one, which proves nothing about `a`.
 */
const answered = (result: "ok" | "object-missing" | "fetch-error", commitHash = a) => ({
  lastObjectFetch: { commitHash, result },
});

// Some rows pin down precedence: a failed status wins although `main` is listed, and a tag named
// main does not count as a branch. The last row requests no commit, so a fetch of `b` is enough
// for "has-code".
test.each<[ServerAvailability, CloneUrlState | undefined, CodeUnavailableDetail?]>([
  ["checking", undefined],
  ["checking", server({ status: "untested" })],
  ["not-found", server({ status: "permanent-failure", lastErrorKind: "http-error" }, main)],
  ["connection-error", server({ status: "error", lastErrorKind: "network" }, main)],
  ["empty", server({}, "refs/tags/main")],
  ["branch-not-found", server({}, "refs/heads/other")],
  ["unconfirmed", server({}, main)],
  ["unconfirmed", server(answered("ok", b), main)],
  ["has-code", server(answered("ok"), main)],
  ["commit-missing", server(answered("object-missing"), main)],
  ["fetch-error", server(answered("fetch-error"), main)],
  ["has-code", server(answered("ok", b), main), { kind: "no-branches" }],
])("a server is %s", (availability, state, detail = missing) => {
  expect(classifyServerAvailability(state, detail)).toBe(availability);
});

test("tells why there is no code, from what the servers did", () => {
  const branch: RefListItem = {
    name: "main",
    linkName: "main",
    hash: a,
    isBranch: true,
    isTag: false,
    isDefault: true,
  };
  const requested = { commitId: a, refLabel: "main" };
  // The map is keyed by position because all sample servers share the URL "one" and would
  // otherwise overwrite each other.
  const kindFor = (refs: RefListItem[], ...servers: CloneUrlState[]) =>
    describeCodeUnavailable({ urls: new Map(servers.map((one, i) => [`${i}`, one])) }, refs, requested).detail
      .kind;
  expect(kindFor([], server({ status: "error" }))).toBe("no-servers");
  // One reachable server is enough to change the reason, even beside a failed one.
  expect(kindFor([], server({ status: "error" }), server())).toBe("no-branches");
  expect(kindFor([branch], server(answered("object-missing")))).toBe("commit-missing");
  // A refusal counts only when it is unanimous; the failed server might still have the commit.
  expect(kindFor([branch], server(answered("object-missing")), server({ status: "error" }))).toBe(
    "fetch-failed",
  );
  expect(kindFor([branch], server(answered("object-missing", b)))).toBe("fetch-failed");
});
