import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { markPrivateCoordinate } from "@/device/private-repository-registry";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { hurryTimers } from "@/lib/test-clock";
import { startRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { bringAlong, bringRest } from "./bring-along";

const onDevice = vi.hoisted(() => {
  const texts = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => texts.set(key, text),
    removeItem: (key: string) => texts.delete(key),
  });
  return texts;
});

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
  const [wanted, known, foreign] = [comment("Wanted"), comment("Known"), comment("Foreign", ben)];
  const forged = { ...comment("Forged"), sig: known.sig };
  const [left, joined] = [await startRelay(wanted, known, foreign, forged), await startRelay(known)];
  await readOn(ada, joined.url);
  await bringAlong(ada.pubkey, [], [left.url]);
  const sent = () => joined.relay.frames.filter(({ text }) => text.startsWith('["EVENT",{')).length;
  await expect.poll(() => joined.relay.stored.query([{ ids: [wanted.id] }]).length).toBe(1);
  expect(sent()).toBe(1);
});

test("a relay that joins others gets what they have: one may be gone by the time that it is taken off the list", async () => {
  const [dmitri, ben] = [person("dmitri"), person("ben")];
  const pond = repoCoordinate(dmitri.pubkey, "pond");
  const star = ben.sign({ kind: 7, tags: [["a", pond]] });
  const [former, joined] = [await startRelay(star), await startRelay()];
  const tags = [
    ["d", "pond"],
    ["relays", former.url, joined.url],
  ];
  await addEventsToLocalCache([dmitri.sign({ kind: 30617, tags })]);
  await bringAlong(dmitri.pubkey, [pond], [former.url]);
  expect(joined.relay.stored.has(star.id)).toBe(true);
});

test("a relay that is away when somebody leaves it is asked again", async () => {
  hurryTimers();
  const [noor, hiro] = [person("noor"), person("hiro")];
  const status = hiro.sign({ kind: 1632, tags: [["p", noor.pubkey]] });
  const [left, joined] = [await startRelay(status), await startRelay()];
  await readOn(noor, joined.url);
  left.relay.down = true;
  await bringAlong(noor.pubkey, [], [left.url]);
  left.relay.down = false;
  await bringRest(noor.pubkey);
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
  const [deletion, forged] = [elif, ben].map((by) => by.sign({ kind: 5, tags: [["e", issue.id]] }));
  if (!deletion || !forged) throw new Error("nobody deleted it");
  const [left, joined] = [
    await startRelay(ben.sign({ kind: 1111, content: "Look", tags }), deletion, forged),
    await startRelay(),
  ];
  await readOn(dmitri, joined.url);
  await bringAlong(dmitri.pubkey, [], [left.url]);
  const kinds = () => joined.relay.stored.query([{}]).map(({ kind }) => kind);
  await expect.poll(() => kinds().sort()).toEqual([1111, 5]);
});

test("what people did to their own items, their stars, and what they took back come along when they publish elsewhere", async () => {
  const elif = person("elif");
  const closing = elif.sign({ kind: 1632, tags: [["e", "f".repeat(64), "", "root"]] });
  const star = elif.sign({ kind: 7, content: "+", tags: [["k", "30617"]] });
  const mistake = elif.sign({ kind: 1632, tags: [["e", "a".repeat(64), "", "root"]] });
  const deletion = elif.sign({ kind: 5, tags: [["e", mistake.id]] });
  const [left, joined] = [await startRelay(closing, star), await startRelay()];
  left.relay.stored.keepDeleted = true;
  for (const event of [mistake, deletion, elif.sign({ kind: 1, content: "Good morning" })])
    left.relay.publish(event);
  await readOn(elif, joined.url);
  await bringAlong(elif.pubkey, [], [left.url]);
  const brought = joined.relay.stored.query([{}]).map(({ id }) => id);
  expect(brought.sort()).toEqual([closing.id, star.id, deletion.id].sort());
});

test("all that counts for a repository comes along, of thousands only what its new relays lack", async () => {
  const [chioma, ben] = [person("chioma"), person("ben")];
  const garden = repoCoordinate(chioma.pubkey, "garden");
  const about = (kind: number, by: Person) => by.sign({ kind, tags: [["a", garden]] });
  const issues = Array.from({ length: 250 }, (_, i) =>
    ben.sign({ kind: 1621, created_at: 1000 + i, tags: [["a", garden]] }),
  );
  const closings = issues.map(({ id }) => ben.sign({ kind: 1632, tags: [["e", id, "", "root"]] }));
  const others = [about(7, ben), about(32267, chioma), about(9843, chioma), about(39842, ben)];
  const [known, lacking] = [issues.slice(0, 240), [...issues.slice(240), ...closings, ...others]];
  const left = await startRelay(...issues, ...closings, ...others, about(1, ben));
  const joined = await startRelay(...known);
  for (const { relay } of [left, joined]) relay.conduct.maxPage = 100;
  left.relay.conduct.alterAnswer = (events) => [JSON.parse('{ "kind": 1621 }'), ...events];
  // Such relays take only what belongs to something they have.
  joined.relay.conduct.answerEvent = ({ tags }) =>
    tags.some(([name, id = ""]) => name === "e" && !joined.relay.stored.has(id))
      ? { accepted: false, message: "blocked: about nothing that is here" }
      : undefined;
  const tags = [
    ["d", "garden"],
    ["relays", joined.url],
  ];
  await addEventsToLocalCache([chioma.sign({ kind: 30617, tags })]);
  await bringAlong(chioma.pubkey, [garden], [left.url, joined.url]);
  const ids = (events: { id: string }[]) => events.map(({ id }) => id).sort();
  const sent = joined.relay.frames.flatMap(({ text }) =>
    text.startsWith('["EVENT",{') ? JSON.parse(text)[1] : [],
  );
  expect(ids(sent)).toEqual(ids(lacking));
  expect(lacking.every(({ id }) => joined.relay.stored.has(id))).toBe(true);
});

test("of a private repository, no relay hears and the device keeps nothing", async () => {
  const ada = person("ada");
  const secret = repoCoordinate(ada.pubkey, "secret");
  markPrivateCoordinate(secret);
  const left = await startRelay();
  await bringAlong(ada.pubkey, [secret], [left.url]);
  expect(left.relay.frames).toEqual([]);
  expect([...onDevice.values()].join()).not.toContain("secret");
});

test("the next page brings what is left when somebody leaves a relay and closes the page at once", async () => {
  const [grace, hiro] = [person("grace"), person("hiro")];
  const status = hiro.sign({ kind: 1632, tags: [["p", grace.pubkey]] });
  const [left, joined] = [await startRelay(status), await startRelay()];
  left.relay.conduct.endOfStoredAfter = "never";
  await readOn(grace, joined.url);
  void bringAlong(grace.pubkey, [], [left.url]);
  const isAsked = () => left.relay.frames.some(({ text }) => text.startsWith('["REQ"'));
  await expect.poll(isAsked).toBe(true);
  const kept = new Map(onDevice);

  left.relay.conduct.endOfStoredAfter = 0;
  vi.resetModules();
  for (const [key, text] of kept) onDevice.set(key, text);
  const next = await import("./bring-along");
  await next.bringRest(grace.pubkey);
  await expect.poll(() => joined.relay.stored.query([{ ids: [status.id] }]).length).toBe(1);
  expect([...onDevice.keys()].join()).not.toContain("moves");
});
