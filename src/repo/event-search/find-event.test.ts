import "fake-indexeddb/auto";
import type { NostrEvent } from "nostr-tools/pure";
import { BehaviorSubject, lastValueFrom, NEVER, of, takeWhile, throwError } from "rxjs";
import { expect, it } from "vitest";
import { hurryTimers } from "@/lib/test-clock";
import { eventStore } from "@/nostr/event-store";
import { startPool, startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import type { EventSearchState, EventSearchTarget } from "./event-search-state";
import { findEventAcrossRelayGroups, type RelaySearchGroup } from "./find-event";

const [ada, ben] = [person("ada"), person("ben")];
/**
 * Connecting here is expected to fail, which leaves the relay as "lost".
 */
const DEAD = "ws://127.0.0.1:9";
/**
 * A new identifier for each target keeps events and deletions from earlier cases in the shared
 * store from bearing on it.
 */
let serial = 0;

function announce(created_at = 1000) {
  const identifier = `garden-${serial++}`;
  const target: EventSearchTarget = { type: "address", kind: 30617, pubkey: ada.pubkey, identifier };
  const address = `30617:${ada.pubkey}:${identifier}`;
  return { target, address, event: ada.sign({ kind: 30617, created_at, tags: [["d", identifier]] }) };
}

const group = (label: string, ...relays: string[]): RelaySearchGroup => ({ label, relays$: of(relays) });
const deferred = (label: string, ...relays: string[]) => ({ ...group(label, ...relays), deferred: true });

function search(target: EventSearchTarget, ...groups: RelaySearchGroup[]) {
  const states = findEventAcrossRelayGroups(startPool(), target, groups);
  // The `true` lets the state that ends the wait through, and that is the one returned. Ending
  // here also unsubscribes from the search, which would otherwise go on asking relays that didn't
  // answer.
  return lastValueFrom(states.pipe(takeWhile((state) => state.reading === "loading" && !state.found, true)));
}

it("finds what only a fallback relay holds, however soon everybody has said that nothing was deleted", async () => {
  const { target, event } = announce();
  const [near, far] = [await startRelay(), await startRelay(event)];
  const isSearch = ([filter]: { kinds?: number[] }[]) => filter?.kinds?.includes(30617);
  let searches = 0;
  // Refuses only the first request for the event itself. The deletion request asks for other kinds
  // and is answered at once, so the search must not conclude while this relay has yet to be asked
  // again.
  far.relay.conduct.refuseRequest = (filters) =>
    isSearch(filters) && searches++ === 0 ? "error: try again" : undefined;
  const found = await search(target, group("near", near.url), deferred("far", far.url));
  expect(found).toMatchObject({ found: true, settled: true });
  expect(eventStore.hasEvent(event.id)).toBe(true);
  expect(found.groups.map(({ label }) => label)).toEqual(["near", "far"]);
});

it("ignores forged and unasked answers, and goes on until somebody has the real one", async () => {
  const { target, event } = announce();
  // Keeps the id and signature of the real event, so only checking them against the content
  // exposes it. The trip through JSON leaves plain fields, without the mark that nostr-tools puts
  // on verified events under a symbol.
  const forged: NostrEvent = JSON.parse(JSON.stringify({ ...event, content: "mine now" }));
  // Properly signed but with another identifier, so it has to be turned away by the filter and not
  // by the signature.
  const other = announce().event;
  const liar = await startRelay();
  liar.relay.conduct.alterAnswer = () => [forged, other];
  const alone = await search(target, group("hints", liar.url));
  expect(alone).toMatchObject({ found: false, reading: "read", deleted: false });
  expect(eventStore.hasEvent(other.id)).toBe(false);

  const honest = await startRelay(event);
  const both = await search(target, group("hints", liar.url, honest.url));
  expect(both.found).toBe(true);
  // Both versions have the same id, so only the content shows which one the store took.
  expect(eventStore.getEvent(event.id)?.content).toBe("");
});

it("tells of a deletion that this device holds, though the relay still serves what was deleted", async () => {
  const { target, address, event } = announce();
  const deletion = ada.sign({ kind: 5, created_at: 2000, tags: [["a", address]] });
  // Stored before the search starts, and the relay holds no deletion itself, so `deleted` can only
  // come from the store turning the event away.
  eventStore.add(deletion);
  const relay = await startRelay(event);
  expect(await search(target, group("hints", relay.url))).toMatchObject({
    found: false,
    reading: "read",
    deleted: true,
  });
});

it("believes deletion requests only of the author, and requests to vanish only for relays that were searched", async () => {
  const { target, address } = announce();
  const relay = await startRelay();
  const requests = (...events: NostrEvent[]) => {
    // Kind 5 is in the first filter of the deletion request but not in the search for the event,
    // so these events are sent only in answer to the former.
    relay.relay.conduct.alterAnswer = (_, [filter]) => (filter?.kinds?.includes(5) ? events : []);
    return search(target, group("hints", relay.url));
  };
  const vanish = (url: string) => ada.sign({ kind: 62, tags: [["relay", url]] });
  const strangers = ben.sign({ kind: 5, tags: [["a", address]] });
  expect(await requests(strangers, vanish("wss://elsewhere.example"))).toMatchObject({
    deleted: false,
    vanished: false,
  });
  // The added slash checks that addresses are normalized before they are compared with the relays
  // searched.
  expect(await requests(vanish(`${relay.url}/`))).toMatchObject({ vanished: true });
  expect(await requests(vanish("ALL_RELAYS"))).toMatchObject({ vanished: true });
  expect(await requests(ada.sign({ kind: 5, tags: [["a", address]] }))).toMatchObject({ deleted: true });
});

it("says of each relay why it gave nothing, and asks the fallbacks even if no first group has any relay", async () => {
  hurryTimers();
  const { target } = announce();
  const [silent, refusing] = [await startRelay(), await startRelay()];
  silent.relay.conduct.endOfStoredAfter = "never";
  refusing.relay.conduct.refuseRequest = () => "blocked: not here";
  // A list that fails counts as an empty one, so neither of the first two groups has a relay and
  // the search has to move on to the deferred one.
  const result = await search(
    target,
    { label: "broken list", relays$: throwError(() => new Error("no list")) },
    group("empty"),
    deferred("fallback", silent.url, refusing.url, DEAD),
  );
  expect(result).toMatchObject({ settled: true, reading: "unread" });
  const states = result.groups.flatMap(({ relays }) =>
    Array.from(relays, ([url, { state }]) => [url, state]),
  );
  expect(Object.fromEntries(states)).toEqual({
    [silent.url]: "silent",
    [refusing.url]: "refused",
    [DEAD]: "lost",
  });
});

it("goes on asking a relay that was away, after it was time to say so", async () => {
  const { target, event } = announce();
  const [here, away] = [await startRelay(), await startRelay(event)];
  away.relay.down = true;
  // Collected by hand because `search` would stop at "partly", while this case is about what
  // follows. The subscription completes by itself once the event is found.
  const states: EventSearchState[] = [];
  findEventAcrossRelayGroups(startPool(), target, [group("hints", here.url, away.url)]).subscribe((state) =>
    states.push(state),
  );
  await expect.poll(() => states.at(-1)?.reading).toBe("partly");
  away.relay.down = false;
  await expect.poll(() => states.at(-1)?.found, { timeout: 5000 }).toBe(true);
});

it("asks relays that join a list later, and asks nobody once the search is over", async () => {
  const { target, event } = announce();
  const [first, second, late] = [await startRelay(), await startRelay(event), await startRelay()];
  first.relay.conduct.endOfStoredAfter = "never";
  const relays$ = new BehaviorSubject([first.url]);
  // The list that never comes keeps the reading at "loading", so `search` can't end before the
  // second relay joins and delivers.
  const searching = search(target, { label: "live", relays$ }, { label: "silent", relays$: NEVER });
  await expect.poll(() => first.requests().length).toBe(1);
  relays$.next([first.url, second.url]);
  expect(await searching).toMatchObject({ found: true });
  relays$.next([late.url]);
  // Waits until the search has closed its open request, so that a request to the late relay would
  // have had time to show up.
  await expect.poll(() => first.openRequests().now).toBe(0);
  expect(late.requests()).toEqual([]);
});
