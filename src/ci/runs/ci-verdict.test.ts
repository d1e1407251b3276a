/*
 * Checks which runs decide the verdict on a commit. A table row gives its reports in short form;
 * `markFor` turns them into workflow results, works out the trust in their signers, and returns
 * the verdict's summary and trust label as one string to compare. What the signers are worth is
 * fixed up here: ada maintains the repository and asked loom for its service, gita has evidence of
 * her own, and mallory has neither.
 */
import { expect, it } from "vitest";
import { requestsBehindRuns, runsTrustOf } from "@/ci/trust/runs-trust";
import {
  type CiTrustEvidence,
  ciTrustResolutionLabel,
  settleCiTrustResolution,
} from "@/ci/trust/trust-classification";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { verdictOf } from "./ci-verdict";

/**
 * Each key is one hex digit repeated 64 times. `map` returns an array of unknown length, so the
 * cast promises the four entries.
 */
const [ada, mallory, loom, gita] = ["a", "e", "b", "c"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const tools = repoCoordinate(ada, "tools");
const repo = { confirmedMaintainers: [ada], confirmedMaintainerCoordinates: [tools] };
/**
 * Both kinds of request name the same repository and loom. They date from second 1, well before
 * the results, which start at 100.
 */
const askedFor = (pubkey: string, kind: number, ...tags: string[][]) =>
  sampleEvent({ kind, pubkey, created_at: 1, tags: [["a", tools], ["p", loom], ...tags] });
/** Ada asked loom for its service; gita belongs to the git service that tools lies on. */
const serviceControls = readServiceControls([askedFor(ada, 9843)]);
/**
 * `markFor` gives this to gita alone, which is where "Operationally associated" in the third row
 * comes from.
 */
const domain: CiTrustEvidence = {
  kind: "repository-domain",
  classification: "operationally-associated",
  summary: "",
  detail: "",
  scope: "current",
};

/**
 * What a result says unless its report overrides it, so that a row names just what differs.
 */
const SUBJECT = { a: tools, w: "ci.yml", c: "1", r: "refs/heads/main", o: "push", started_at: "10" };
const [byAda, byMallory] = [ada, mallory].map((who) => {
  // Keeps `w`, `c` and `r`; `askedFor` adds `a` itself.
  const about = Object.entries(SUBJECT).filter(([name]) => "wcr".includes(name));
  return askedFor(who, 9840, ...about);
}) as [ReturnType<typeof askedFor>, ReturnType<typeof askedFor>];
/**
 * Alike but for `E`: `markFor` passes only "1" as a pull request by which the project got its
 * commits.
 */
const [adasPullRequest, mallorysPullRequest] = [
  { E: "1", o: "pull_request" },
  { E: "2", o: "pull_request" },
];

interface Report extends Partial<typeof SUBJECT> {
  E?: string;
  /** Who had it run by hand. */
  order?: typeof byAda;
}

/** What a mark says of these runs, the earliest first: "loom +" passed, "mallory -" failed. */
function markFor(reports: readonly [result: string, report?: Report][]): string | undefined {
  const signers: Record<string, string> = { loom, gita, mallory };
  const results = reports.map(([result, { order, ...changes } = {}], i) => {
    const [signer = "", sign] = result.split(" ");
    // Later spreads win: an order turns "push" into "manual", and a report's own changes could
    // still override that.
    const about = { ...SUBJECT, ...(order && { o: "manual" }), ...changes };
    const named = order ? [["q", order.id, "", order.pubkey, "manual-trigger"]] : [];
    const tags = [...Object.entries(about), ["conclusion", sign === "+" ? "success" : "failure"], ...named];
    // The position sets the time, so a report further right in a row is the newer one, and
    // `verdictOf` picks the newest among comparable runs.
    return sampleEvent({ kind: 9842, pubkey: signers[signer] ?? "", created_at: 100 + i, tags });
  });
  const resolutions = new Map([[gita, settleCiTrustResolution([domain], "complete")]]);
  // Both requests are on hand in each case, so a row with mallory's order tests who signed it, not
  // whether it was found.
  const requests = new Map([byAda, byMallory].map((event) => [event.id, event]));
  const trust = runsTrustOf(
    repo,
    { phase: "settled", coverage: "complete", resolutions },
    requestsBehindRuns(repo, { requests, serviceControls }),
  );
  const verdict = verdictOf(buildCiRuns(results, [], []), repo, trust, new Set([adasPullRequest.E]));
  return verdict?.trust && `${verdict.summary}. ${ciTrustResolutionLabel(verdict.trust)}`;
}

// In the last row loom's push runs date from 100 and 102 and the ordered repeat from 101. All
// three compete, the one from 102 is newest, and a single success remains.
it.each<[string, string | undefined, ...(readonly [string, Report?][])]>([
  ["strangers, where nobody else ran it", "1 successful. No known context", ["mallory +"]],
  ["no stranger beside the project's CI", "1 successful. Maintainer-directed", ["loom +"], ["mallory -"]],
  ["all of the project's CI", "1 failed, 1 successful. Operationally associated", ["loom +"], ["gita -"]],
  ["nobody for what ran elsewhere", "1 successful. No known context", ["gita +", { a: "30617:e:copy" }]],
  [
    "no pull request beside a push",
    "1 successful. Maintainer-directed",
    ["loom +"],
    ["loom -", mallorysPullRequest],
  ],
  [
    "the pull request that brought the commit",
    "1 successful. Maintainer-directed",
    ["loom -", mallorysPullRequest],
    ["loom +", adasPullRequest],
  ],
  ["no other pull request", undefined, ["loom -", mallorysPullRequest], ["mallory +"]],
  ["no stranger's order", "1 failed. Maintainer-directed", ["loom -"], ["loom +", { order: byMallory }]],
  ["a maintainer's order", "1 successful. Maintainer-directed", ["loom -"], ["loom +", { order: byAda }]],
  [
    "whatever came after that order",
    "1 successful. Maintainer-directed",
    ["loom -"],
    ["loom -", { order: byAda }],
    ["loom +"],
  ],
])("heeds %s", (_, mark, ...reports) => {
  expect(markFor(reports)).toBe(mark);
});

it.each<[string, Report & { by?: string }, boolean]>([
  ["an earlier one", {}, true],
  ["none of another signer", { by: "gita" }, false],
  ["none of another workflow", { w: "lint.yml" }, false],
  ["none of another branch", { r: "refs/heads/wip" }, false],
  ["none in another repository", { a: "30617:e:copy" }, false],
  ["none that something else had set off", { o: "schedule" }, false],
])("a later run replaces %s", (_, { by = "loom", ...changes }, replaces) => {
  // A failure that still stands is named first, as in "1 failed, 1 successful", so the start of
  // the text tells whether it was replaced.
  expect(markFor([["loom -"], [`${by} +`, changes]])).toMatch(replaces ? /^1 successful/ : /^1 failed/);
});
