// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { afterEach, beforeEach, expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { PUBLIC_SCOPE } from "@/git/cache/scoped-memo";
import { commitShelf } from "@/git/cache/shelves";
import { makePendingGitPoolState } from "@/git/pool/pool-registry";
import { hurryTimers } from "@/lib/test-clock";
import { eventStore } from "@/nostr/event-store";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { ciTrustResolutionLabel, lookupCiTrustResolution } from "./trust-classification";
import { useRepositoryCiTrust } from "./use-repository-ci-trust";

afterEach(cleanup);

/**
 * In useBeginnings, being given git at all makes the difference, even without a pool: a commit
 * that isn't known then counts as "reading" and later "unread", whereas without git its run may be
 * as old as it says (0).
 */
const NO_GIT_SERVERS = {
  pool: undefined,
  pendingState: makePendingGitPoolState(false),
  privateAccessError: undefined,
};

let [maintainer, loom] = [person("maintainer"), person("loom")];
let relay: TestRelay;

// The event store, the shelves and the settings outlive a single test. Names with the task's id
// give each test its own maintainer and service, so that no request or commit left by an earlier
// one counts for it.
beforeEach(async ({ task }) => {
  [maintainer, loom] = [person(`maintainer ${task.id}`), person(`loom ${task.id}`)];
  relay = await startRelay();
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  extraRelaysSetting.next([]);
});

/**
 * Puts the announcement straight into the store, so the repository is known before the hook first
 * renders. The relays given here are the ones where requests will be searched.
 */
function announceRepository(relays: string[]) {
  const announcement = maintainer.sign({
    kind: 30617,
    tags: [
      ["d", "tools"],
      ["relays", ...relays],
    ],
  });
  eventStore.add(announcement);
  const repo = resolveRepositoryView([announcement], maintainer.pubkey, "tools");
  if (!repo) throw new Error("no repository");
  return repo;
}

/** What the page says of a run that its coordinator claims a maintainer to have asked for. */
function shownTrust(relays: string[], request: NostrEvent) {
  const repo = announceRepository(relays);
  const coordinate = repo.selectedCoordinate;
  // What the coordinator claims: this request, by this maintainer. The relay hint is left empty,
  // so the search has only the repository's own relays to go by.
  const named = ["q", request.id, "", maintainer.pubkey, "manual-trigger"];
  const result = loom.sign({ kind: 9842, tags: [["a", coordinate], ["conclusion", "success"], named] });
  const [run] = buildCiRuns([result], [], []);
  if (!run) throw new Error("no run");
  const runs = [run];
  const { result: trust } = renderHook(() => useRepositoryCiTrust(repo, runs));
  // Reads the hook's current result at each call, so that it can be polled.
  return () => ciTrustResolutionLabel(trust.current.runsTrust.ofRun(run));
}

/**
 * The content is the same whoever signs, so only the signature tells a maintainer's request from a
 * forged one.
 */
const trigger = (by: Person) =>
  by.sign({
    kind: 9840,
    tags: [
      ["a", `30617:${maintainer.pubkey}:tools`],
      ["p", loom.pubkey],
    ],
  });

it("believes a coordinator once the maintainer's own request is found", async () => {
  const request = trigger(maintainer);
  // Goes to the relay and not into the store, so the hook has to look for it; hence the first
  // label below is still the one for checking.
  relay.relay.publish(request);
  const shown = shownTrust([relay.url], request);
  expect(shown()).toBe("Checking runner context");
  await expect.poll(shown).toBe("Maintainer-directed");
});

it("warns of one who only names a maintainer", async () => {
  // The event exists and can be found under the id that the run names, but loom signed it,
  // although the run's tag says the maintainer did.
  const forged = trigger(loom);
  relay.relay.publish(forged);
  await expect.poll(shownTrust([relay.url], forged)).toBe("No known context");
});

it("doesn't judge while a relay of the repository can't be reached", async () => {
  // This request is published nowhere. As one relay can't be reached, it might still be there, so
  // its absence proves nothing and no warning is given.
  await expect.poll(shownTrust([relay.url, "ws://127.0.0.1:9"], trigger(loom))).toBe("Context incomplete");
});

it.each<[string, commitTime: number | undefined, shown: string]>([
  ["a commit of that time", 1_000, "Maintainer-directed"],
  ["a commit that was made since", 9_000, "No known context"],
  ["a commit that nobody has", undefined, "Context incomplete"],
])("lets a service that was told to stop date nothing back: %s", async (_, commitTime, expected) => {
  const repo = announceRepository([relay.url]);
  const tags = [
    ["a", repo.selectedCoordinate],
    ["p", loom.pubkey],
  ];
  // The service is asked at 2,000 and told to stop at 5,000. Its run claims a start at 3,000,
  // which would fall between, but that date is only its own word. A commit from 1,000 allows it;
  // one from 9,000 moves the earliest beginning to after the stop; one that nobody has leaves the
  // question open.
  relay.relay.publish(maintainer.sign({ kind: 9843, created_at: 2_000, tags }));
  relay.relay.publish(maintainer.sign({ kind: 9844, created_at: 5_000, tags }));
  // Taken from loom's key, which is new for each case, so a commit shelved by one case can't be
  // found by the next.
  const commitId = loom.pubkey.slice(0, 40);
  const by = { name: "Ada", email: "", timestamp: commitTime ?? 0, timezone: "+0000" };
  const commit = { hash: commitId, tree: commitId, parents: [], author: by, committer: by, message: "" };
  // Puts the commit in memory, where beginningOf peeks for it. In the third case nothing is put
  // there.
  if (commitTime !== undefined) commitShelf(PUBLIC_SCOPE).put([[commitId, commit]]);
  const about = [
    ["a", repo.selectedCoordinate],
    ["c", commitId],
    ["started_at", "3000"],
  ];
  const runs = buildCiRuns([loom.sign({ kind: 9842, created_at: 3_100, tags: about })], [], []);
  const { result } = renderHook(() => useRepositoryCiTrust(repo, runs, NO_GIT_SERVERS));
  await expect
    .poll(() => runs.map((run) => ciTrustResolutionLabel(result.current.runsTrust.ofRun(run))))
    .toEqual([expected]);
});

it("goes on warning while a stranger signs with one new key after another", async () => {
  hurryTimers(2.5); // a key with each step
  const repo = announceRepository([relay.url]);
  // Few subscriptions at once and a late end of stored events make each examination last longer
  // than the 50 ms between two new keys. Were it begun anew with every key, none would ever
  // finish.
  Object.assign(relay.relay.conduct, { maxSubscriptions: 15, endOfStoredAfter: 200 });
  const results = Array.from({ length: 50 }, (_, i) =>
    person(`key ${i}`).sign({ kind: 9842, tags: [["a", repo.selectedCoordinate]] }),
  );
  const { result, rerender } = renderHook(({ runs }) => useRepositoryCiTrust(repo, runs), {
    initialProps: { runs: buildCiRuns(results.slice(0, 1), [], []) },
  });
  // Each step shows all earlier runs and one more, so the set of signers grows 49 times and never
  // pauses.
  for (let count = 2; count <= results.length; count++) {
    rerender({ runs: buildCiRuns(results.slice(0, count), [], []) });
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  const shown = results.map(({ pubkey }) =>
    ciTrustResolutionLabel(lookupCiTrustResolution(result.current.trust, pubkey)),
  );
  // Only the first half has to be judged by now. Later keys may still be waiting for their turn,
  // but none may be given up as incomplete, which the next check covers.
  expect(shown.slice(0, 25)).toEqual(Array(25).fill("No known context"));
  expect(shown).not.toContain("Context incomplete");
});

it("tells strangers from others while one of them names one invented request after another", async () => {
  hurryTimers();
  const repo = announceRepository([relay.url]);
  const silent = await startRelay();
  // Mallory's runs name this relay as the place of their requests, so a search there ends only by
  // its own time limit.
  silent.relay.conduct.endOfStoredAfter = "never";
  const request = trigger(maintainer);
  relay.relay.publish(request);
  const mallory = person("mallory");
  const runUnder = (by: Person, id: string, place = "") => {
    const named = ["q", id, place, maintainer.pubkey, "manual-trigger"];
    return by.sign({ kind: 9842, tags: [["a", repo.selectedCoordinate], named] });
  };
  const results = [runUnder(loom, request.id)];
  const runsNow = () => {
    // The number of results so far, padded to 64 digits, makes up the id: first ffff…1, then
    // ffff…2, and so on. No such event exists.
    results.push(runUnder(mallory, results.length.toString(16).padStart(64, "f"), silent.url));
    return { runs: buildCiRuns(results, [], []) };
  };
  // Collects the different labels that each signer's runs have had, in the order in which they
  // first appeared.
  const shownOf = { [loom.pubkey]: new Set<string>(), [mallory.pubkey]: new Set<string>() };
  const { rerender } = renderHook(
    ({ runs }) => {
      // Noted while rendering, so that a label shown for just one render is caught too; polling
      // the result could miss it.
      const { runsTrust } = useRepositoryCiTrust(repo, runs);
      for (const run of runs) shownOf[run.pubkey]?.add(ciTrustResolutionLabel(runsTrust.ofRun(run)));
    },
    { initialProps: runsNow() },
  );
  // Every poll adds another invented request, so the stranger never falls quiet while the others
  // are judged. The last entry of a set is the newest label that had not been seen before.
  const shown = () => {
    rerender(runsNow());
    return Object.values(shownOf).map((labels) => [...labels].at(-1));
  };
  await expect.poll(shown).toEqual(["Maintainer-directed", "No known context"]);
  // Ending well isn't enough: at no moment may the honest service have been warned of, nor the
  // stranger shown as the maintainer's.
  expect(shownOf[loom.pubkey]).not.toContain("No known context");
  expect(shownOf[mallory.pubkey]).not.toContain("Maintainer-directed");
});
