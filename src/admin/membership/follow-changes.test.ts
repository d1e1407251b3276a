/*
 * Runs the following of membership changes against a real outbox whose sending, private publishing
 * and device storage are replaced by fakes. Each visit of the page loads the modules anew, while
 * the stored texts and the record of sent events outlive it, so a test can tell what a second
 * visit does. Events put into the event store stand for what relays give back. The tests cover
 * former deliveries, the ways a pending change ends, and private repositories.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "nostr-tools/pure";
import { EMPTY, NEVER, of } from "rxjs";
import { beforeEach, expect, test, vi } from "vitest";
import { person } from "../../../world/people";

/**
 * Mock factories are moved above the imports and need this to exist by then, hence the hoisting.
 */
const toast = vi.hoisted(() => vi.fn<(fields: { title: string }) => void>());
vi.mock("@/ui/feedback/toast-store", () => ({ toast }));

const ada = person("ada");
const stored = new Map<string, string>();
const publishPrivately = vi.hoisted(() => vi.fn<() => Promise<void>>());
/** What each relay was sent. */
const sent = new Map<string, string[]>();

vi.mock("@/nostr/outbox/outbox", async () => {
  const { OutboxStore } = await import("@/nostr/outbox/outbox-store");
  const { readRelayGroupId } = await import("@/nostr/outbox/relay-group-id");
  const outboxStore = new OutboxStore({
    // Each relay accepts at once, so an id in this record means one delivery to that address.
    send(url, event) {
      sent.set(url, [...(sent.get(url) ?? []), event.id]);
      return of({ ok: true });
    },
    resolveGroup: async (id) => {
      const group = readRelayGroupId(id);
      // Only fixed groups lead to relays here. The group of the announcement's coordinate gives
      // none, so deliveries come from the listed addresses alone.
      return group?.type === "fixed" ? group.relays : [];
    },
    publishPrivately,
    online$: EMPTY,
    otherWindows$: NEVER,
    tellOtherWindows: () => {},
  });
  return { outboxStore };
});

beforeEach(() => {
  stored.clear();
  sent.clear();
  toast.mockClear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  });
  // Vitest runs a function returned from beforeEach after the test, which takes the fake storage
  // away again.
  return () => vi.unstubAllGlobals();
});

/** One visit of the page, with what lies on the device. */
async function openPage(...known: NostrEvent[]) {
  // Clears what the modules remember, such as the ids already followed. Without it a second visit
  // would pass over the changes of the first.
  vi.resetModules();
  const { takeOverFormerDeliveries } = await import("./former-deliveries");
  const { pendingChanges, addPendingChange } = await import("./pending-changes");
  const { followPendingChanges } = await import("./follow-changes");
  const { eventStore } = await import("@/nostr/event-store");
  const { outboxStore } = await import("@/nostr/outbox/outbox");
  // Known events must be in the store before following starts, as that is when a deleted
  // announcement is recognised and forgotten.
  for (const event of known) eventStore.add(event);
  await outboxStore.start();
  takeOverFormerDeliveries();
  followPendingChanges();
  const pending = () => pendingChanges.value.map(({ announcement }) => announcement.id);
  return { pending, addPendingChange, eventStore, outboxStore };
}

const [A, B] = ["wss://a.example", "wss://b.example"];
const now = () => Math.floor(Date.now() / 1000);
const announce = (identifier: string, created_at: number, ...roles: string[][]) =>
  ada.sign({ kind: 30617, created_at, tags: [["d", identifier], ...roles] });

test("what an earlier version of the client was still delivering reaches the relays that lacked it, once", async () => {
  const createdAt = Date.now() - 1000;
  const job = (announcement: NostrEvent, more: object) => ({
    announcement,
    createdAt,
    phase: "syncing",
    relayErrors: {},
    relayUrls: [A, B],
    deliveredRelayUrls: [A],
    ...more,
  });
  // Two versions of docs, of which only the newer should go on, then one finished, one deleted and
  // one that was quarantined.
  const [older, halfWay, done, deleted, unclear] = [
    announce("docs", now() - 9),
    announce("docs", now()),
    announce("site", now()),
    announce("shed", now()),
    announce("lab", now()),
  ];
  // Each job lists A and B with A already delivered, so the newer docs is owed to B alone.
  const jobs = [
    job(halfWay, {}),
    job(older, {}),
    job(done, { completedAt: createdAt }),
    job(deleted, {}),
    job(unclear, { phase: "quarantined", relayErrors: { verification: "It did something else" } }),
    job(announce("old", 5), { createdAt: 5 }),
  ];
  const [unjudged, secret] = [announce("wiki", now()), announce("diary", now(), ["private", "true"])];
  // The older list holds one announcement that is kept as pending but not sent, and a private one
  // that should be neither.
  stored.set("brambleport:maintainer-acceptance:v3", JSON.stringify([job(unjudged, {}), job(secret, {})]));
  stored.set("brambleport:maintainer-acceptance:v4", JSON.stringify([...jobs, job(secret, {})]));

  const first = await openPage(ada.sign({ kind: 5, tags: [["e", deleted.id]] }));
  await vi.waitFor(() => expect([...sent]).toEqual([[B, [halfWay.id]]]));
  const waiting = [halfWay.id, unclear.id, unjudged.id].sort();
  expect(first.pending().sort()).toEqual(waiting);
  // Once the outbox has the event, the note of relays still owed must vanish from the device, or
  // the next visit would hand it over again.
  await vi.waitFor(() => expect([...stored.values()].join()).not.toContain("owedTo"));

  const next = await openPage();
  expect(next.pending().sort()).toEqual(waiting);
  for (const event of [halfWay, unclear, unjudged]) next.eventStore.add(event); // as relays give them back
  // The quarantined change stays pending although a relay has given it back.
  expect(next.pending()).toEqual([unclear.id]);
  expect([...sent]).toEqual([[B, [halfWay.id]]]);
});

test("a change is waited for until a relay gives it back, its author lets go of it, or another device undoes it", async () => {
  const { pending, addPendingChange, eventStore, outboxStore } = await openPage();
  const role = ["m", ada.pubkey, "10"];
  const [arriving, dismissed, undone] = [
    announce("docs", now(), role),
    announce("site", now(), role),
    announce("lab", now(), role),
  ];
  for (const announcement of [arriving, dismissed, undone]) {
    // Published to no groups, so the changes sit in the outbox unsent. They have to be seen there
    // first for a later dismissal to count as one.
    await outboxStore.publish(announcement, []);
    addPendingChange({ announcement, signedAt: Date.now() });
  }
  eventStore.add(announce("docs", now() - 9)); // a relay that still has the version before
  expect(pending()).toHaveLength(3);
  eventStore.add(arriving);
  expect(pending()).toHaveLength(2);
  await outboxStore.dismiss(dismissed.id);
  expect(pending()).toEqual([undone.id]);
  // The dismissal ended the watch, so a newer version without the role brings no message.
  eventStore.add(announce("site", now() + 1));
  expect(toast).not.toHaveBeenCalled();
  eventStore.add(announce("lab", now() + 1));
  expect(pending()).toEqual([]);
  // This change was no longer pending, but a newer version within a minute of its arrival still
  // counts as crossing it.
  eventStore.add(announce("docs", now() + 1)); // crossed the one that had arrived
  const titles = toast.mock.calls.map(([{ title }]) => title);
  expect(titles).toEqual(
    ["lab", "docs"].map((name) => `Your change to the maintainers of ${name} was undone`),
  );
});

test("a change of a private repository counts once one relay has it, and the others get it later", async () => {
  vi.resetModules();
  const { publishPrivateChange } = await import("./follow-changes");
  // Loaded after the reset, so the class is the same one that the freshly loaded module checks
  // against.
  const { PartlyPublishedError } = await import("@/nostr/outbox/private-publication");
  vi.useFakeTimers();
  const change = announce("diary", now(), ["private", "true"]);
  const publish = () => publishPrivateChange(change, `30617:${ada.pubkey}:diary`);
  // An ordinary failure reaches the caller and starts no further attempts.
  publishPrivately.mockRejectedValueOnce(new Error("none took it"));
  await expect(publish()).rejects.toThrow("none took it");

  publishPrivately.mockRejectedValueOnce(new PartlyPublishedError()).mockResolvedValue();
  await publish();
  await vi.advanceTimersByTimeAsync(10_000_000);
  // One call failed outright, one was partly published, and one later attempt succeeded. The long
  // wait shows that no attempt follows a success.
  expect(publishPrivately).toHaveBeenCalledTimes(3);
  expect([...stored.values()].join()).not.toContain("diary");
  vi.useRealTimers();
});
