import { expect, it } from "vitest";
import { RepositoryState } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import type { CloneUrlState, ServerRefStatus } from "@/git/pool/clone-url-tracker";
import type { RefListItem } from "./ref-list";
import {
  previousStateEvent,
  sourceWithRef,
  verifyRefAgainstState,
  verifyRefOnServer,
  verifyRefs,
} from "./ref-verification";

const [A, B, C, TAG] = ["a", "b", "c", "d"].map((digit) => digit.repeat(40)) as [
  string,
  string,
  string,
  string,
];
const MAIN = "refs/heads/main";

const state = (commit: string, created_at = 1000, id = "5".repeat(64)) =>
  new RepositoryState({
    ...sampleEvent({
      kind: 30618,
      created_at,
      tags: [
        ["d", "garden"],
        [MAIN, commit],
        ["HEAD", `ref: ${MAIN}`],
      ],
    }),
    id,
  });
const main = (hash: string, more: Partial<RefListItem> = {}): RefListItem => ({
  name: "main",
  hash,
  isBranch: true,
  isTag: false,
  isDefault: false,
  ...more,
});
const server = (url: string, commit?: string, verdict?: ServerRefStatus): CloneUrlState => ({
  url,
  status: "ok",
  usesProxy: false,
  refStatus: new Map(verdict && [[MAIN, verdict]]),
  refCommits: new Map(commit ? [[MAIN, commit]] : []),
  ...(commit && { infoRefs: { refs: new Map([[MAIN, commit]]), symrefs: new Map(), capabilities: [] } }),
});
const servers = (...verdicts: (ServerRefStatus | undefined)[]) =>
  new Map(verdicts.map((verdict, i) => [`https://${i}.example`, server(`https://${i}.example`, A, verdict)]));

it.each<
  [
    string,
    RefListItem,
    RepositoryState | null | undefined,
    boolean,
    boolean,
    ReturnType<typeof servers>,
    string,
  ]
>([
  ["nobody knows the state yet", main(A), undefined, true, false, servers("match"), "loading"],
  ["relays are still being asked", main(A), state(A), false, false, servers("match"), "loading"],
  ["there is none", main(A), null, true, false, servers("match"), "no-state"],
  [
    "the state doesn't name it",
    main(A, { name: "side" }),
    state(A),
    true,
    false,
    servers(),
    "git-server-only",
  ],
  [
    "newer commits of the default branch are shown",
    main(A, { isDefault: true }),
    state(A),
    true,
    true,
    servers("match"),
    "state-behind",
  ],
  ["one server differs", main(A), state(A), true, false, servers("match", "behind"), "mismatch"],
  ["one server is ahead", main(A), state(A), true, true, servers("match", "behind"), "state-behind"],
  ["one matches and none differs", main(B), state(A), true, false, servers("match", "error"), "verified"],
  [
    "one was not compared: the commits decide",
    main(B),
    state(A),
    true,
    false,
    servers("match", "unknown"),
    "mismatch",
  ],
  ["the state has an abbreviation", main(A), state(A.slice(0, 10)), true, false, servers(), "verified"],
  [
    "the state names the annotated tag",
    main(A, { rawTagOid: TAG }),
    state(TAG),
    true,
    false,
    servers(),
    "verified",
  ],
])("a ref held against the signed state: %s", (_, ref, repoState, repoRelayEose, isAhead, urls, status) => {
  expect(verifyRefAgainstState(ref, { repoState, repoRelayEose }, isAhead, urls).status).toBe(status);
});

const older = state(B, 900, "6".repeat(64)).event;
const oldest = state(C, 800, "7".repeat(64)).event;
const relays = new Map([
  ["wss://a", state(A).event],
  ["wss://b", oldest],
  ["wss://c", older],
]);

it.each<[string, CloneUrlState, boolean, string]>([
  ["lacks the ref", server("x"), false, "not-on-server"],
  ["has it, while relays are asked", server("x", A), false, "loading"],
  ["matches", server("x", C, "match"), true, "verified"],
  ["has the signed commit, not yet compared", server("x", A), true, "verified"],
  ["has what the state before named", server("x", B, "behind"), true, "old-state"],
  ["has what a still older state named", server("x", C, "behind"), true, "mismatch"],
])("a ref held against one server that %s", (_, url, repoRelayEose, status) => {
  const signed = { repoState: state(A), repoRelayEose, relayStateMap: relays };
  expect(verifyRefOnServer(main(A), url, signed).status).toBe(status);
});

it("takes the larger id as the older of two equally old states", () => {
  const [smaller, larger] = ["1", "9"].map((digit) => state(B, 1000, digit.repeat(64)).event);
  const map = (...events: (typeof older | undefined)[]) =>
    new Map(events.flatMap((event, i) => (event ? [[String(i), event] as const] : [])));
  expect(previousStateEvent(map(smaller, larger), state(A))).toBe(larger);
});

it("lists what only the state names, and what each view shows", () => {
  const signed = { repoState: state(A), repoRelayEose: true, relayStateMap: relays };
  const urls = new Map([["https://0.example", server("https://0.example", B, "behind")]]);
  const effectiveRefs = new Map([
    [MAIN, { commitId: B, source: "git" as const, sourceUrl: "https://0.example" }],
  ]);
  const view = (viewSource: string) =>
    verifyRefs([], signed, { viewSource, effectiveRefs, winnerUrl: undefined, servers: urls }, false)[0];
  expect(view("authoritative")).toMatchObject({
    name: "main",
    hash: B,
    isDefault: true,
    status: "state-behind",
    effectiveSource: "https://0.example",
  });
  expect(view("https://0.example")).toMatchObject({
    status: "old-state",
    effectiveSource: "https://0.example",
  });
});

it.each([
  ["another server has it", "main", A, "https://1.example", "default"],
  ["only the state names it", "main", undefined, "https://1.example", "nostr"],
  ["only the state names it, which is shown", "main", undefined, "default", "default"],
  ["nobody has it", "gone", undefined, "https://1.example", "default"],
])("finds the source of a ref that the chosen server lacks: %s", (_, name, commit, chosen, source) => {
  const urls = new Map([["https://0.example", server("https://0.example", commit)]]);
  expect(sourceWithRef(main(A, { name }), chosen, urls, state(A))).toBe(source);
});
