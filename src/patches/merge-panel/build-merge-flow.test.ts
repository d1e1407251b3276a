/*
 * Checks when preparing a merge finds a commit that a former maintainer had moved the branch on
 * to. Each row pairs what the server serves with a second signed state, builds a flow on sample
 * servers and compares the lost head.
 */
import { npubEncode } from "nostr-tools/nip19";
import { expect, test, vi } from "vitest";
import { A, announcement, B, C, repositoryOf, signedMain } from "@/events/authority/test-announcements";
import { sampleServers } from "@/git/pool/sample-servers";
import type { ActionContext } from "@/identity/accounts/action-runner";
import { buildMergeFlow, type MergeScene } from "./build-merge-flow";

const [head, next] = ["1".repeat(40), "2".repeat(40)];
const latest = signedMain(A, head, 50_000);
const ofGone = signedMain(B, next, 55_000);

/**
 * Hoisted because the mocks are lifted above the imports and need this object by then; each row
 * fills it anew.
 */
const relays = vi.hoisted(() => ({ states: [] as unknown[] }));
vi.mock("@/nostr/loaders/current-replaceable", () => ({ findRepositoryStates: () => relays.states }));
vi.mock("@/git/push/push-ref-update", async () => ({
  ...(await import("@/git/pool/sample-servers")),
  getPackableObjects: async (_: unknown, id: string) => [{ hash: id }],
}));

// The base state has 50,000. In the first row the other state, with 55,000, is newer and names the
// lost commit; in the last, 45,000 is older and doesn't count.
test.each([
  ["somebody gone had moved it, and the server went back", head, ofGone, next],
  ["a git server alone says that it has moved", next, latest, undefined],
  ["a colleague had taken that back since", next, signedMain(C, next, 45_000), undefined],
])("where the branch is put before a merge: %s", async (_, served, other, lost) => {
  relays.states = [latest, other];
  const clone = `https://one.example/${npubEncode(A)}/docs.git`;
  const repo = repositoryOf(
    A,
    announcement(A, `M A 10 | m B 10 | m C 10 | clone ${clone}`),
    announcement(B, "M A 10 | m B 10 60000"),
    announcement(C, "M A 10 | m C 10"),
  );
  const refsAt = () => ({ "refs/heads/main": served });
  // Every history runs from the tip to the head, which puts the second commit on top of the first.
  const pool = sampleServers({ refsAt, hasCommit: () => true, historyOf: (tip) => [tip, head] }, [clone]);
  const scene = {
    pr: { id: "", pubkey: "", event: { kind: 1618 }, repoCoords: [] },
    ...{ patches: [], repo, pool },
    branch: { name: "main", head, isDefault: true },
    base: { state: latest, lostStates: [] },
  } as unknown as MergeScene;
  // The callbacks can be missing, as only the functions of the flow call them and none of those is
  // run here.
  const news = {} as Parameters<typeof buildMergeFlow>[2];
  const { lostHead } = await buildMergeFlow(scene, { self: A } as ActionContext, news);
  expect(lostHead?.commitId).toBe(lost);
});
