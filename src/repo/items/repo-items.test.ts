import "fake-indexeddb/auto";
import type { Subscription } from "rxjs";
import { afterEach, expect, it } from "vitest";
import { unixNow } from "@/lib/newest-first";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { type RepoItems, repoItemsRun } from "./repo-items";

const [ada, ben] = [person("ada"), person("ben")];
const coordinate = (identifier: string) => `30617:${ada.pubkey}:${identifier}` as const;

const running: Subscription[] = [];
afterEach(() => {
  for (const subscription of running.splice(0)) subscription.unsubscribe();
});

function open(identifier: string, ...relays: string[]): () => RepoItems {
  let latest: RepoItems = {};
  const { input$, items$ } = repoItemsRun(createRelayGroup(relays), true);
  const follow = () =>
    items$.subscribe((items) => {
      latest = items;
    });
  running.push(follow(), follow());
  input$.next({ coords: [coordinate(identifier)] });
  return () => latest;
}

it("tells lists apart that are empty from those that are still loading", async () => {
  const relay = await startRelay();
  relay.relay.conduct.endOfStoredAfter = 500;
  const items = open("empty", relay.url);
  await expect.poll(() => relay.requests().length).toBeGreaterThan(0);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(items()).toMatchObject({ issues: undefined, prs: undefined });
  await expect.poll(items).toEqual({ issues: [], prs: [] });
});

it("calls no list empty that no relay could tell, and asks again", async () => {
  const relay = await startRelay(ben.sign({ kind: 1621, tags: [["a", coordinate("cut off")]] }));
  relay.relay.down = true;
  const items = open("cut off", relay.url);
  await expect.poll(() => items().issues, { timeout: 8000 }).toEqual([]);
  expect(items().askAgain).toBeDefined();
  relay.relay.down = false;
  items().askAgain?.();
  await expect.poll(() => items().issues?.length, { timeout: 8000 }).toBe(1);
  await expect.poll(() => items().askAgain).toBeUndefined();
}, 20_000);

it("loads both lists with one run, and follows what happens to their items", async () => {
  const about = ["a", coordinate("garden")];
  const [issue, pr] = [ben.sign({ kind: 1621, tags: [about] }), ben.sign({ kind: 1618, tags: [about] })];
  const relay = await startRelay(issue, pr);
  const items = open("garden", relay.url);
  await expect.poll(() => items().issues?.map(({ id }) => id)).toEqual([issue.id]);
  await expect.poll(() => items().prs?.map(({ id }) => id)).toEqual([pr.id]);
  const asksForItems = relay
    .requests()
    .filter((filters) => filters.some((f) => f.kinds?.includes(1621) && f.limit === undefined));
  expect(asksForItems).toHaveLength(1);

  // Signed in a train, and delivered hours later.
  const closure = { kind: 1632, created_at: unixNow() - 9000, tags: [["e", issue.id, "", "root"]] };
  relay.relay.publish(ada.sign(closure));
  await expect.poll(() => items().issues?.[0]?.status).toBe("closed");
});
