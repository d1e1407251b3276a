/*
 * Runs the resolver against relays started by the tests, with an in-memory IndexedDB that has to
 * be installed before the modules below are loaded. A test signs events, puts them on relays or
 * into the local cache, opens a page with open() and polls until the latest resolution says what
 * is expected. The event store, the settings and the cache outlive a single test, so each one
 * works with a repository name of its own. Subscriptions gather in running and are closed after
 * each test.
 */
import "fake-indexeddb/auto";
import type { Subscription } from "rxjs";
import { afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { secretStorage } from "@/device/secret-storage";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { accounts } from "@/identity/accounts/accounts";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { eventStore } from "@/nostr/event-store";
import { startLoadingMissingEvents } from "@/nostr/loaders/event-loaders";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import type { RepositoryResolution, ResolvedRepository } from "./repository-resolution";
import { type RepositoryAddress, resolveRepository } from "./repository-resolver";
import { type RepositoryStateAnswer, watchRepositoryStates } from "./repository-states";

const [ada, ben, cleo, dan] = [person("ada"), person("ben"), person("cleo"), person("dan")];
const coordinate = (owner: Person, identifier: string) => `30617:${owner.pubkey}:${identifier}`;

let running: Subscription[] = [];
let index: TestRelay;
/**
 * Counts up through all tests: the same people sign in each of them, and only the name keeps one
 * test's repository apart from another's in the shared store.
 */
let serial = 0;
let identifier: string;

beforeAll(() => restoreAndPersistAccounts(accounts, secretStorage));
beforeEach(async () => {
  identifier = `garden-${serial++}`;
  index = await startRelay();
  // The fresh index is the only relay set up at first; a test that needs lookup or fallback relays
  // sets them before it opens the page.
  gitIndexRelaysSetting.next([index.url]);
  lookupRelaysSetting.next([]);
  extraRelaysSetting.next([]);
  startLoadingMissingEvents();
});
afterEach(() => {
  for (const subscription of running) subscription.unsubscribe();
  running = [];
});

/**
 * An announcement is replaceable, so a later version from the same owner needs a higher time than
 * the default 1000 to take effect.
 */
function announce(owner: Person, relays: string[], roles: string[][], created_at = 1000) {
  return owner.sign({ kind: 30617, created_at, tags: [["d", identifier], ["relays", ...relays], ...roles] });
}

/** Opens the page of a repository; `now()` is what it knows. */
function open(owner: Person, address: Partial<RepositoryAddress> = {}) {
  let latest: RepositoryResolution | undefined;
  const { pubkey } = owner;
  running.push(
    resolveRepository({ pubkey, identifier, relayHints: [], nip05Relays: [], ...address }).subscribe(
      (resolution) => {
        latest = resolution;
      },
    ),
  );
  // These are functions because each change brings a new resolution; a value taken once would stay
  // as it was.
  return {
    now: () => latest,
    resolved: () => latest?.resolved,
    repo: () => latest?.resolved?.repo,
  };
}

/**
 * Needs a resolved repository and takes its maintainers as they are at this moment: whoever is
 * confirmed later isn't watched by this subscription.
 */
function statesOf(resolved: ResolvedRepository | undefined) {
  if (!resolved) throw new Error("The repository isn't there yet");
  let latest: RepositoryStateAnswer | undefined;
  const { identifier, confirmedMaintainers } = resolved.repo;
  const source = { ...resolved, identifier, maintainers: confirmedMaintainers };
  running.push(
    watchRepositoryStates(source).subscribe((answer) => {
      latest = answer;
    }),
  );
  return () => latest;
}

it("joins the announcements of all maintainers, wherever each of them is, and keeps them current", async () => {
  const [first, second] = [await startRelay(), await startRelay()];
  // Ben names himself and the same lead as Ada does. It takes both sides to make him a confirmed
  // maintainer.
  const accepted = announce(
    ben,
    [second.url],
    [
      ["M", ada.pubkey],
      ["m", ben.pubkey],
    ],
  );
  // Ben's acceptance is on this relay alone, while the index has just Ada's announcement. The
  // relay also serves Ben's relay list, so being set as the lookup relay makes it possible to get
  // from his key to his acceptance.
  second.relay.stored.load([accepted, ben.sign({ kind: 10002, tags: [["r", second.url]] })]);
  index.relay.stored.load([
    announce(
      ada,
      [first.url],
      [
        ["M", ada.pubkey],
        ["m", ben.pubkey],
      ],
    ),
  ]);
  lookupRelaysSetting.next([second.url]);

  const page = open(ada);
  await expect.poll(() => page.repo()?.confirmedMaintainers).toEqual([ada.pubkey, ben.pubkey]);
  expect(page.repo()?.relays).toEqual([first.url, second.url]);
  await expect.poll(() => page.now()?.announcements).toBe("read");
  // The search belongs to a repository that isn't known yet and is dropped once there is one.
  expect(page.now()?.repoSearch).toBeUndefined();
  // A relay of the repository isn't asked a second time as one where its people write.
  expect(page.resolved()?.repoRelayGroup.value).toEqual([first.url, second.url]);
  expect(page.resolved()?.extraRelaysForMaintainerMailboxCoverage.value).toEqual([]);
  // That of a large repository has a hundred kilobytes: nobody is asked for it again when Ben turns out to be one.
  const asksForStates = first
    .requests()
    .filter((filters) => filters.some(({ kinds }) => kinds?.includes(30618)));
  expect(asksForStates).toHaveLength(1);

  first.relay.publish(
    announce(
      ada,
      [first.url],
      [
        ["M", ada.pubkey],
        ["m", ben.pubkey],
        ["m", cleo.pubkey],
      ],
      2000,
    ),
  );
  // Ada's word alone makes Cleo invited. She counts as confirmed only after her own announcement
  // has come, which is published next.
  await expect.poll(() => page.repo()?.invitedMaintainers).toEqual([cleo.pubkey]);
  first.relay.publish(
    announce(
      cleo,
      [first.url],
      [
        ["M", ada.pubkey],
        ["m", cleo.pubkey],
      ],
    ),
  );
  await expect.poll(() => page.repo()?.confirmedMaintainers).toContain(cleo.pubkey);
});

it("tells the newest state, and which relay still serves an older one", async () => {
  const [ahead, behind] = [await startRelay(), await startRelay()];
  const state = (created_at: number, author = ada) =>
    author.sign({
      kind: 30618,
      created_at,
      tags: [
        ["d", identifier],
        ["refs/heads/main", "a".repeat(40)],
      ],
    });
  const [older, newer] = [state(100), state(200)];
  const relays = [ahead.url, behind.url];
  ahead.relay.stored.load([newer]);
  // Dan's state has the highest time, 300, but he is no maintainer: it may become neither the
  // newest state nor this relay's entry.
  behind.relay.stored.load([older, state(300, dan)]);
  index.relay.stored.load([announce(ada, relays, [["M", ada.pubkey]])]);

  const page = open(ada);
  await expect.poll(() => page.repo()?.confirmedMaintainers).toEqual([ada.pubkey]);
  const states = statesOf(page.resolved());
  await expect.poll(() => states()?.stateReading).toBe("read");
  expect(states()?.repoState?.event.id).toBe(newer.id);
  // Both sides are sorted, as the order of the map's entries needn't be that of the relays in the
  // announcement.
  expect([...(states()?.relayStateMap ?? [])].map(([url, { id }]) => [url, id]).sort()).toEqual(
    [
      [ahead.url, newer.id],
      [behind.url, older.id],
    ].sort(),
  );

  // The deletion names the event's id. Null is expected although the other relay still serves the
  // state of 100: the older state doesn't move up into the place of the deleted one.
  ahead.relay.publish(ada.sign({ kind: 5, tags: [["e", newer.id]] }));
  await expect.poll(() => states()?.repoState).toBe(null);
});

it("finds what another device signed in the same second as the known state", async () => {
  const signState = (commitId: string) => {
    const tags = [
      ["d", identifier],
      ["refs/heads/main", commitId],
    ];
    // Both states get the time 200 and differ only in the commit, so their times can't decide
    // between them.
    return ada.sign({ kind: 30618, created_at: 200, tags });
  };
  const [one, other] = [signState("a".repeat(40)), signState("b".repeat(40))];
  // Of two replaceable events with the same time, the one with the smaller id counts. The ids are
  // known only after signing, so the roles are given out here: the relay gets the winner, the
  // device the loser.
  const [counting, known] = one.id < other.id ? [one, other] : [other, one];
  const relay = await startRelay(counting);
  relay.relay.stored.load([announce(ada, [relay.url], [["M", ada.pubkey]])]);
  // The device starts with the state that loses. A request for states strictly newer than 200
  // would leave it there for good.
  await addEventsToLocalCache([known]);
  const page = open(ada, { relayHints: [relay.url] });
  await expect.poll(() => page.repo()?.confirmedMaintainers).toEqual([ada.pubkey]);
  const shown = statesOf(page.resolved());
  await expect.poll(() => shown()?.repoState?.event.id).toBe(counting.id);
});

it("has no relay send a large state that is known, until somebody is about to write", async () => {
  const relay = await startRelay();
  const refs = Array.from({ length: 60 }, (_, i) => [`refs/tags/v${i}`, "a".repeat(40)]);
  const tags = [["d", identifier], ...refs];
  const older = ada.sign({ kind: 30618, created_at: 100, tags });
  const state = ada.sign({ kind: 30618, created_at: 200, tags });
  // This relay has only the state of 100, so it has something to send that the device doesn't
  // know.
  const behind = await startRelay(older);
  relay.relay.stored.load([announce(ada, [relay.url, behind.url], [["M", ada.pubkey]]), state]);
  await addEventsToLocalCache([state]);
  // Counts the frames in which the relay sent the state. The sender is checked because a request
  // that mentions the id would contain the same text.
  const timesSent = () =>
    relay.relay.frames.filter(({ from, text }) => from === "relay" && text.includes(state.id)).length;

  const page = open(ada, { relayHints: [relay.url] });
  await expect.poll(() => page.repo()?.confirmedMaintainers).toEqual([ada.pubkey]);
  const states = statesOf(page.resolved());
  await expect.poll(() => states()?.stateReading).toBe("read");
  expect(states()?.repoState?.event.id).toBe(state.id);
  // The outdated state of the other relay is learned all the same, though the known one is never
  // transferred.
  expect(states()?.relayStateMap.get(behind.url)?.id).toBe(older.id);
  // This is checked after the reading is complete, since a zero before that would only mean that
  // no answer had come yet.
  expect(timesSent()).toBe(0);
  page.resolved()?.readAllStates();
  await expect.poll(timesSent).toBe(1);
});

it("doesn't restart what a write relies on until that is done", async () => {
  const relay = await startRelay();
  relay.relay.stored.load([announce(ada, [relay.url], [["M", ada.pubkey]])]);
  const page = open(ada, { relayHints: [relay.url] });
  await expect.poll(() => page.resolved()?.replaceableProgress.isUpToDate(relay.url)).toBe(true);
  // Kept to compare by identity further down: a restart would put another object in its place.
  const progress = page.resolved()?.replaceableProgress;
  const release = page.resolved()?.replaceableWriteWindow.hold();

  // Both announcements arrive while the window is held. Ben becomes a maintainer on the page, but
  // the requests a write relies on must not change yet.
  relay.relay.publish(
    announce(
      ada,
      [relay.url],
      [
        ["M", ada.pubkey],
        ["m", ben.pubkey],
      ],
      2000,
    ),
  );
  relay.relay.publish(
    announce(
      ben,
      [relay.url],
      [
        ["M", ada.pubkey],
        ["m", ben.pubkey],
      ],
    ),
  );
  await expect.poll(() => page.repo()?.confirmedMaintainers).toContain(ben.pubkey);
  // An explicit restart is ignored too while the window is held, so the progress is still the very
  // same object.
  page.resolved()?.restartReplaceables("base");
  expect(page.resolved()?.replaceableProgress).toBe(progress);
  // Looks for a request for states, kind 30618, that has Ben among its authors; such a request
  // shows that the reading was restarted with him.
  const heardOfBen = () =>
    relay
      .requests()
      .some((filters) => filters.some((f) => f.kinds?.[0] === 30618 && f.authors?.includes(ben.pubkey)));
  expect(heardOfBen()).toBe(false);

  release?.();
  // Releasing a second time must do no harm: the postponed restart still follows and asks for
  // Ben's states.
  release?.();
  await expect.poll(heardOfBen).toBe(true);
  // The progress from before the restart stops vouching for the relay, so a writer who kept the
  // old object isn't told that all is read.
  expect(progress?.isUpToDate(relay.url)).toBe(false);
});

it("opens what the device remembers at once, without a search", async () => {
  // No relay has this announcement, so whatever the page shows can only come from the cache.
  // Without a name tag the identifier serves as the name.
  await addEventsToLocalCache([announce(ada, [], [["M", ada.pubkey]])]);
  const page = open(ada);
  await expect.poll(() => page.repo()?.name).toBe(identifier);
  expect(page.now()?.repoSearch).toBeUndefined();
});

it("hears that somebody was removed behind a crowd of repositories of the same name", async () => {
  const relay = await startRelay();
  const lead = ["M", ada.pubkey];
  const ofBen = announce(ben, [relay.url], [lead, ["m", ben.pubkey]]);
  // From the cache alone Ben is still confirmed: Ada's version of 1000 names him and his own
  // accepts.
  await addEventsToLocalCache([announce(ada, [relay.url], [lead, ["m", ben.pubkey]]), ofBen]);
  // Ada's version of 2000 ends Ben's role. The five namesakes are dated 3000 and fill a page of
  // five, newest first, so a request by name alone would not get as far as her change.
  relay.relay.stored.load([
    announce(ada, [relay.url], [lead, ["m", ben.pubkey, "0", "2000"]], 2000),
    ...Array.from({ length: 5 }, (_, i) => announce(person(`namesake ${i}`), [], [], 3000)),
  ]);
  relay.relay.conduct.maxPage = 5;
  const page = open(ada);
  await expect.poll(() => page.repo()?.confirmedMaintainers).toEqual([ada.pubkey]);
});

it("says that a repository was deleted, also when a relay goes on serving it", async () => {
  const announcement = announce(ada, [index.url], [["M", ada.pubkey]]);
  index.relay.stored.load([announcement]);
  index.relay.stored.keepDeleted = true;
  const first = open(ada);
  await expect.poll(() => first.repo()?.coordinateStatus).toBe("active");
  // This deletion names the address and not an event id, so it covers the repository and not just
  // one version of its announcement.
  index.relay.publish(ada.sign({ kind: 5, tags: [["a", coordinate(ada, identifier)]] }));
  await expect.poll(() => first.repo()?.coordinateStatus).toBe("deleted");

  running.pop()?.unsubscribe();
  eventStore.models.clear(); // as after a reload, when only the deletion is remembered
  const again = open(ada);
  // A deleted repository gives no repo here, so the search runs again; its deleted flag tells this
  // case from one where nothing was ever announced.
  await expect.poll(() => again.now()?.repoSearch).toMatchObject({ deleted: true, found: false });
  expect(again.repo()).toBeUndefined();
});

it("gives up on a repository that nobody knows, after the fallback relays had their turn", async () => {
  const fallback = await startRelay();
  extraRelaysSetting.next([fallback.url]);
  const page = open(ada);
  // The fallback relays are asked after the others, which can take longer than the one second that
  // a poll waits by default.
  await expect.poll(() => page.now()?.repoSearch?.reading, { timeout: 5000 }).toBe("read");
  await expect.poll(() => page.now()?.announcements).toBe("read");
  // Without this check the test would also pass if the fallback relay had never been asked.
  expect(fallback.relay.heard(identifier)).toBe(true);
  expect(page.resolved()).toBeUndefined();

  fallback.relay.publish(announce(ada, [], [["M", ada.pubkey]]));
  // The search is over by now. Retrying starts it again on the page that is still open.
  page.now()?.repoSearch?.retry();
  await expect.poll(() => page.repo()?.name).toBe(identifier);
});

it("connects nobody to the relays of people whom a removed member names", async () => {
  const strangers = Array.from({ length: 40 }, (_, i) => person(`stranger ${i}`));
  // Nothing has to answer at these addresses: the test only looks at which of them get into the
  // group.
  const relaysOf = (owner: Person) =>
    owner.sign({ kind: 10002, tags: [["r", `ws://127.0.0.1:1/${owner.name.replace(" ", "-")}`]] });
  // Dan is named by Ada and hasn't accepted; Cleo's role ended at 200. Her announcement names
  // forty strangers, and the index has a relay list for each of them.
  index.relay.stored.load([
    announce(
      ada,
      [index.url],
      [
        ["M", ada.pubkey],
        ["m", dan.pubkey],
        ["m", cleo.pubkey, "100", "200"],
      ],
    ),
    announce(
      cleo,
      [],
      strangers.map(({ pubkey }) => ["m", pubkey]),
    ),
    ...[ada, dan, cleo, ...strangers].map(relaysOf),
  ]);
  lookupRelaysSetting.next([index.url]);
  const page = open(ada);
  const furtherRelays = () => page.resolved()?.extraRelaysForMaintainerMailboxCoverage.value;
  // Two are expected, Ada's and Dan's. If Cleo and those she names were followed too, there could
  // be up to 43.
  await expect.poll(furtherRelays).toHaveLength(2);
  await new Promise((resolve) => setTimeout(resolve, 1000)); // what the strangers read would have come by now
  expect(furtherRelays()?.toSorted()).toEqual(["ws://127.0.0.1:1/ada", "ws://127.0.0.1:1/dan"]);
});
