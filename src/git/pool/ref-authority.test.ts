import { describe, expect, test } from "vitest";
import type { CloneUrlState } from "./clone-url-tracker";
import { deriveEffectiveInfoRefs } from "./effective-info-refs";
import {
  answeringServers,
  computeRefStatuses,
  type DescentVerdict,
  deriveAuthoritativeRefs,
  type RefEvidence,
} from "./ref-authority";
import type { KnownState } from "./repository-state-tracker";

const id = (letter: string) => letter.repeat(40);
const [a, b, c, d, tag] = ["a", "b", "c", "d", "e"].map(id) as [string, string, string, string, string];

function server(
  url: string,
  refs: Record<string, string>,
  status: CloneUrlState["status"] = "ok",
): CloneUrlState {
  const infoRefs = { refs: new Map(Object.entries(refs)), capabilities: [], symrefs: new Map() };
  return { url, status, usesProxy: false, infoRefs, refStatus: new Map(), refCommits: new Map() };
}

function state(refs: Record<string, string>): KnownState {
  const list = Object.entries(refs).map(([name, commitId]) => ({ name, commitId }));
  return { refs: list, headCommitId: a, createdAt: 1 };
}

function evidence(
  servers: CloneUrlState[],
  signed: KnownState,
  verdicts: Record<string, DescentVerdict> = {},
) {
  const found: RefEvidence = {
    servers: answeringServers(servers),
    state: signed,
    winnerUrl: "two",
    descentOf: (_ref, ancestor, commitId) =>
      ancestor === a ? (verdicts[commitId] ?? "pending") : "unrelated",
  };
  return found;
}

describe("a signed ref at A", () => {
  const servers = (...commits: string[]) =>
    ["one", "two", "three"].flatMap((url, i) => (commits[i] ? [server(url, { main: commits[i] })] : []));
  test.each<[string, CloneUrlState[], Record<string, DescentVerdict>, string, string?]>([
    ["stands while all servers have it", servers(a, a), {}, a],
    ["stands when no server has the ref", [server("one", {})], {}, a],
    ["stands while a newer commit is being verified", servers(a, b), {}, a],
    ["gives way to a descendant", servers(a, b), { [b]: new Set([b, a]) }, b, "two"],
    [
      "gives way to the newest of one line",
      servers(b, a, c),
      { [b]: new Set([b, a]), [c]: new Set([c, b, a]) },
      c,
      "three",
    ],
    [
      "stands when two went on in different directions",
      servers(b, c),
      { [b]: new Set([b, a]), [c]: new Set([c, a]) },
      a,
    ],
    [
      "ignores commits that lie aside or can't be read",
      servers(b, c, d),
      { [b]: new Set([b, a]), [c]: "unrelated", [d]: "unavailable" },
      b,
      "one",
    ],
    ["waits for all verdicts", servers(b, c), { [b]: new Set([b, a]) }, a],
    ["names the preferred server of several", servers(b, b), { [b]: new Set([b, a]) }, b, "two"],
  ])("%s", (_name, urls, verdicts, commitId, sourceUrl) => {
    const refs = deriveAuthoritativeRefs(evidence(urls, state({ main: a }), verdicts));
    expect(refs.get("main")).toEqual(
      sourceUrl ? { commitId, source: "git", sourceUrl } : { commitId, source: "state" },
    );
  });
});

test("an abbreviated commit or a tag object in the state stands for the whole commit that servers name", () => {
  const urls = [server("one", { main: a, v1: tag, "v1^{}": b, v2: tag, "v2^{}": b })];
  const signed = state({ main: a.slice(0, 9), v1: tag, v2: b });
  const refs = deriveAuthoritativeRefs(evidence(urls, signed));
  expect([...refs].map(([name, ref]) => [name, ref.commitId, ref.source])).toEqual([
    ["main", a, "state"],
    ["v1", b, "state"],
    ["v2", b, "state"],
  ]);
  const table = new Map(urls.map((url) => [url.url, url]));
  const shown = deriveEffectiveInfoRefs(
    { urls: table, winnerUrl: "one", effectiveRefs: refs, viewSource: "authoritative" },
    signed,
  );
  expect(Object.fromEntries(shown?.refs ?? [])).toEqual({
    main: a,
    v1: tag,
    "v1^{}": b,
    v2: tag,
    "v2^{}": b,
  });
  expect(computeRefStatuses(urls, signed).statuses.get("one")).toEqual(
    new Map([
      ["main", "match"],
      ["v1", "match"],
      ["v2", "match"],
    ]),
  );
});

test("what nobody signed is what most servers have, then what the preferred one has", () => {
  const urls = [
    server("one", { x: a, y: b }),
    server("two", { x: b, y: a }),
    server("three", { x: b }),
    server("four", { x: c, z: c }, "error"),
  ];
  const refs = deriveAuthoritativeRefs(evidence(urls, null));
  expect(Object.fromEntries(refs)).toEqual({
    x: { commitId: b, source: "git", sourceUrl: "two" },
    y: { commitId: a, source: "git", sourceUrl: "two" },
  });
  const { statuses, discrepancies } = computeRefStatuses(
    [...urls, server("five", {}, "untested")],
    undefined,
  );
  expect(["one", "two", "four", "five"].map((url) => statuses.get(url)?.get("x"))).toEqual([
    "match",
    "behind",
    "error",
    "unknown",
  ]);
  expect(discrepancies).toMatchObject([
    { refName: "x", expectedCommit: a, disagreeCount: 2, totalServers: 3 },
    { refName: "y", expectedCommit: b, disagreeCount: 1, totalServers: 2 },
  ]);
});
