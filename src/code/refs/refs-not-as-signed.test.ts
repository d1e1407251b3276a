/*
 * Checks how refs with a known status are sorted and put into a sentence, which servers are listed
 * for a ref, and which short text describes the standing of the signed state. The tables give
 * partial inputs that are laid over a neutral base, so a row shows what matters for its text. The
 * summaries are compared as one joined string, although the code returns them in parts.
 */
import { expect, it } from "vitest";
import { sampleInfoRefs } from "@/git/wire/sample-info-refs";
import type { RefVerificationStatus, RefWithStatus } from "./ref-verification";
import { findDiscrepancies, serverCommitsOf, summarizeDiscrepancies } from "./refs-not-as-signed";
import { type StateStandingInput, stateStanding } from "./state-standing";

function ref(name: string, status: RefVerificationStatus): RefWithStatus {
  // A mismatch needs a signed commit and a server's commit to fit its type, and state-behind takes
  // the same object. old-state would need still more fields, so it is turned into verified.
  const standing =
    status === "mismatch" || status === "state-behind"
      ? { status, stateCommit: "a", serverUrl: "https://git.example", serverCommit: "c" }
      : { status: status === "old-state" ? ("verified" as const) : status };
  return {
    name,
    linkName: name,
    hash: "b",
    isBranch: true,
    isTag: false,
    isDefault: name === "main",
    effectiveSource: "nostr",
    ...standing,
  };
}

/**
 * One ref for each status that can count as a discrepancy. Only the first is the default branch,
 * because the builder goes by the name "main".
 */
const [ahead, next, extra] = [
  ref("main", "state-behind"),
  ref("next", "mismatch"),
  ref("extra", "git-server-only"),
];
const git = { stateBehindGit: true };
const nostr = { stateBehindGit: true, sourceIsNostr: true };

// In the second row main is state-behind but stateBehindGit is false, so two of three refs count.
// In the sixth, main is named and the rest are added up: one more differing ref and one git-only
// ref make "2 other refs". In the last there is no default branch, so the refs are counted instead
// and the git-only one is told apart.
it.each<[RefWithStatus[], Partial<Parameters<typeof summarizeDiscrepancies>[1]>, string]>([
  [[next], {}, "1 ref differ across git servers"],
  [[ahead, next, ref("old", "mismatch")], {}, "2 refs differ across git servers"],
  [
    [next, extra, ref("more", "git-server-only")],
    {},
    "1 ref differ across git servers, 2 git-server-only refs",
  ],
  [[ahead], git, "main is ahead of nostr"],
  [
    [ahead, next],
    { ...git, aheadDistance: "3 days" },
    "main is ahead of nostr by 3 days, 1 other ref differ",
  ],
  [
    [ahead, next, extra],
    { ...nostr, aheadDistance: "3 days" },
    "git servers: main ahead of nostr by 3 days, 2 other refs differ",
  ],
  [[next, extra], nostr, "git servers: 1 ref ahead of nostr, 1 git-server-only ref"],
])("summarizes case %#", (refs, given, text) => {
  // The same stateBehindGit goes to both functions, as the summary relies on lists that were made
  // with it.
  const situation = { stateBehindGit: false, sourceIsNostr: false, aheadDistance: undefined, ...given };
  const {
    before,
    branch = "",
    after,
  } = summarizeDiscrepancies(findDiscrepancies(refs, situation.stateBehindGit), situation);
  expect(before + branch + after).toBe(text);
});

// The map has b before a, but the clone URLs decide the order. c is dropped as untested although
// it has infoRefs, and d because the map has no entry for it.
it("lists what servers have for a ref in the order of the clone URLs, once they were asked", () => {
  const server = (url: string, status: "ok" | "untested") =>
    [
      url,
      {
        url,
        status,
        usesProxy: false,
        refStatus: new Map(),
        infoRefs: sampleInfoRefs({ "refs/heads/next": url }),
      },
    ] as const;
  const urls = new Map([server("b", "ok"), server("a", "ok"), server("c", "untested")]);
  expect(serverCommitsOf(next, urls, ["a", "b", "c", "d"]).map(({ url }) => url)).toEqual(["a", "b"]);
});

// Some rows set two things at once to show which one wins: being manual or having servers ahead
// both take the place of the count of differing refs.
it.each<[Partial<StateStandingInput>, string | undefined]>([
  [{}, "all git servers in sync"],
  [{ allAnswered: false }, undefined],
  [{ someAhead: true }, undefined],
  [{ showsNostr: false }, undefined],
  [{ mismatchCount: 1 }, "1 ref differs"],
  [{ mismatchCount: 2 }, "2 refs differ"],
  [{ mismatchCount: 2, isManual: true }, "manual"],
  [{ mismatchCount: 2, stateBehindGit: true }, "git servers ahead of nostr"],
  [{ stateBehindGit: true, showsNostr: false }, "ahead of nostr"],
  [{ hasNoState: true, showsNostr: false }, "no Nostr state"],
])("tells the standing of %o as %s", (input, text) => {
  // The base is the fully synced case, so an empty input gives "all git servers in sync".
  const inSync = {
    showsNostr: true,
    isManual: false,
    hasNoState: false,
    allAnswered: true,
    someAhead: false,
    stateBehindGit: false,
    mismatchCount: 0,
  };
  expect(stateStanding({ ...inSync, ...input })?.text).toBe(text);
});
