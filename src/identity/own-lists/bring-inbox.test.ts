/*
 * Moves inboxes between two relays that each test starts, one left and one joined, and looks at
 * what the joined one stores. A relay list naming the joined relay goes into the device's event
 * cache before the move begins. Moves that couldn't finish are kept in a stubbed localStorage,
 * from which a later call goes on.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { hurryTimers } from "@/lib/test-clock";
import { startRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { bringInbox, bringRestOfInbox } from "./bring-inbox";

/**
 * Hoisted so that the stub is in place before the imported settings modules are evaluated. The map
 * is handed out so that a test can copy and inspect what is stored.
 */
const onDevice = vi.hoisted(() => {
  const texts = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => texts.set(key, text),
    removeItem: (key: string) => texts.delete(key),
  });
  return texts;
});

// The extra relays are also asked for what is already known, so the tests empty them to have only
// the joined relay answer that.
extraRelaysSetting.next([]);
lookupRelaysSetting.next([]);
const readOn = (who: Person, url: string) =>
  addEventsToLocalCache([who.sign({ kind: 10002, tags: [["r", url]] })]);

test("what others sent to a relay that somebody leaves is brought to the new one, unless it is known there", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const comment = (content: string, about = ada) =>
    ben.sign({
      kind: 1111,
      content,
      tags: [
        ["K", "1621"],
        ["P", about.pubkey],
      ],
    });
  // Only the first of these may be brought: the second is already on the joined relay, the third
  // is addressed to Ben, and the forged one carries the signature of another event.
  const [wanted, known, foreign] = [comment("Wanted"), comment("Known"), comment("Foreign", ben)];
  const forged = { ...comment("Forged"), sig: known.sig };
  const [left, joined] = [await startRelay(wanted, known, foreign, forged), await startRelay(known)];
  await readOn(ada, joined.url);
  await bringInbox(ada.pubkey, [left.url], [joined.url]);
  // Counting the frames also reveals a needless second sending of the known comment, which a look
  // at the stored events would not.
  const sent = () => joined.relay.frames.filter(({ text }) => text.startsWith('["EVENT",{')).length;
  await expect.poll(() => joined.relay.stored.query([{ ids: [wanted.id] }]).length).toBe(1);
  expect(sent()).toBe(1);
});

test("the next page brings what is left when somebody leaves a relay and closes the page at once", async () => {
  const [grace, hiro] = [person("grace"), person("hiro")];
  const status = hiro.sign({ kind: 1632, tags: [["p", grace.pubkey]] });
  const [left, joined] = [await startRelay(status), await startRelay()];
  // The relay never says that it has sent everything, so the reading stays open and the move stays
  // unfinished in storage.
  left.relay.conduct.endOfStoredAfter = "never";
  await readOn(grace, joined.url);
  // Not awaited, because it would last until the reading's deadline of 15 seconds.
  void bringInbox(grace.pubkey, [left.url], [joined.url]);
  const isAsked = () => left.relay.frames.some(({ text }) => text.startsWith('["REQ"'));
  await expect.poll(isAsked).toBe(true);
  // Copied while the move is still pending. The modules of the first page keep running and may
  // change the stored entries once the relay answers.
  const kept = new Map(onDevice);

  left.relay.conduct.endOfStoredAfter = 0;
  vi.resetModules();
  // Puts back what a closed page would have left behind, before the newly evaluated module reads
  // it.
  for (const [key, text] of kept) onDevice.set(key, text);
  const next = await import("./bring-inbox");
  await next.bringRestOfInbox(grace.pubkey);
  await expect.poll(() => joined.relay.stored.query([{ ids: [status.id] }]).length).toBe(1);
  expect([...onDevice.keys()].join()).not.toContain("moves");
});

test("a relay that is away when somebody leaves it is asked again", async () => {
  hurryTimers();
  const [noor, hiro] = [person("noor"), person("hiro")];
  const status = hiro.sign({ kind: 1632, tags: [["p", noor.pubkey]] });
  const [left, joined] = [await startRelay(status), await startRelay()];
  await readOn(noor, joined.url);
  left.relay.down = true;
  // The silent relay isn't among those that told what they hold, so the move is stored again with
  // that relay and its original time.
  await bringInbox(noor.pubkey, [left.url], [joined.url]);
  left.relay.down = false;
  await bringRestOfInbox(noor.pubkey);
  await expect.poll(() => joined.relay.stored.query([{ ids: [status.id] }]).length).toBe(1);
});

test("the deletion of an issue comes along with what was said on it", async () => {
  const [dmitri, elif, ben] = [person("dmitri"), person("elif"), person("ben")];
  const issue = elif.sign({ kind: 1621 });
  const tags = [
    ["E", issue.id],
    ["K", "1621"],
    ["P", elif.pubkey],
    ["p", dmitri.pubkey],
  ];
  // Both deletions are properly signed, but the comment names only Elif and Dmitri. Ben's is
  // therefore dropped, as he can't be taken for the issue's author.
  const [deletion, forged] = [elif, ben].map((by) => by.sign({ kind: 5, tags: [["e", issue.id]] }));
  if (!deletion || !forged) throw new Error("nobody deleted it");
  const [left, joined] = [
    await startRelay(ben.sign({ kind: 1111, content: "Look", tags }), deletion, forged),
    await startRelay(),
  ];
  await readOn(dmitri, joined.url);
  await bringInbox(dmitri.pubkey, [left.url], [joined.url]);
  const kinds = () => joined.relay.stored.query([{}]).map(({ kind }) => kind);
  // Sorting without a comparator goes by text, which puts 1111 before 5. Ben's deletion would show
  // up as a second 5.
  await expect.poll(() => kinds().sort()).toEqual([1111, 5]);
});
