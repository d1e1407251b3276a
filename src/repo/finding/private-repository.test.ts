/*
 * Plays visits to repository pages against relays started by the test: one stands for a private
 * Git service, two are public. A test usually loads announcements into them, signs somebody in
 * with a list of private relays, opens a page and polls its latest resolution. Then it looks at
 * what the relays heard, since the name of a private repository must not reach the public ones.
 * The event store, the accounts and the registry of private relays outlive a single test, so every
 * test gets an identifier of its own.
 */
import "fake-indexeddb/auto";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { NostrEvent } from "nostr-tools/pure";
import { filter, firstValueFrom, lastValueFrom, Subscription, takeWhile } from "rxjs";
import { afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { isPrivateEvent, isPrivateRelay } from "@/device/private-repository-registry";
import { secretStorage } from "@/device/secret-storage";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { findPlacesToAsk } from "@/git/access/find-places-to-ask";
import { signPrivateGitRelayList } from "@/git/access/private-relay-list";
import { startPrivateGitRelayListSession } from "@/git/access/private-relay-session";
import { accounts } from "@/identity/accounts/accounts";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { eventStore } from "@/nostr/event-store";
import { startLoadingMissingEvents } from "@/nostr/loaders/event-loaders";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import { authenticateRelays } from "@/nostr/relay-authentication";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { RepositoryModel } from "./repository-model";
import type { RepositoryResolution } from "./repository-resolution";
import { resolveRepository } from "./repository-resolver";

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
let serial = 0;
let identifier: string;
let service: TestRelay;
let publicRelays: TestRelay[];
let running: Subscription[] = [];
let endSession = () => {};

beforeAll(async () => {
  // The accounts come first: the probe stays at loading until it is known who is signed in, and no
  // page would get any further.
  await restoreAndPersistAccounts(accounts, secretStorage);
  startLoadingMissingEvents();
  authenticateRelays(relayPool, eventStore, accounts.active$);
});
beforeEach(async () => {
  identifier = `secret-notes-${serial++}`;
  service = await startRelay();
  // Cleo is left out on purpose: tests that need her or a stranger to get in have to widen this.
  service.relay.conduct.admits = new Set([ada.pubkey, ben.pubkey]);
  service.relay.conduct.information = { supported_grasps: ["GRASP-08"] };
  publicRelays = [await startRelay(), await startRelay()];
  const [index, fallback] = publicRelays.map(({ url }) => url);
  gitIndexRelaysSetting.next([index ?? ""]);
  lookupRelaysSetting.next([index ?? ""]);
  extraRelaysSetting.next([fallback ?? ""]);
});
afterEach(() => {
  // Pages are closed before the sign-out. An open one would take the change of account for a new
  // reader and start asking again.
  for (const subscription of running) subscription.unsubscribe();
  running = [];
  signOut();
});

/**
 * Everything up to the signing of the list happens before the first await, so a caller that
 * doesn't wait sees the account active while its list and session are still to come.
 */
async function signIn(someone: Person, privateRelays: string[]) {
  signOut();
  const account = PrivateKeyAccount.fromKey(someone.secretKey);
  accounts.addAccount(account);
  accounts.setActive(account);
  // The store may hold a list of the same person from an earlier test, and a replaceable event
  // gives way to a newer one. The signer is therefore told the date of the list to be replaced, 0
  // if there is none.
  const before = eventStore.getReplaceable(10318, someone.pubkey)?.created_at ?? 0;
  eventStore.add(await signPrivateGitRelayList(someone.pubkey, account, privateRelays, before));
  endSession = startPrivateGitRelayListSession(account, []);
}

/**
 * Can be called twice or with nobody signed in: the session's end is swapped for an empty function
 * once it has run, and the loop then finds no accounts.
 */
function signOut() {
  endSession();
  endSession = () => {};
  for (const account of accounts.accounts) accounts.removeAccount(account);
}

/**
 * Reads the identifier at the moment of the call, so a test that changes the variable has to sign
 * its announcements before or after that, depending on the name they should carry.
 */
function announce(owner: Person, relays: string[], ...roles: string[][]): NostrEvent {
  const tags = [
    ["d", identifier],
    ["name", "Secret notes"],
    ["relays", ...relays],
    ["private", "true"],
    ...roles,
  ];
  return owner.sign({ kind: 30617, created_at: 1000, tags });
}

/**
 * Returns a getter instead of a value because the resolution keeps changing; it gives undefined
 * before the first one. The subscription goes to the end of the running ones, so a pop right
 * afterwards closes this very page.
 */
function open(owner: Person, ...relayHints: string[]) {
  let latest: RepositoryResolution | undefined;
  const { pubkey } = owner;
  running.push(
    resolveRepository({ pubkey, identifier, relayHints, nip05Relays: [] }).subscribe((resolution) => {
      latest = resolution;
    }),
  );
  return () => latest;
}

/**
 * That something is not asked can't be polled for, so the tests give a wrong question this long to
 * turn up.
 */
const timeToLookAround = () => new Promise((resolve) => setTimeout(resolve, 1500));
/**
 * Gives a word once for every public relay that heard it: one word known to both relays comes out
 * twice.
 */
const heardInPublic = (...words: string[]) =>
  publicRelays.flatMap(({ relay }) => words.filter((word) => relay.heard(word)));

it.each(["in the page's address", "on the member's own list"])(
  "opens for a member who has its service %s, and no public relay ever hears of it",
  async (place) => {
    const roles = [
      ["M", ada.pubkey],
      ["m", ben.pubkey],
      ["m", person("dora").pubkey], // invited, without a copy
    ];
    // Ben is confirmed by this copy of his own. Dora is named in the same way but has none, so the
    // maintainers expected below are two and not three.
    const theirs = announce(ben, [service.url], ...roles);
    // Names a public relay beside the service. The relay group checked below must still hold the
    // service alone, or later questions about the repository would go out in public.
    const announcement = announce(ada, [service.url, publicRelays[0]?.url ?? ""], ...roles);
    service.relay.stored.load([announcement, theirs]);
    // Only "on the member's own list" contains the word. In the other case the list stays empty
    // and the service comes in as a relay hint.
    const isListed = place.includes("list");
    await signIn(ben, isListed ? [service.url] : []);

    const page = open(ada, ...(isListed ? [] : [service.url]));
    await expect
      .poll(() => page()?.resolved?.repo.confirmedMaintainers, { timeout: 5000 })
      .toEqual([ada.pubkey, ben.pubkey]);
    expect(page()).toMatchObject({ announcements: "read", privateProbe: { status: "found" } });
    expect(page()?.repoSearch).toBeUndefined();
    expect(page()?.resolved?.repoRelayGroup.value).toEqual([service.url]);
    await expect.poll(() => page()?.resolved?.replaceableProgress.isUpToDate(service.url)).toBe(true);
    // This goes past the resolver and its probe, so the model itself has to keep its watching of
    // announcements to the private relays.
    running.push(eventStore.model(RepositoryModel, ada.pubkey, identifier).subscribe()); // as lists show it
    await timeToLookAround();
    expect(heardInPublic(identifier, announcement.id, theirs.id)).toEqual([]);

    await signIn(cleo, []);
    // Ben was the last to have it open, so for Cleo's key any outcome but loading turns into
    // closed. The hints of the address are dropped for the same reason, which keeps her key from
    // the service.
    await expect.poll(() => page()?.privateProbe.status).toBe("closed");
    await timeToLookAround();
    expect(page()?.resolved).toBeUndefined();
    expect(eventStore.hasEvent(announcement.id)).toBe(false);
    expect(heardInPublic(identifier, announcement.id)).toEqual([]);
    expect(service.relay.heard(cleo.pubkey)).toBe(false); // it would see that both accounts are one person's
  },
);

it("keeps nothing of what it finds after another account was chosen", async () => {
  const announcement = announce(ada, [service.url]);
  service.relay.stored.load([announcement]);
  service.relay.conduct.endOfStoredAfter = 500;
  await signIn(ben, [service.url]);
  const page = open(ada);
  // The account may change only once the question is out; otherwise Ben's run would end before
  // there was anything to overtake. The switch then unsubscribes it before it can keep its
  // finding.
  await expect.poll(() => service.relay.heard(identifier)).toBe(true);
  await signIn(cleo, []);
  await timeToLookAround();
  expect(page()?.resolved).toBeUndefined();
  expect(eventStore.hasEvent(announcement.id)).toBe(false);
  expect(isPrivateRelay(service.url)).toBe(false);
});

it("leaves the public repository alone that a stranger's private one names, or a stranger's service copies", async () => {
  const announcement = ada.sign({
    kind: 30617,
    created_at: 1000,
    tags: [
      ["d", identifier],
      ["relays", publicRelays[0]?.url ?? ""],
    ],
  });
  service.relay.stored.load([
    announcement,
    announce(cleo, [service.url], ["M", cleo.pubkey], ["m", ada.pubkey]),
  ]);
  // Ben isn't a member here, yet the service lets him read, so both announcements do reach the
  // page and have to be told apart by what they say.
  service.relay.conduct.admits = "any key";
  publicRelays[0]?.relay.stored.load([announcement]);
  await signIn(ben, []);
  const copy = open(ada, service.url);
  await expect.poll(() => copy()?.resolved?.repo.isPrivate).toBe(false);
  running.pop()?.unsubscribe();

  const trap = open(cleo, service.url);
  await expect.poll(() => trap()?.resolved?.repo.isPrivate).toBe(true);
  running.pop()?.unsubscribe();
  // Cleo's private repository names Ada as a maintainer, and that alone must not turn Ada's public
  // announcement of the same name into a private one.
  expect(isPrivateEvent(announcement)).toBe(false);
  const page = open(ada);
  await expect.poll(() => page()?.privateProbe.status).toBe("absent");
});

it("tells no service what another one said, and a stranger's that the address names nothing at all", async () => {
  const [other, strangers] = [await startRelay(), await startRelay()];
  // Both answer any key and present themselves as private services, so nothing but the asking
  // side's restraint keeps questions away from them.
  for (const { relay } of [other, strangers])
    Object.assign(relay.conduct, { admits: "any key", information: { supported_grasps: ["GRASP-08"] } });
  const issue = ada.sign({ kind: 1621, tags: [["a", `30617:${ada.pubkey}:${identifier}`]] });
  service.relay.stored.load([
    issue,
    announce(ada, [service.url], ["M", ada.pubkey], ["m", cleo.pubkey]),
    ada.sign({ kind: 30618, tags: [["d", identifier]] }),
  ]);
  await signIn(ben, [service.url, other.url]);
  // One link names an event by id, the other a repository's state by its coordinate. Both must end
  // at the service that holds them, not at the other listed one or at the stranger's.
  for (const wanted of [{ id: issue.id }, { kind: 30618, pubkey: ada.pubkey, identifier }]) {
    const link = findPlacesToAsk({ ...wanted, relays: [strangers.url] });
    expect(await firstValueFrom(link.pipe(filter((places) => places !== "undecided")))).toEqual([
      service.url,
    ]);
  }
  const page = open(ada, strangers.url);
  await expect.poll(() => page()?.resolved?.repo.isPrivate, { timeout: 5000 }).toBe(true);
  await timeToLookAround();
  // Cleo's key is known only from the announcement on the first service. Looking for her copy on
  // the other would pass on who belongs to the repository.
  expect(other.relay.heard(cleo.pubkey)).toBe(false);
  // The hints get their turn only if the person's own services don't hold the repository. Here one
  // does, so the stranger's relay gets not a single message.
  expect(strangers.relay.frames).toEqual([]);
  expect(isPrivateRelay(strangers.url)).toBe(false);
});

it("keeps apart whom a private copy names and who has a public repository of that name", async () => {
  const copy = announce(ben, [service.url], ["M", ada.pubkey], ["m", ben.pubkey], ["m", cleo.pubkey]);
  const publicOne = ada.sign({ kind: 30617, tags: [["d", identifier]] });
  service.relay.stored.load([copy]);
  await signIn(ben, [service.url]);
  await expect.poll(() => isPrivateRelay(service.url)).toBe(true);
  await lastValueFrom(resilientRequest(relayPool, [service.url], [{ kinds: [30617] }]));

  const showTheirs = ({ pubkey }: Person) =>
    running.push(eventStore.addressable({ kind: 30617, pubkey, identifier }).subscribe());
  // Neither has an announcement in reach yet, and the private copy names both, so a loader that
  // went looking for them would give the name away.
  showTheirs(ada);
  showTheirs(cleo);
  const reactions = [{ kinds: [7], "#a": [`30617:${ada.pubkey}:${identifier}`] }];
  running.push(resilientRequest(relayPool, [publicRelays[0]?.url ?? ""], reactions).subscribe());
  await timeToLookAround();
  expect(heardInPublic(identifier)).toEqual([]);

  // Ada's public repository appears only now, after the silence was checked. The page's probe then
  // finds that the service holds no copy of hers, and the public search may start.
  publicRelays[0]?.relay.stored.load([publicOne]);
  const page = open(ada);
  await expect.poll(() => page()?.resolved?.repo.isPrivate, { timeout: 5000 }).toBe(false);
  expect(isPrivateEvent(publicOne)).toBe(false);
});

it("asks for what a link leads to on the person's private relay alone, also while that one is down", async () => {
  const down = "ws://127.0.0.1:1";
  // Not awaited, so that the places are asked for while the list is still being signed and have to
  // stay undecided until it is there.
  const signingIn = signIn(ben, [down]);
  const wanted = { id: "1".repeat(64), relays: [publicRelays[0]?.url ?? "", down] };
  const places = lastValueFrom(
    findPlacesToAsk(wanted).pipe(takeWhile((found) => found === "undecided", true)),
  );
  await signingIn;
  expect(await places).toEqual([down]);
});

it("asks to log in, and tells nobody which repository was meant", async () => {
  const page = open(ada, service.url);
  await expect
    .poll(() => page()?.privateProbe)
    .toEqual({
      status: "unavailable",
      error: "Log in to open a repository on a private Git service.",
    });
  // Even a passing demand through the store must not get out: unavailable is no decision, so the
  // open page still holds the coordinate back.
  eventStore.addressable({ kind: 30617, pubkey: ada.pubkey, identifier }).subscribe().unsubscribe();
  await timeToLookAround();
  expect(heardInPublic(identifier)).toEqual([]);
});

it("names no repository in public while a service in its address doesn't tell what it is", async () => {
  const branches = { kind: 30618, pubkey: ada.pubkey, identifier, relays: ["ws://127.0.0.1:1"] };
  const link = findPlacesToAsk(branches).pipe(filter((places) => places !== "undecided"));
  expect(await firstValueFrom(link)).toEqual([]);
  const page = open(ada, "ws://127.0.0.1:1");
  // The probe says absent but in doubt, because the hint didn't tell what it is. The hold then
  // ends as doubtful rather than clear, and the name stays out of public questions.
  await expect.poll(() => page()?.privateProbe.status).toBe("absent");
  await timeToLookAround();
  expect(heardInPublic(identifier)).toEqual([]);
  publicRelays[0]?.relay.publish(ada.sign({ kind: 30617, tags: [["d", identifier]] }));
  await expect.poll(() => page()?.resolved?.repo.isPrivate).toBe(false);
});

it("finds the branches of a public repository though a service in the link doesn't answer", async () => {
  publicRelays[0]?.relay.publish(ada.sign({ kind: 30617, tags: [["d", identifier]] }));
  const branches = { kind: 30618, pubkey: ada.pubkey, identifier, relays: ["ws://127.0.0.1:1"] };
  const places = findPlacesToAsk(branches).pipe(filter((found) => found !== "undecided"));
  expect(await firstValueFrom(places)).toBe("anywhere");
  // The repository was recognised as public all the same, so it was found by a question that
  // didn't contain its name.
  expect(heardInPublic(identifier)).toEqual([]);
});

it("says so to whom the service has removed", async () => {
  await signIn(ben, [service.url]);
  // Ben's list still leads to the service, which now turns him away. The error thrown by the relay
  // query reaches the page as the probe's message.
  service.relay.conduct.admits = new Set([ada.pubkey]);
  const page = open(ada);
  await expect
    .poll(() => page()?.privateProbe, { timeout: 5000 })
    .toMatchObject({ error: expect.stringContaining("no member of it any more") });
});

it("searches in public only after every private service has said that it doesn't have the repository", async () => {
  await signIn(ben, [service.url]);
  service.relay.conduct.refuseRequest = () => "error: too busy";
  const page = open(ada);
  await expect.poll(() => page()?.privateProbe.status, { timeout: 5000 }).toBe("unavailable");
  expect(page()?.privateProbe).toMatchObject({
    error: `Private repository relay ${service.url} did not complete its response safely`,
  });
  expect(heardInPublic(identifier)).toEqual([]);

  // The first page has to go before the service recovers, so that the second starts with a probe
  // of its own.
  running.pop()?.unsubscribe();
  service.relay.conduct.refuseRequest = undefined;
  const again = open(ada);
  await expect.poll(() => again()?.privateProbe.status, { timeout: 5000 }).toBe("absent");
  // One entry for each of the two public relays: once the service has answered that it holds
  // nothing, both are asked.
  await expect.poll(() => heardInPublic(identifier)).toEqual([identifier, identifier]);
});

it.each([
  ["no relay has told in time", 0],
  ["a relay of theirs has not told in time", 1],
])("names no repository in public while %s whether the person keeps private ones", async (_, told) => {
  const secret = announce(ada, [service.url], ["M", ada.pubkey]);
  const openCopies = [ada, ben].map((owner) =>
    owner.sign({
      kind: 30617,
      tags: [
        ["d", `open-${identifier}`],
        ["M", ada.pubkey],
        ["m", ben.pubkey],
      ],
    }),
  );
  service.relay.stored.load([secret]);
  publicRelays[0]?.relay.stored.load(openCopies);
  // A person for each run, so that the list stored at the end of one doesn't answer the question
  // for the other.
  const someone = person(`reader-${told}`);
  service.relay.conduct.admits = "any key";
  const relays = publicRelays.map(({ url }) => url);
  lookupRelaysSetting.next(relays);
  const progress = new RelayProgress(relays);
  running.push(new Subscription(ownListsProgress.activate(someone.pubkey, progress)));
  const account = PrivateKeyAccount.fromKey(someone.secretKey);
  accounts.addAccount(account);
  accounts.setActive(account);
  endSession = startPrivateGitRelayListSession(account, []);
  const page = open(ada);
  // With 0 both relays stay silent; with 1 the first has told everything and the second is silent.
  // Either way a list of private relays may still exist unseen.
  relays.forEach((relay, i) => {
    if (i < told) progress.tellsAll(relay);
    else progress.fails(relay, { state: "silent" });
  });
  await timeToLookAround();
  expect(heardInPublic(identifier)).toEqual([]);

  const secretName = identifier;
  identifier = `open-${identifier}`;
  const openPage = open(ada);
  await expect
    .poll(() => openPage()?.resolved?.repo.confirmedMaintainers, { timeout: 5000 })
    .toEqual([ada.pubkey, ben.pubkey]);
  await expect.poll(() => openPage()?.announcements, { timeout: 5000 }).toBe("read");

  // The list turns up late, and the page opened at the start must become private without being
  // opened again.
  eventStore.add(await signPrivateGitRelayList(someone.pubkey, account, [service.url], 0));
  await expect.poll(() => page()?.resolved?.repo.isPrivate, { timeout: 5000 }).toBe(true);
  await timeToLookAround();
  // The public name is the secret one with "open-" before it, so the bare word would match it too.
  // A quotation mark or colon in front singles out the secret one.
  expect(heardInPublic(`"${secretName}"`, `:${secretName}`)).toEqual([]);
});

it("trusts no relay just because somebody's announcement calls itself private", async () => {
  const [big] = publicRelays;
  if (!big) throw new Error("No public relay");
  // The announcement carries the private tag, but its only relay is an ordinary one that never
  // said it was a private service, so there is no relay left to read from.
  big.relay.stored.load([announce(cleo, [big.url], ["M", cleo.pubkey])]);
  await signIn(ben, []);
  const page = open(cleo);
  await expect
    .poll(() => page()?.privateProbe, { timeout: 5000 })
    .toEqual({
      status: "unavailable",
      error: "The private repository has no admitted repository relay.",
    });
  expect(isPrivateRelay(big.url)).toBe(false);
});

it("looks for no file of a private repository in public, whatever somebody types behind its name", async () => {
  service.relay.stored.load([announce(ada, [service.url])]);
  await signIn(ben, [service.url]);
  const repository = identifier;
  // The announcement above was signed with the plain name. Only the page gets the longer one, as
  // if a path had been typed behind the repository.
  identifier = `${repository}/blob/main/plans.md`;
  const page = open(ada);
  await expect
    .poll(() => page()?.privateProbe)
    .toEqual({ status: "unavailable", error: "This address leads to nothing in a private repository." });
  // Searching for the plain name also catches questions that carry the longer one, since that
  // begins with it.
  expect(heardInPublic(repository)).toEqual([]);
});
