/*
 * Tries the deletion memory mostly through a real event store, which asks it about each event that
 * comes in. setUp joins the two and records what would be written to the device, so that a test
 * can compare three things: what the store still holds, what is kept as evidence and what was
 * saved. Events are signed by two people, since much depends on whether a deletion names its
 * author's own events. The last test does without a store and lets the device fail.
 */
import { EventStore } from "applesauce-core/event-store";
import { type NostrEvent, verifyEvent } from "applesauce-core/helpers/event";
import { expect, test, vi } from "vitest";
import { person } from "../../world/people";
import { DeletionTombstoneManager } from "./deletion-tombstones";

const ada = person("ada");
const ben = person("ben");

/**
 * Manager and store need each other. The callbacks may name the store before it is declared,
 * because they read it only when a deletion is taken in, which is after setUp has returned.
 */
function setUp(stored: NostrEvent[] = []) {
  const saved: NostrEvent[] = [];
  const onError = vi.fn();
  const deletions = new DeletionTombstoneManager({
    load: async () => () => stored,
    save: async (deletion) => void saved.push(deletion),
    verify: verifyEvent,
    authorOf: (id) => store.getEvent(id)?.pubkey,
    statesOf: (author) => store.getByFilters({ kinds: [30618], authors: [author] }),
    onError,
  });
  const store: EventStore = new EventStore({ deleteManager: deletions });
  return { deletions, saved, onError, store };
}

function evidenceOf(deletions: DeletionTombstoneManager): NostrEvent[] {
  let evidence: NostrEvent[] = [];
  // The evidence sits in a BehaviorSubject, so the list arrives during subscribe and is there
  // before the unsubscribe.
  deletions.evidence$.subscribe((next) => (evidence = next)).unsubscribe();
  return evidence;
}

test("a signed deletion removes what its author wrote, and is kept once", () => {
  const { deletions, saved, store } = setUp();
  const notes = [ada, ada, ben].map((someone, i) => someone.sign({ kind: 1, content: `${i}` }));
  for (const note of notes) store.add(note);
  const deletion = ada.sign({ kind: 5, tags: notes.map((note) => ["e", note.id]) });
  // The way through JSON drops the symbol under which a checked signature is remembered. Without
  // it the spread would carry Ada's good verdict over to the forged event.
  const forged: NostrEvent = JSON.parse(JSON.stringify({ ...deletion, pubkey: ben.pubkey }));
  store.add(forged);
  expect(notes.map((note) => store.hasEvent(note.id))).toEqual([true, true, true]);
  store.add(deletion);
  store.add(deletion);
  // The deletion names all three notes, but authorOf gives Ben for the last one, so apply passes
  // over it.
  expect(notes.map((note) => store.hasEvent(note.id))).toEqual([false, false, true]);
  expect(evidenceOf(deletions)).toEqual([deletion]);
  expect(saved).toEqual([deletion]);
});

test("branches dated years ahead go with their repository, also a version whose id its author no longer knew", () => {
  const { store } = setUp();
  const commit = "1".repeat(40);
  // 4e9 seconds lie in the year 2096, far beyond any clock error.
  const branchesAt = (created_at: number, d = "garden") =>
    ada.sign({
      kind: 30618,
      created_at,
      tags: [
        ["d", d],
        ["refs/heads/main", commit],
      ],
    });
  // The late version is never added to the store: the deletion knows it by its id and its
  // "signed_at" date only.
  const [early, late, other] = [branchesAt(4e9), branchesAt(4e9 + 1), branchesAt(4e9, "kettle")];
  for (const state of [early, other]) store.add(state);
  const address = `30617:${ada.pubkey}:garden`;
  store.add(
    ada.sign({
      kind: 5,
      tags: [
        ["a", address],
        ["e", late.id],
        ["signed_at", String(late.created_at)],
      ],
    }),
  );
  expect([early, other].map(({ id }) => store.hasEvent(id))).toEqual([false, true]);
  // No tag holds this id, and the address tombstone is for kind 30617, not 30618. Only the last
  // step of check() keeps it out, which compares events dated far ahead with the evidence.
  store.add(branchesAt(4e9 - 1)); // from a relay that missed all later ones
  const today = branchesAt(Math.floor(Date.now() / 1000)); // under the same name again
  store.add(today);
  expect(store.getReplaceable(30618, ada.pubkey, "garden")?.id).toBe(today.id);
});

test("a deletion that names only what others wrote takes no room on the device", () => {
  const { deletions, saved, store } = setUp();
  const note = ada.sign({ kind: 1 });
  const byBen = (...ids: string[]) => ben.sign({ kind: 5, tags: ids.map((id) => ["e", id]) });
  // Nobody is known yet as the note's author, so apply has to suppose that it is Ben's own and
  // keeps the deletion.
  const early = byBen(note.id);
  const withOneUnknown = byBen(note.id, "f".repeat(64));
  store.add(early); // whose the note is shows only when it arrives
  // The note gets in all the same: the deletion was noted under Ben's key together with the id,
  // and check() looks under Ada's.
  store.add(note);
  // Now the author is known. Both tags are passed over, apply returns nothing, and so the deletion
  // is neither kept nor saved.
  store.add(byBen(note.id, note.id));
  store.add(withOneUnknown);
  expect(store.hasEvent(note.id)).toBe(true);
  expect(saved).toEqual([early, withOneUnknown]);
  expect(evidenceOf(deletions)).toEqual(saved);
});

test("deletions of earlier visits hold before anything arrives, and are not stored again", async () => {
  const note = ada.sign({ kind: 1 });
  const deletion = ada.sign({ kind: 5, tags: [["e", note.id]] });
  const unsigned: NostrEvent = JSON.parse(JSON.stringify({ ...deletion, sig: "0".repeat(128) }));
  // The first entry fails the signature check and must not stop the good one after it.
  const { deletions, saved, store } = setUp([{ ...unsigned, id: "0".repeat(64) }, deletion]);
  // Both calls share one promise, so the device is read once. The deletions themselves are taken
  // in when the store first asks, with the note below.
  await Promise.all([deletions.hydrate(), deletions.hydrate()]);
  store.add(note);
  expect(store.hasEvent(note.id)).toBe(false);
  expect(evidenceOf(deletions)).toEqual([deletion]);
  expect(saved).toEqual([]);
});

test("an older deletion that arrives late does not bring back what a later one removed", () => {
  const { deletions } = setUp();
  const address = `30617:${ada.pubkey}:garden`;
  // The later date comes first, so the second deletion would lower the limit from 300 to 100 if
  // apply didn't take the greater of the two.
  for (const created_at of [300, 100])
    deletions.add(ada.sign({ kind: 5, created_at, tags: [["a", address]] }));
  const at = (created_at: number) => ada.sign({ kind: 30617, created_at, tags: [["d", "garden"]] });
  // The limit itself counts as deleted: 200 and 300 are out, 301 is a newer version and stays.
  expect([at(200), at(300), at(301)].map((event) => deletions.check(event))).toEqual([true, true, false]);
});

test("a deleted version of a replaceable event does not come back; the others stay", () => {
  const { store } = setUp();
  const version = (created_at: number) => ada.sign({ kind: 30617, created_at, tags: [["d", "garden"]] });
  const [kept, deleted] = [version(100), version(200)];
  store.add(deleted);
  store.add(ada.sign({ kind: 5, tags: [["e", deleted.id]] }));
  // An "e" tag removes one id and sets no limit for the address, so the older version can still
  // come in.
  for (const event of [deleted, kept]) store.add(event);
  expect(store.getReplaceable(30617, ada.pubkey, "garden")).toBe(kept);
});

test("only well-formed names of the author's own events count", () => {
  const { deletions } = setUp();
  // add() returns one notification for each tag that it accepts, so 0 means that the name was
  // ignored.
  const named = (tag: string[]) => deletions.add(ada.sign({ kind: 5, tags: [tag] })).length;
  const tags = [
    ["e"],
    ["e", "abc"],
    ["a", ""],
    ["a", `x:${ada.pubkey}:garden`],
    ["a", `1:${ada.pubkey}:garden`],
    ["a", `30617:${ben.pubkey}:garden`],
  ];
  expect(tags.map(named)).toEqual(tags.map(() => 0));
  // An identifier may hold colons itself, which is why apply joins the rest again. It may also be
  // empty, as for kind 10002.
  expect([`30617:${ada.pubkey}:a:b`, `10002:${ada.pubkey}:`].map((address) => named(["a", address]))).toEqual(
    [1, 1],
  );
});

test("a device that can't be read or written costs a report, never the start", async () => {
  const onError = vi.fn();
  const fails = () => Promise.reject(new Error("no storage"));
  const deletions = new DeletionTombstoneManager({
    load: fails,
    save: fails,
    verify: () => true,
    authorOf: () => undefined,
    statesOf: () => [],
    onError,
  });
  await deletions.hydrate();
  // add() doesn't wait for the save, so its failure is reported only later, hence the waitFor
  // below.
  deletions.add(ada.sign({ kind: 5, tags: [["e", "f".repeat(64)]] }));
  await vi.waitFor(() =>
    expect(onError.mock.calls.map(([operation]) => operation)).toEqual(["load", "save"]),
  );
});
