/*
 * Runs watchRepositoryReleases against test relays that hold signed events, and checks what it
 * tells about them. The helpers below sign applications, files and releases as a chosen person, so
 * that a test can mix rightful and foreign events. The event store and the relay pool are shared
 * by all tests here. The first test expects exactly one relay in that pool, so it counts on no
 * other having been added before it.
 */
import "fake-indexeddb/auto";
import { BehaviorSubject, filter, firstValueFrom, NEVER, of, Subject } from "rxjs";
import { expect, it } from "vitest";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { startRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../world/people";
import { assetFilters, type RepositoryReleases, watchRepositoryReleases } from "./use-repository-releases";

const [ada, ben, mallory] = [person("ada"), person("ben"), person("mallory")];
const repository = `30617:${ada.pubkey}:hedgerow` as const;

/**
 * The repository is the same whoever signs, so anybody can claim to publish software for it.
 */
function application(by: Person, appId: string) {
  const tags = [
    ["d", appId],
    ["name", appId],
    ["a", repository],
  ];
  return by.sign({ kind: 32267, tags });
}
/**
 * Files differ in signer and name only; the rest is filling.
 */
function asset(by: Person, filename: string) {
  const tags = [
    ["i", "hedge"],
    ["version", "1"],
    ["m", "text/plain"],
    ["x", "f".repeat(64)],
    ["filename", filename],
  ];
  return by.sign({ kind: 3063, tags });
}
/**
 * The signer and the owner of the application are given apart, so a release can point to somebody
 * else's application. The version must be numeric, as it is also the creation time: "4" is newer
 * than "1".
 */
function release(by: Person, version: string, ofWhom: Person, ...assets: { id: string }[]) {
  const tags = [
    ["d", `hedge@${version}`],
    ["i", "hedge"],
    ["a", `32267:${ofWhom.pubkey}:hedge`],
    ["version", version],
    ["c", "main"],
    ...assets.map(({ id }) => ["e", id]),
  ];
  return by.sign({ kind: 30063, tags, created_at: Number(version) });
}

it("only the publisher of an application brings releases and files to the page", async () => {
  // The foreign file is listed in a release by ada too, which must not be enough to show it.
  const [own, foreign] = [asset(ada, "own.txt"), asset(mallory, "foreign.txt")];
  const relay = await startRelay(
    application(ada, "hedge"),
    application(mallory, "hedge"),
    release(ada, "1", ada, own, foreign),
    release(ben, "2", ada, foreign),
    release(mallory, "3", mallory, foreign),
    own,
    foreign,
  );
  const retries$ = new Subject<void>();
  const told: RepositoryReleases[] = [];
  const watching = watchRepositoryReleases(
    {
      coordinates: [repository],
      maintainers: [ada.pubkey, ben.pubkey],
      relays: createRelayGroup([relay.url]),
      isPrivate: true,
    },
    retries$,
    of(30),
  ).subscribe((found) => told.push(found));
  // Looks at the last value told. After the named fields are taken out, only the three settled
  // flags can make `settled` false, since the set and the function left beside them are truthy.
  // Before anything is told the lists are undefined, so the comparison fails and polling goes on.
  const summary = () => {
    const { applications, releases, assetsById, reading, ...settled } = told.at(-1) ?? {};
    return {
      applications: applications?.map(({ pubkey }) => pubkey),
      versions: releases?.map(({ version }) => version),
      files: Array.from(assetsById?.values() ?? [], ({ filename }) => filename),
      settled: Object.values(settled).every(Boolean),
    };
  };
  // Release 2 is missing although ben is a maintainer, because the application it names belongs to
  // ada. Release 3 belongs to the application of mallory, who is no maintainer.
  const all = { applications: [ada.pubkey], versions: ["1"], files: ["own.txt"], settled: true };
  await expect.poll(summary).toEqual(all);
  // A list that is empty while unsettled is fine. Only the pair of settled and empty would be
  // shown as "nothing here".
  const isEmptyThere = ({
    applicationsSettled,
    applications,
    releasesSettled,
    releases,
  }: RepositoryReleases) =>
    (applicationsSettled && applications.length === 0) || (releasesSettled && releases.length === 0);
  expect(told.some(isEmptyThere)).toBe(false); // at no moment the page says that there is nothing
  expect([...relayPool.relays.keys()].map((url) => url.replace(/\/$/, ""))).toEqual([relay.url]);

  // This release arrives while the watch is open and needs no retry. It comes first in the list,
  // as 4 is newer than 1.
  relay.relay.publish(release(ada, "4", ada, own));
  await expect.poll(summary).toEqual({ ...all, versions: ["4", "1"] });
  const asked = relay.requests().length;
  // A retry has to send new requests, and the lists must come out of it unchanged.
  retries$.next();
  await expect.poll(() => relay.requests().length).toBeGreaterThan(asked);
  await expect.poll(summary).toEqual({ ...all, versions: ["4", "1"] });
  watching.unsubscribe();
});

it("knows of older releases where some of the newest are withdrawn, or have no files", async () => {
  const file = asset(ada, "own.txt");
  // Seven releases in all: 1 to 5 are ordinary, 6 gets withdrawn, and 7 has no files.
  const releases = ["1", "2", "3", "4", "5"].map((version) => release(ada, version, ada, file));
  const withdrawn = release(ada, "6", ada, file);
  const request = ada.sign({ kind: 5, tags: [["e", withdrawn.id]] });
  const relay = await startRelay(application(ada, "hedge"), file, ...releases, release(ada, "7", ada));
  relay.relay.stored.keepDeleted = true;
  for (const event of [withdrawn, request]) relay.relay.publish(event);
  // The watch counts a release before handing it to the store, so number 6 counts as sent even
  // though the store knows of its deletion.
  eventStore.add(request);
  const owners = { coordinates: [repository], maintainers: [ada.pubkey] };
  const source = { ...owners, relays: createRelayGroup([relay.url]), isPrivate: true };
  const limit$ = new BehaviorSubject(4);
  // Each call starts a new watch with its own count of sent releases, so the second result owes
  // nothing to the first.
  const found = () =>
    firstValueFrom(
      watchRepositoryReleases(source, NEVER, limit$).pipe(filter(({ releasesSettled }) => releasesSettled)),
    );
  // With a limit of 4, four releases sent reach the limit, so there may be older ones. With 8, the
  // seven that exist stay below it and the set is empty.
  expect([...(await found()).withOlder]).toEqual([`32267:${ada.pubkey}:hedge`]);
  limit$.next(8);
  expect([...(await found()).withOlder]).toEqual([]);
});

it("tells a repository without software from one whose relays can't be read", async () => {
  const [empty, refusing] = [await startRelay(), await startRelay()];
  refusing.relay.conduct.refuseRequest = () => "blocked: not for you";
  // Both watches settle, since anything but "loading" counts as settled. Only `reading` tells the
  // two apart.
  const answers = [empty, refusing].map(async ({ url }) => {
    const owners = { coordinates: [repository], maintainers: [ada.pubkey] };
    const source = { ...owners, relays: createRelayGroup([url]), isPrivate: true };
    const { reading } = await firstValueFrom(
      watchRepositoryReleases(source, NEVER, of(30)).pipe(filter(({ releasesSettled }) => releasesSettled)),
    );
    return reading;
  });
  expect(await Promise.all(answers)).toEqual(["read", "unread"]);
});

it("asks for at most a hundred files in a filter", () => {
  const ids = Array.from({ length: 250 }, (_, n) => String(n));
  // The last filter takes what is left over: 250 - 2 * 100 = 50.
  expect(assetFilters(ids).map((filter) => filter.ids?.length)).toEqual([100, 100, 50]);
});
