/*
 * Runs the shared loading of a repository's items against relays that the tests start themselves,
 * and checks what subscribers are told while relays are slow, down or bring later events. The
 * event store outlives a single test, so each takes an identifier of its own and signs events that
 * name its coordinate. The helper opens a run, records what it tells and leaves its subscriptions
 * to the cleanup; the tests then poll until the latest value fits.
 */
import "fake-indexeddb/auto";
import type { Subscription } from "rxjs";
import { afterEach, expect, it } from "vitest";
import { announcement, repositoryOf } from "@/events/authority/test-announcements";
import { unixNow } from "@/lib/newest-first";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { type RepoItems, repoItemsRun } from "./repo-items";

const [ada, ben] = [person("ada"), person("ben")];
const coordinate = (identifier: string) => `30617:${ada.pubkey}:${identifier}` as const;

const { roleHistory } = repositoryOf(ada.pubkey, announcement(ada.pubkey, ""));

const running: Subscription[] = [];
afterEach(() => {
  // Taking them out with splice empties the list as well, so the next test starts with none.
  for (const subscription of running.splice(0)) subscription.unsubscribe();
});

function open(identifier: string, ...relays: string[]) {
  const told: RepoItems[] = [];
  // As a private run it ends right after its last subscriber has gone, instead of being kept for a
  // minute beyond the test.
  const { input$, items$ } = repoItemsRun(createRelayGroup(relays), true);
  // Two subscribers, as on a page where several parts show the items: they must share one loading.
  running.push(
    items$.subscribe((items) => told.push(items)),
    items$.subscribe(),
  );
  input$.next({ coords: [coordinate(identifier)], roleHistory });
  const latest = () => told.at(-1);
  const ids = (list: "issues" | "prs") => knownItems(latest()?.[list] ?? "loading")?.map(({ id }) => id);
  return { told, latest, ids };
}

it("calls no list empty before every relay has told, and its items' statuses are known", async () => {
  const about = ["a", coordinate("slow")];
  const items = Array.from({ length: 11 }, (_, i) =>
    ben.sign({ kind: 1621, created_at: 1000 + i, tags: [about] }),
  );
  const [empty, slow] = [await startRelay(), await startRelay(...items)];
  slow.relay.conduct.endOfStoredAfter = 600; // for each question: first for the items, then for their statuses
  const { told, ids } = open("slow", empty.url, slow.url);
  await expect.poll(() => ids("issues")?.length, { timeout: 8000 }).toBe(11);
  // Looks through all that was told, not just the last. A list not yet known is a word such as
  // "loading", whose length is 7, so only a real empty list fails here.
  expect(told.some(({ issues }) => issues.length === 0)).toBe(false);
  await expect.poll(() => told.at(-1)).toMatchObject({ prs: [], reading: "read" });
}, 10_000);

it("calls no list empty that no relay could tell, and asks again", async () => {
  const relay = await startRelay(ben.sign({ kind: 1621, tags: [["a", coordinate("cut off")]] }));
  relay.relay.down = true;
  const { latest, ids } = open("cut off", relay.url);
  await expect.poll(() => latest()?.issues, { timeout: 8000 }).toBe("unread");
  relay.relay.down = false;
  // The subscribers stay the same: the new attempt has to reach them through the run they already
  // have.
  latest()?.askAgain();
  await expect.poll(() => ids("issues")?.length, { timeout: 8000 }).toBe(1);
  await expect.poll(() => latest()?.reading).toBe("read");
}, 20_000);

it("loads both lists with one run, and follows what happens to their items", async () => {
  const about = ["a", coordinate("garden")];
  const [issue, pr] = [ben.sign({ kind: 1621, tags: [about] }), ben.sign({ kind: 1618, tags: [about] })];
  const relay = await startRelay(issue, pr);
  const { latest, ids } = open("garden", relay.url);
  await expect.poll(() => ids("issues")).toEqual([issue.id]);
  await expect.poll(() => ids("prs")).toEqual([pr.id]);
  // Questions with a limit are left out; what is counted is who asks for issues without one. Two
  // lists and two subscribers must still make one.
  const asksForItems = relay
    .requests()
    .filter((filters) => filters.some((f) => f.kinds?.includes(1621) && f.limit === undefined));
  expect(asksForItems).toHaveLength(1);

  // Signed in a train, and delivered hours later.
  const closure = { kind: 1632, created_at: unixNow() - 9000, tags: [["e", issue.id, "", "root"]] };
  // Ada announced the repository, so her word closes Ben's issue, though it is dated two and a
  // half hours back.
  relay.relay.publish(ada.sign(closure));
  await expect.poll(latest).toMatchObject({ issues: [{ status: "closed" }] });
});
