/*
 * Runs the checks that precede a repository write against test relays and the shared event store.
 * Before each test a new relay serves the announcements of ada and ben, and a running resolution
 * feeds the current subject, as an open page would. The write helper hands that subject to the
 * preflight along with a spy, which shows whether the write was reached. Tests of new coordinates
 * call the collision functions directly.
 */
import "fake-indexeddb/auto";
import { BehaviorSubject, type Subscription } from "rxjs";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { secretStorage } from "@/device/secret-storage";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { accounts } from "@/identity/accounts/accounts";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { hurryTimers } from "@/lib/test-clock";
import { eventStore } from "@/nostr/event-store";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import type { ResolvedRepository } from "../finding/repository-resolution";
import { resolveRepository } from "../finding/repository-resolver";
import { assertRepositoryIdentifierFree, checkRepositoryCollisions } from "./repository-collisions";
import {
  type ReplaceableWriteRequest,
  retryRepositoryReading,
  runRepositoryPreflight,
  UnreadRelaysError,
} from "./repository-preflight";

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
/**
 * Gives each test its own identifier. The store isn't emptied in between, so a reused one would
 * bring along events of the test before.
 */
let serial = 0;
let identifier: string;
let relay: TestRelay;
let current: BehaviorSubject<ResolvedRepository | undefined>;
let page: Subscription;

/**
 * Every announcement names the same roles, but only those of ada and ben are served at first.
 * Tests that need somebody without an announcement use cleo.
 */
function announce(owner: Person, created_at = 1000) {
  const roles = [
    ["M", ada.pubkey],
    ["m", ben.pubkey],
    ["m", cleo.pubkey],
  ];
  return owner.sign({ kind: 30617, created_at, tags: [["d", identifier], ["relays", relay.url], ...roles] });
}
const state = (owner: Person, created_at: number) =>
  owner.sign({
    kind: 30618,
    created_at,
    tags: [
      ["d", identifier],
      ["refs/heads/main", "a".repeat(40)],
    ],
  });

beforeAll(() => restoreAndPersistAccounts(accounts, secretStorage));
beforeEach(async () => {
  identifier = `garden-${serial++}`;
  relay = await startRelay();
  relay.relay.stored.load([announce(ada), announce(ben)]);
  // Emptied so that relays from the settings play no part, and what the test relay says decides.
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting, extraRelaysSetting]) setting.next([]);
  current = new BehaviorSubject<ResolvedRepository | undefined>(undefined);
  page = resolveRepository({
    pubkey: ada.pubkey,
    identifier,
    relayHints: [relay.url],
    nip05Relays: [],
  }).subscribe(({ resolved }) => {
    // The resolution may emit again with the same resolved object; passing on just the new ones
    // spares subscribers a repeat.
    if (resolved !== current.value) current.next(resolved);
  });
  // Tests start once ben is confirmed, since his state can't win before he counts as a maintainer.
  await expect.poll(() => current.value?.repo.confirmedMaintainers).toContain(ben.pubkey);
});
afterEach(() => page.unsubscribe());

/**
 * By default ada writes a state and expects that none exists yet, which is what null stands for.
 * Each test overrides what it is about.
 */
function write(request: Partial<ReplaceableWriteRequest>, perform = async () => {}) {
  const written = vi.fn(perform);
  const whole = { kind: 30618, actorPubkey: ada.pubkey, expectedEventId: null, ...request };
  return { written, done: runRepositoryPreflight(current, whole, written, () => {}) };
}

it("hands over the newest state of all maintainers, and refuses what began with an older one", async () => {
  // The state by ben is newer, 200 against 100, so it is the winner although ada writes; her own
  // older one is handed over separately as actorEvent.
  const [older, newer] = [state(ada, 100), state(ben, 200)];
  relay.relay.publish(older);
  relay.relay.publish(newer);
  // The page has to have received both before the write is checked, or the older one could still
  // pass for the newest.
  await expect.poll(() => eventStore.hasEvent(newer.id)).toBe(true);
  const { written, done } = write({ expectedEventId: newer.id });
  await done;
  expect(written).toHaveBeenCalledWith({
    actorEvent: expect.objectContaining({ id: older.id }),
    winner: expect.objectContaining({ id: newer.id }),
    repositoryRelays: [relay.url],
    focusedOutboxRelays: [],
  });
  const late = write({ expectedEventId: older.id });
  await expect(late.done).rejects.toThrow("changed after this operation began");
  expect(late.written).not.toHaveBeenCalled();
});

it("lets one write through at a time, also when both were checked together", async () => {
  const known = state(ada, 100);
  eventStore.add(known);
  const request = { holdWriteWindow: true, expectedEventId: known.id };
  // Replaced when the first write is performed, which then stays pending, and keeps the window
  // held, until finish is called.
  let finish = () => {};
  const first = write(request, () => new Promise((resolve) => (finish = resolve)));
  const second = write(request);
  // The second began before the first was done, so passing the checks isn't enough; the held
  // window is what stops it.
  await expect(second.done).rejects.toThrow("Another repository state transition is still in progress.");
  expect(second.written).not.toHaveBeenCalled();
  finish();
  await first.done;
  // Once the first is done, the window is free for the same request again.
  await write(request).done;
});

it("also looks where a new maintainer publishes before it takes their first announcement for the first", async () => {
  hurryTimers();
  // The announcement by cleo is on this relay alone, which the repository doesn't name. Her
  // request expects none to exist.
  const outbox = await startRelay(announce(cleo, 500));
  const request = { kind: 30617, actorPubkey: cleo.pubkey };
  // Without her relay list it can't be known whether she announced before, so the write is
  // refused.
  await expect(write(request).done).rejects.toThrow("No current NIP-65 outbox relays are available");
  // Her list now leads to the outbox, where the announcement dated 500 turns up and contradicts
  // the expected null.
  eventStore.add(cleo.sign({ kind: 10002, tags: [["r", outbox.url]] }));
  await expect(write(request).done).rejects.toThrow("changed after this operation began");
});

it("writes nothing unasked while no relay tells the current state, and asks again when told to", async () => {
  relay.relay.down = true;
  // The page must have noticed the loss first; until then the relay still passes for one that may
  // answer.
  await expect.poll(() => current.value?.replaceableProgress.get(relay.url)?.state).toBe("lost");
  await expect(write({}).done).rejects.toThrow(
    "Couldn't finish checking the latest repository announcement and state. Relay checks: 1 disconnected. Retry to check again.",
  );
  // Signing the announcement again gives the id that the relay served: an event's id is a hash of
  // its content and leaves out the signature.
  const settings = { kind: 30617, expectedEventId: announce(ada).id };
  for (const needs of ["most", "some"] as const)
    await expect(write({ ...settings, needs }).done).rejects.toThrow(UnreadRelaysError);
  await write({ ...settings, needs: "nothing" }).done; // it may never come back
  // The same need as refused above, but with a relay named that is still to come, the write goes
  // through.
  await write({ ...settings, needs: "most", relaysToCome: ["wss://relay.example"] }).done;

  // Kept for comparison by identity: a different progress object shows that the reading was begun
  // anew.
  const before = current.value?.replaceableProgress;
  relay.relay.down = false;
  retryRepositoryReading(current.value);
  expect(current.value?.replaceableProgress).not.toBe(before);
});

it("calls a new coordinate checked when each set of relays has answered", async () => {
  const [fast, slow] = [await startRelay(), await startRelay(state(cleo, 100))];
  // The slow relay holds back the end of its stored events for 300 ms, long enough for the fast
  // one to finish alone.
  slow.relay.conduct.endOfStoredAfter = 300;
  const filters = [{ kinds: [30618], authors: [cleo.pubkey], "#d": [identifier] }];
  // The fast relay is in both sets, so its answer completes the check before the slow one is
  // heard, and the state isn't in the store yet.
  await checkRepositoryCollisions(filters, [
    { name: "GRASP relays", relays: [fast.url] },
    { name: "outbox relays", relays: [slow.url, fast.url] },
  ]);
  expect(eventStore.hasReplaceable(30618, cleo.pubkey, identifier)).toBe(false);
  // Now the second set has just the slow relay, so the check has to wait for it and brings in the
  // state.
  await checkRepositoryCollisions(filters, [
    { name: "GRASP relays", relays: [fast.url] },
    { name: "outbox relays", relays: [slow.url] },
  ]);
  expect(() => assertRepositoryIdentifierFree(cleo.pubkey, identifier, [], [])).toThrow("published state");
});

it("takes an identifier only if it is free, or belongs to an earlier attempt at the same repository", () => {
  // The relay is written with a trailing slash here and without one in the call below; both must
  // count as the same.
  const tags = [
    ["d", identifier],
    ["clone", "https://git.example/x.git"],
    ["relays", "wss://git.example/"],
  ];
  const announcement = cleo.sign({ kind: 30617, tags });
  const isFree = (clone: string, expected = {}) => {
    assertRepositoryIdentifierFree(cleo.pubkey, identifier, [clone], ["wss://git.example"], expected);
    return true;
  };
  expect(isFree("https://other.example/x.git")).toBe(true);
  eventStore.add(announcement);
  // The same clone address and relay make it the same repository, even with no earlier attempt
  // given.
  expect(isFree("https://git.example/x.git")).toBe(true);
  // The clone address differs, but the stored announcement is the one that the earlier attempt
  // left.
  expect(isFree("https://other.example/x.git", { announcementId: announcement.id })).toBe(true);
  expect(() => isFree("https://other.example/x.git")).toThrow("belongs to a different repository frontier");
  const pushed = state(cleo, 2000);
  eventStore.add(pushed);
  // The announcement still matches, yet a state that the caller didn't expect blocks the
  // identifier on its own.
  expect(() => isFree("https://git.example/x.git")).toThrow("already has published state");
  expect(isFree("", { announcementId: announcement.id, stateId: pushed.id })).toBe(true);
  const address = `30617:${cleo.pubkey}:${identifier}`;
  // The deletion names the announcement's address and not that of the state, which stays behind.
  // Being dated 2000, before the deletion, it no longer blocks the identifier.
  eventStore.add(cleo.sign({ kind: 5, created_at: announcement.created_at, tags: [["a", address]] }));
  expect(isFree("https://other.example/x.git")).toBe(true);
});
