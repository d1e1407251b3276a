/*
 * Runs the loader against a test relay that records its requests, to check both what each look-up
 * hears and how little is asked for it. Look-ups made close together share a request that ends;
 * their values then join one that stays open. Most tests therefore wait for the open request
 * before they publish, disconnect or count.
 */
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { unixNow } from "@/lib/newest-first";
import { person } from "../../../world/people";
import { startPool, startRelay } from "../test-relays";
import { createTagValueLoader, type TagValueLoader } from "./tag-value-loader";

const ada = person("ada");
const now = unixNow();
const reply = (item: string, created_at = now - 5000, content = `to ${item}`) =>
  ada.sign({ kind: 1630, created_at, tags: [["e", item]], content });

function lookUp(load: TagValueLoader, value: string, relays: string[]) {
  const heard: string[] = [];
  const subscription = load({ value, relays }).subscribe((event) => heard.push(event.content));
  return { heard, stop: () => subscription.unsubscribe() };
}

it("reads hundreds of items with a few requests, and follows them all through one", async () => {
  const items = Array.from({ length: 450 }, (_, i) => `item ${i}`);
  const relay = await startRelay(...items.slice(0, 30).map((item, i) => reply(item, now - 5000 - i)));
  const load = createTagValueLoader(startPool(), "e", { bufferTime: 20, eventStore: new EventStore() });
  const lookUps = items.map((item) => lookUp(load, item, [relay.url]));

  // Exactly 30 also means that no reply is heard twice or by a look-up for another item.
  await expect.poll(() => lookUps.flatMap(({ heard }) => heard)).toHaveLength(30);
  expect(lookUps[7]?.heard).toEqual(["to item 7"]);
  await expect.poll(() => relay.openRequests().now).toBe(1);
  // Longer than the 250 ms for which the tail gathers newcomers before it sends its request again.
  await new Promise((resolve) => setTimeout(resolve, 400)); // for the last batch to join
  expect(relay.requests().length).toBeLessThanOrEqual(3 + 3);

  relay.relay.publish(reply("item 400", now - 4000, "news")); // signed long ago
  await expect.poll(() => lookUps[400]?.heard).toContain("news");
  // The tail passes all its events to all followers, so the loader has to sort them by value.
  expect(lookUps[401]?.heard).toEqual([]);
  for (const { stop } of lookUps) stop();
  // The tail is shared, so its request closes only when the last follower has left.
  await expect.poll(() => relay.openRequests().now).toBe(0);
});

it("misses nothing that is written while the relay is away", async () => {
  const relay = await startRelay(reply("item"));
  const load = createTagValueLoader(startPool(), "e", { bufferTime: 10 });
  const { heard } = lookUp(load, "item", [relay.url]);
  // The first request reads what is stored, the second is the tail.
  await expect.poll(() => relay.requests().length).toBe(2);
  await new Promise((resolve) => setTimeout(resolve, 50));
  relay.relay.dropConnections();
  // Stored while the connection is down, so only the request sent after reconnecting can bring it.
  relay.relay.stored.add(reply("item", now, "written meanwhile"));
  await expect.poll(() => heard, { timeout: 3000 }).toContain("written meanwhile");
});

it("asks for older pages until there are enough, and never again for what it has read", async () => {
  const relay = await startRelay(
    ...Array.from({ length: 25 }, (_, i) => reply("item", now - 5000 - i, `${i}`)),
  );
  relay.relay.conduct.maxPage = 10;
  const load = createTagValueLoader(startPool(), "e", { bufferTime: 10, limit: 10 });
  const first = lookUp(load, "item", [relay.url]);
  // The first page brings 0 to 9. The next one starts at the date of 9 and includes it, so it adds
  // only 10 to 18, which makes 19. There it ends, as without allPages one older page is the most.
  await expect.poll(() => relay.openRequests().now === 1 && new Set(first.heard).size).toBe(19);
  first.stop();

  const before = relay.requests().length;
  const second = lookUp(load, "item", [relay.url]);
  await expect.poll(() => second.heard).toContain("9");
  const asked = relay.requests().slice(before).flat();
  // Only requests for older pages carry an until, and a value read to the end gets none.
  expect(asked.filter(({ until }) => until !== undefined)).toEqual([]);
});

it("adds what lies on the device, also where no relay is named", async () => {
  const kept = reply("item");
  const asked: unknown[] = [];
  const cacheRequest = async (filters: unknown[]): Promise<NostrEvent[]> => {
    asked.push(...filters);
    return [kept];
  };
  const load = createTagValueLoader(startPool(), "e", { kinds: [1630], cacheRequest });
  // Both are looked up in the same tick, so they share one cache request.
  const [one, other] = [lookUp(load, "item", []), lookUp(load, "other", [])];
  await expect.poll(() => one.heard).toEqual(["to item"]);
  // The cache returns the reply whatever it is asked, so it is the loader that keeps it from the
  // other value.
  expect(other.heard).toEqual([]);
  expect(asked).toEqual([{ "#e": ["item", "other"], kinds: [1630] }]);
});
