import "fake-indexeddb/auto";
import { BehaviorSubject, firstValueFrom, NEVER } from "rxjs";
import { beforeEach, expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { eventStore } from "@/nostr/event-store";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { type AnnouncementPages, readAnnouncementPages } from "./announcement-pages";
import { knownAnnouncements$ } from "./known-events";
import { listedRepositories, matchingRepositories, type RepositoryMatches } from "./matching-repositories";
import { showRepositories, type WantedRepositories } from "./shown-repositories";

const [ada, ben, eve] = [person("ada searches"), person("ben searches"), person("eve searches")];
let index: TestRelay;

beforeEach(async () => {
  index = await startRelay();
  gitIndexRelaysSetting.next([index.url]);
  extraRelaysSetting.next([]);
});

function announce(owner: Person, name: string, maintainers: Person[], created_at = 1000) {
  const tags = [
    ["d", name],
    ["name", name],
    ["maintainers", ...maintainers.map(({ pubkey }) => pubkey)],
  ];
  return owner.sign({ kind: 30617, created_at, tags });
}

async function viewsFor(
  matches: RepositoryMatches,
  inGivenOrder = false,
): Promise<readonly RepositoryView[]> {
  const announcements = await firstValueFrom(knownAnnouncements$);
  const wanted: WantedRepositories = {
    subject: "",
    people: new Set(),
    matches,
    announcements,
    count: 20,
    inGivenOrder,
  };
  return (await firstValueFrom(showRepositories(new BehaviorSubject(wanted)))).repositories;
}

const shownFor = async (...matches: Parameters<typeof viewsFor>) =>
  (await viewsFor(...matches)).map(({ identifier }) => identifier);

it("shows the repositories of people who were found, each once, and none that only they claim", async () => {
  for (const owner of [ada, ben]) eventStore.add(announce(owner, "garden", [ada, ben]));
  eventStore.add(announce(ada, "pond", [ada], 2000));
  const copy = [
    ["d", "pond"],
    ["M", ada.pubkey],
  ];
  eventStore.add(eve.sign({ kind: 30617, created_at: 1500, tags: copy }));
  const found = async (query: string, ...people: Person[]) => {
    const pubkeys = new Set(people.map(({ pubkey }) => pubkey));
    const announcements = await firstValueFrom(knownAnnouncements$);
    return shownFor(matchingRepositories(announcements, query, new Set(), pubkeys, undefined, () => 2));
  };
  expect(await found("garden", ada, ben)).toEqual(["pond", "garden"]);
  expect(await found("somebody", ben)).toEqual(["garden"]);
  expect(await found("somebody", eve)).toEqual([]);
});

it("shows a repository as its lead's, whoever announced it last", async () => {
  const roles = [
    ["d", "greenhouse"],
    ["name", "greenhouse"],
    ["M", ada.pubkey],
    ["m", ben.pubkey],
  ];
  for (const [owner, created_at] of [[ada, 1000] as const, [ben, 3000] as const])
    eventStore.add(owner.sign({ kind: 30617, created_at, tags: roles }));
  const leads = async () => {
    const announcements = await firstValueFrom(knownAnnouncements$);
    const found = matchingRepositories(announcements, "greenhouse", new Set(), new Set(), undefined, () => 2);
    return (await viewsFor(found)).map(({ selectedMaintainer }) => selectedMaintainer);
  };
  await expect.poll(leads).toEqual([ada.pubkey]);
});

it("shows newer copies of a repository after it, and all others where they were", async () => {
  const owners = [ada, ben, eve].map((owner, i) => announce(owner, "arbour", [owner], 3000 + 100 * i));
  for (const event of [...owners, announce(ben, "arbour-tools", [ben], 3150)]) eventStore.add(event);
  const found = async (known: Person) => {
    const announcements = await firstValueFrom(knownAnnouncements$);
    const standingOf = (pubkey: string) => (pubkey === known.pubkey ? 1 : 2);
    const matches = matchingRepositories(
      announcements,
      "arbour",
      new Set(),
      new Set(),
      undefined,
      standingOf,
    );
    return (await viewsFor(matches, true)).map(({ name, selectedMaintainer }) => [name, selectedMaintainer]);
  };
  const tools = ["arbour-tools", ben.pubkey];
  const [ofAda, ofBen, ofEve] = [ada, ben, eve].map(({ pubkey }) => ["arbour", pubkey]);
  await expect.poll(() => found(ben)).toEqual([ofBen, tools, ofAda, ofEve]);
  expect(await found(ada)).toEqual([ofAda, tools, ofBen, ofEve]);
});

it("lists of one relay only what it sent, by address", async () => {
  eventStore.add(announce(ada, "elsewhere", [ada]));
  const names = ["willow", "alder", "maple"];
  index.relay.stored.load(names.map((name, i) => announce(ben, name, [ben], 5000 + i)));
  const pages = readAnnouncementPages({ relays: [index.url], privateRelays: [], nextPage$: NEVER });
  const reading = pages.subscribe();
  await expect
    .poll(async () => {
      const announcements = await firstValueFrom(knownAnnouncements$);
      return shownFor(listedRepositories(announcements, [index.url]), true);
    })
    .toEqual(["alder", "maple", "willow"]);
  reading.unsubscribe();
});

it("finds what was searched for also on a relay that can't search and keeps what was deleted", async () => {
  const [lighthouse, ...others] = ["lighthouse", ...Array.from({ length: 70 }, (_, i) => `shed-${i}`)];
  const announced = others.map((name, i) => announce(ben, name, [ben], 2000 + i));
  index.relay.stored.load([announce(ben, lighthouse, [ben]), ...announced]);
  index.relay.conduct.alterAnswer = (_, filters) =>
    index.relay.stored.query(filters.map(({ search, ...rest }) => rest));
  const newest = announced.at(-1)?.id ?? "";
  eventStore.add(ben.sign({ kind: 5, created_at: 9000, tags: [["e", newest]] }));

  const input = { relays: [index.url], privateRelays: [], search: "Lighthouses", nextPage$: NEVER };
  const pages: AnnouncementPages[] = [];
  const reading = readAnnouncementPages(input).subscribe((page) => pages.push(page));
  await expect.poll(() => pages.at(-1)?.isReading).toBe(false);
  expect(pages.at(-1)?.received).toEqual(new Set([`30617:${ben.pubkey}:lighthouse`]));
  reading.unsubscribe();
});
