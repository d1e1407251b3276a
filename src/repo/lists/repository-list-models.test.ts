/*
 * Runs the repository list models against the shared event store and a relay started for each
 * test. Announcements signed by sample people go into the store, onto the relay, or both; the
 * tests then poll what the models last emitted, since they gather changes for a while before they
 * answer. Each test takes its own people and relay, and its subscriptions end after it.
 */
import "fake-indexeddb/auto";
import type { Observable, Subscription } from "rxjs";
import { afterEach, beforeEach, expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { eventStore } from "@/nostr/event-store";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { repositoriesByAuthorModel, repositoriesFromCoordinatesModel } from "./repository-list-models";

let [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
const running: Subscription[] = [];
let index: TestRelay;

beforeEach(async ({ task }) => {
  // The event store outlives a test. With the task id in the names, announcements left from one
  // test stay out of the lists of the next.
  [ada, ben, cleo] = [person(`ada ${task.id}`), person(`ben ${task.id}`), person(`cleo ${task.id}`)];
  index = await startRelay();
  gitIndexRelaysSetting.next([index.url]);
  extraRelaysSetting.next([]);
});
afterEach(() => {
  // `splice(0)` empties the array as it hands over the subscriptions, so the next test starts with
  // none.
  for (const subscription of running.splice(0)) subscription.unsubscribe();
});

const coordinate = (owner: Person, identifier: string) => `30617:${owner.pubkey}:${identifier}` as const;
function announce(owner: Person, identifier: string, maintainers: Person[], created_at = 1000) {
  const tags = [
    ["d", identifier],
    ["maintainers", ...maintainers.map(({ pubkey }) => pubkey)],
  ];
  return owner.sign({ kind: 30617, created_at, tags });
}
/**
 * The returned function gives undefined until the list first emits, which keeps "nothing said yet"
 * apart from an empty list.
 */
function follow(list: Observable<RepositoryView[]>): () => string[] | undefined {
  let latest: string[] | undefined;
  running.push(
    list.subscribe((views) => {
      latest = views.map(({ identifier }) => identifier);
    }),
  );
  return () => latest;
}

it("lists each repository once, in the order of the coordinates, as soon as it is known", async () => {
  const wanted = [
    coordinate(ben, "garden"),
    coordinate(cleo, "unknown"),
    coordinate(ada, "pond"),
    coordinate(ada, "garden"),
  ];
  const list = follow(eventStore.model(repositoriesFromCoordinatesModel, wanted, { settledOnly: false }));
  // An empty list is already an answer: it comes once each coordinate is known to have no
  // repository.
  await expect.poll(list).toEqual([]);
  eventStore.add(announce(ada, "pond", [ada]));
  // Both announcements of "garden" form one repository. Ben's coordinate is first in `wanted`, so
  // "garden" precedes "pond" although it arrived later; Ada's coordinate for it, the last, adds
  // nothing.
  for (const owner of [ada, ben]) eventStore.add(announce(owner, "garden", [ada, ben]));
  await expect.poll(list).toEqual(["garden", "pond"]);
});

it("lists those that somebody is a member of, newest first, and leaves out what only they claim", async () => {
  eventStore.add(announce(ada, "older", [ada], 1000));
  const list = follow(eventStore.model(repositoriesByAuthorModel, ada.pubkey, false));
  await expect.poll(list).toEqual(["older"]);
  eventStore.add(announce(ada, "newer", [ada], 2000));
  // At 3000 this would head the list if it counted, but only coordinates that Ada announced
  // herself are followed.
  eventStore.add(announce(ben, "theirs", [ben], 3000));
  await expect.poll(list).toEqual(["newer", "older"]);
  eventStore.add(ada.sign({ kind: 5, tags: [["a", coordinate(ada, "newer")]] }));
  await expect.poll(list).toEqual(["older"]);
});

it("asks for the announcements of many repositories at once, and shows them when that is answered", async () => {
  const names = Array.from({ length: 30 }, (_, i) => `repository-${String(i).padStart(2, "0")}`);
  // The store knows Ada's half only; Ben's announcements, which confirm him as second maintainer,
  // have to come from the relay.
  for (const name of names) eventStore.add(announce(ada, name, [ada, ben]));
  index.relay.stored.load(names.map((name) => announce(ben, name, [ada, ben])));
  index.relay.conduct.endOfStoredAfter = 300;
  const coordinates = names.map((name) => coordinate(ada, name));
  const members: string[][] = [];
  running.push(
    eventStore.model(repositoriesFromCoordinatesModel, coordinates).subscribe((views) => {
      members.push(views.map(({ confirmedMaintainers }) => `${confirmedMaintainers.length}`));
    }),
  );
  await expect.poll(() => members.length, { timeout: 5000 }).toBeGreaterThan(0);
  // The very first list must already count two maintainers everywhere, because repositories are
  // held back until their search has ended.
  expect(members[0]).toEqual(names.map(() => "2"));
  // Requests without authors are the first round, which asks by name alone; the round about known
  // people names its authors. A search for each repository would make 30 of these.
  const searches = index.requests().filter(([filter]) => filter?.kinds?.includes(30617) && !filter.authors);
  expect(searches.length).toBeLessThan(5); // one, unless this machine is busy
});

it("hears from a colleague behind a crowd of repositories of the same name", async () => {
  eventStore.add(announce(ada, "dotfiles", [ada, ben]));
  index.relay.stored.load([
    announce(ben, "dotfiles", [ada, ben]),
    ...Array.from({ length: 5 }, (_, i) => announce(person(`namesake ${i}`), "dotfiles", [], 3000)),
  ]);
  // Relays give the newest events first. The five namesakes at 3000 fill a page of five, so Ben's
  // announcement at 1000 is found only by asking for him as author, which Ada's list of
  // maintainers makes possible.
  index.relay.conduct.maxPage = 5;
  const found: number[] = [];
  running.push(
    eventStore.model(repositoriesFromCoordinatesModel, [coordinate(ada, "dotfiles")]).subscribe((views) => {
      found.push(...views.map(({ confirmedMaintainers }) => confirmedMaintainers.length));
    }),
  );
  await expect.poll(() => found.at(0), { timeout: 5000 }).toBe(2);
});
