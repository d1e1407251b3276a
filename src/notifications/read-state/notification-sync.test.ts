/*
 * Runs the synchronisation of notification marks against three relays started for each test, with
 * several windows and devices of one person in a single process. Windows of one profile share
 * storage, secrets and turns; windows of different profiles can meet through the relays only. A
 * test queues changes, moves the fake clock past the delay before publishing, and waits until the
 * windows show the expected marks. What the relays were sent is counted as well, so that needless
 * versions are noticed. The last test does all this at random and asks for agreement in the end.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { PrivateKeySigner } from "applesauce-signers";
import { BehaviorSubject, defaultIfEmpty, firstValueFrom, Subject } from "rxjs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { InOrder } from "@/lib/in-order";
import { unixNow } from "@/lib/newest-first";
import { seededRandom } from "@/lib/seeded-random";
import { startPool, startRelay, type TestRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { type TimeOf, withAllMarked, withMarks, withoutMarks } from "./marks";
import { NotificationSync } from "./notification-sync";
import {
  DEFAULT_NOTIFICATION_READ_STATE,
  isNotificationArchived,
  isNotificationRead,
  type NotificationReadState,
  withChangedMarks,
} from "./read-state";
import type { SyncDevice } from "./sync-device";

const ada = person("ada");
/**
 * The number is both the id in hex and the seconds after a fixed time: event(10) has an id ending
 * in "0a" and the time 1_700_000_010. A higher number is therefore a newer event.
 */
const event = (n: number) => ({ id: n.toString(16).padStart(64, "0"), created_at: 1_700_000_000 + n });

vi.stubGlobal("window", new EventTarget());

let relays: TestRelay[] = [];
/**
 * Filled by openWindow, so that a test which fails halfway still has its windows stopped.
 */
const cleanUps: (() => unknown)[] = [];

beforeEach(async () => {
  // The fake clock also moves along with real time, so short pauses end by themselves. What isn't
  // listed stays real, such as setImmediate, on which the random test relies.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true });
  // These settings outlive a test, so they are emptied to keep other relays out.
  for (const setting of [extraRelaysSetting, lookupRelaysSetting]) setting.next([]);
  relays = [await startRelay(), await startRelay(), await startRelay()];
});
afterEach(() => {
  // splice empties the list as it hands it over, so no window is cleaned up again after the next
  // test.
  for (const cleanUp of cleanUps.splice(0)) cleanUp();
  vi.useRealTimers();
});

/** What the windows of one device share. */
class Profile {
  /**
   * The storage with every write in it at once. A new window starts from a copy of this, as after
   * a reload.
   */
  readonly texts = new Map<string, string>();
  readonly secrets = new Map<string, string>();
  readonly windows: { texts: Map<string, string>; changes$: Subject<string> }[] = [];
  readonly turns = new InOrder();
  /**
   * Makes setItem throw; removing still works.
   */
  isFull = false;

  /** The storage as one window sees it: what others write reaches it a little later, even after a lock that they held. */
  openWindow(): Pick<SyncDevice, "storage" | "changesOfOtherWindows$"> {
    const { windows } = this;
    // A copy, because this window must not see what others write before the delay is over.
    const own = { texts: new Map(this.texts), changes$: new Subject<string>() };
    const { texts } = own;
    windows.push(own);
    const write = (key: string, put: (all: Map<string, string>) => void) => {
      // The profile and the writing window have the change at once, the other windows 50 ms later.
      for (const all of [this.texts, texts]) put(all);
      for (const other of windows) {
        if (other === own) continue;
        setTimeout(() => {
          // The text is put in place before the news goes out, so whoever reacts to it reads the
          // new value.
          put(other.texts);
          other.changes$.next(key);
        }, 50);
      }
    };
    const storage: Storage = {
      get length() {
        return texts.size;
      },
      key: (i) => [...texts.keys()][i] ?? null,
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => {
        // Thrown before anything is written, so neither copy changes.
        if (this.isFull) throw new Error("QuotaExceededError");
        write(key, (all) => all.set(key, text));
      },
      removeItem: (key) => write(key, (all) => all.delete(key)),
      clear: () => texts.clear(),
    };
    return { storage, changesOfOtherWindows$: own.changes$ };
  }
}

interface Window {
  sync: NotificationSync;
  state$: BehaviorSubject<NotificationReadState>;
  /** How often the person's own signer was asked to open something. */
  decryptions: () => number;
  device: SyncDevice;
}

/**
 * Reads the number back out of the id, so the time of an event is known without any store.
 */
const timeOfEvent = (id: string) => event(Number.parseInt(id, 16)).created_at;

/**
 * Opens a window of the given profile or, without one, of another device. All belong to the same
 * person, and each has its own store, pool and signer, so nothing passes between them unnoticed.
 */
function openWindow(
  profile = new Profile(),
  changed: Partial<SyncDevice> = {},
  timeOf: TimeOf = timeOfEvent,
): Window {
  const store = new EventStore();
  // The relay list is put straight into the store, so the relays to write to are known from the
  // start. Tags without a marker stand for both reading and writing.
  store.add(ada.sign({ kind: 10002, tags: relays.map(({ url }) => ["r", url]) }));
  const pool = startPool();
  const signer = new PrivateKeySigner(ada.secretKey);
  const decrypt = vi.spyOn(signer.nip44, "decrypt");
  let isOpen = true;
  // Sends again every 100 ms until the relay answers, be it with yes or no. A broken connection or
  // a stream that ends empty counts as no answer.
  async function send(url: string, published: NostrEvent) {
    while (isOpen) {
      const answer = firstValueFrom(pool.relay(url).event(published).pipe(defaultIfEmpty(undefined)));
      if ((await answer.catch(() => undefined))?.ok !== undefined) return;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }
  const device: SyncDevice = {
    ...profile.openWindow(),
    store,
    pool,
    inOrderAcrossWindows: (key, work) => profile.turns.run(key, work),
    secrets: {
      // Shared by the profile, so a second window finds the key there and needn't ask the signer.
      read: async (key) => profile.secrets.get(key) ?? null,
      write: async (key, text) => void profile.secrets.set(key, text),
      remove: async (key) => void profile.secrets.delete(key),
      watch: () => () => {},
    },
    activeSignerFor: () => signer,
    // An empty cache: what a window knows comes from the relays, the storage or its own store.
    readCache: async () => [],
    // Resolves before any relay has answered; sending goes on in the background.
    publish: async (published) => {
      for (const { url } of relays) void send(url, published);
    },
    ...changed,
  };
  const state$ = new BehaviorSubject<NotificationReadState>({ ...DEFAULT_NOTIFICATION_READ_STATE });
  const knowledge = {
    timeOf,
    // Leaves the state as it is, so single ids stay visible to the tests.
    compact: (state: NotificationReadState) => state,
  };
  const sync = new NotificationSync(ada.pubkey, state$, knowledge, device);
  cleanUps.push(() => {
    // Ends the sending loops too. A test that calls stop itself ends the synchronisation, but what
    // was already handed to send keeps trying until here.
    isOpen = false;
    sync.stop();
  });
  return { sync, state$, decryptions: () => decrypt.mock.calls.length, device };
}

const read = (n: number) => (state: NotificationReadState) =>
  withChangedMarks(state, (marks) => withMarks(marks, [event(n)]));
/**
 * Covers 1 and 2 by time and 3 to 5 one by one, so 6 stays unread.
 */
const readAll = (state: NotificationReadState) =>
  withChangedMarks(state, (marks) => withAllMarked(marks, event(2).created_at, [3, 4, 5].map(event)));
const unread = (n: number) => (state: NotificationReadState) =>
  withChangedMarks(state, (marks) => withoutMarks(marks, [event(n)]));
/**
 * The read marks are handed back untouched; the second function changes the archive marks.
 */
const archive = (n: number) => (state: NotificationReadState) =>
  withChangedMarks(
    state,
    (marks) => marks,
    (marks) => withMarks(marks, [event(n)]),
  );

/**
 * Asks about events rather than comparing states, so a mark by time and a mark by id count alike.
 */
function readEvents({ state$: { value } }: Window): number[] {
  const ids = new Set(value.ri);
  return [1, 2, 3, 4, 5, 6].filter((n) => isNotificationRead(event(n), value, ids));
}
function archivedEvents({ state$: { value } }: Window): number[] {
  const ids = new Set(value.ai);
  return [1, 2, 3, 4, 5, 6].filter((n) => isNotificationArchived(event(n), value, ids));
}

const patience = { timeout: 8000, interval: 20 };
/**
 * The message says this only when nothing is queued; with queued changes the status is "ready" as
 * well, but the text differs.
 */
const isReady = ({ sync }: Window) =>
  vi.waitFor(() => expect(sync.state$.value.message).toMatch(/up to date/), patience);

/** How many keys, or versions of the state, a relay was sent. */
const sentTo = ({ relay }: TestRelay, what: "nsec" | "state") =>
  new Set(
    relay.frames.flatMap(({ from, text }) => {
      // Collects ids in a set, so an event sent again after a lost connection counts once.
      const [verb, published] = JSON.parse(text);
      return from === "client" &&
        verb === "EVENT" &&
        JSON.stringify(published).includes(`git-notifications-${what}`)
        ? published.id
        : [];
    }),
  ).size;

it("publishes quick changes once, some seconds after the last, and asks the signer of another device once", async () => {
  const profile = new Profile();
  const [phone, desktop] = [openWindow(), openWindow(profile)];
  await Promise.all([phone, desktop].map(isReady));
  for (const n of [1, 2, 3]) phone.sync.enqueue(read(n));
  expect(readEvents(phone)).toEqual([1, 2, 3]);
  expect(phone.sync.state$.value.pendingChanges).toBe(true);
  // Nothing is awaited since the changes were made, so exactly 4 seconds have passed here, and 5
  // after the next step.
  vi.advanceTimersByTime(4000);
  expect(relays.map((relay) => sentTo(relay, "state"))).toEqual([0, 0, 0]);
  vi.advanceTimersByTime(1000);
  await vi.waitFor(() => expect(readEvents(desktop)).toEqual([1, 2, 3]), patience);
  await isReady(phone);
  expect(relays.map((relay) => sentTo(relay, "state"))).toEqual([1, 1, 1]);
  const reloaded = openWindow(profile);
  await vi.waitFor(() => expect(readEvents(reloaded)).toEqual([1, 2, 3]), patience);
  // The phone made the key itself, the desktop had to have the envelope opened once, and the
  // reloaded window found the key in the profile's secrets.
  expect([phone, desktop, reloaded].map(({ decryptions }) => decryptions())).toEqual([0, 1, 0]);
});

it("shows a change in all windows at once, and publishes it from one of them", async () => {
  const profile = new Profile();
  // As a tuple, so that both entries are known to exist.
  const windows = [openWindow(profile), openWindow(profile)] as const;
  await Promise.all(windows.map(isReady));
  windows[0].sync.enqueue(read(1));
  windows[1].sync.enqueue(archive(2));
  for (const window of windows) {
    await vi.waitFor(
      () => expect([readEvents(window), archivedEvents(window)]).toEqual([[1], [2]]),
      patience,
    );
  }
  vi.advanceTimersByTime(5000);
  for (const window of windows) {
    await vi.waitFor(() => expect(window.sync.state$.value.pendingChanges).toBe(false), patience);
    await isReady(window);
  }
  const sent = () => relays.map((relay) => [sentTo(relay, "nsec"), sentTo(relay, "state")]);
  const once = relays.map(() => [1, 1]);
  await vi.waitFor(() => expect(sent()).toEqual(once), patience);
  // Time enough for the other window to publish the same changes again, if it were going to.
  vi.advanceTimersByTime(6000);
  await Promise.all(windows.map(isReady));
  expect(sent()).toEqual(once);
  // Once published, the queue must be gone from the storage, or a later window would take it up
  // again.
  expect([...profile.texts.keys()].filter((key) => key.includes("pending"))).toEqual([]);
});

it("publishes what another window changed only if that one is closed", async () => {
  const profile = new Profile();
  const windows = [openWindow(profile), openWindow(profile)] as const;
  await Promise.all(windows.map(isReady));
  const sent = () => relays.map((relay) => sentTo(relay, "state"));
  for (const n of [1, 2]) {
    windows[0].sync.enqueue(read(n));
    await vi.waitFor(() => expect(readEvents(windows[1])).toContain(n), patience);
    vi.advanceTimersByTime(5000);
    // One more version for each change: [1, 1, 1] after the first and [2, 2, 2] after the second,
    // although both windows know of it.
    await vi.waitFor(() => expect(sent()).toEqual([n, n, n]), patience);
    await Promise.all(windows.map(isReady));
  }
  windows[0].sync.enqueue(read(3));
  await vi.waitFor(() => expect(readEvents(windows[1])).toContain(3), patience);
  expect(sent()).toEqual([2, 2, 2]);
  // Closed before its 5 seconds are over, so the change is left to the other window, which gets 8
  // seconds for it.
  windows[0].sync.stop();
  vi.advanceTimersByTime(8000);
  await vi.waitFor(() => expect(sent()).toEqual([3, 3, 3]), patience);
});

it("keeps what two devices do when neither has heard of the other", async () => {
  const [phone, desktop] = [openWindow(), openWindow()];
  phone.sync.enqueue(read(1));
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(readEvents(desktop)).toEqual([1]), patience);
  await Promise.all([phone, desktop].map(isReady));
  // Both changes are made before either device can hear of the other's, so two versions are signed
  // on the same basis and have to be joined.
  phone.sync.enqueue(archive(2));
  desktop.sync.enqueue(unread(1));
  vi.advanceTimersByTime(5000);
  const agree = () => {
    for (const window of [phone, desktop])
      expect([readEvents(window), archivedEvents(window)]).toEqual([[], [2]]);
  };
  await vi.waitFor(() => {
    // Joining may take another round of publishing, each with its delay, so the clock is moved on
    // with every attempt.
    vi.advanceTimersByTime(500);
    agree();
  }, patience);
});

it("brings back an earlier version on all devices, with what was marked since on another", async () => {
  const [phone, desktop] = [openWindow(), openWindow()];
  // Taken before anything is marked, so going back to it makes 1 and 2 unread again.
  const earlier = phone.state$.value;
  for (const n of [1, 2]) phone.sync.enqueue(read(n));
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(readEvents(desktop)).toEqual([1, 2]), patience);
  await Promise.all([phone, desktop].map(isReady));
  phone.sync.enqueue(() => earlier, true);
  // Less than the delay before publishing, so 3 is marked on the desktop while the return to the
  // earlier state is still queued on the phone.
  vi.advanceTimersByTime(3000);
  desktop.sync.enqueue(read(3));
  await vi.waitFor(() => {
    vi.advanceTimersByTime(500);
    for (const window of [phone, desktop]) expect(readEvents(window)).toEqual([3]);
  }, patience);
});

it("keeps thousands of changes that can't be published in little room", () => {
  const profile = new Profile();
  const { sync, state$ } = openWindow(profile);
  // The loop awaits nothing, so no change can be published meanwhile and all 250 stay queued.
  for (let n = 1; n <= 250; n++) sync.enqueue(read(n));
  expect([...profile.texts.keys()].filter((key) => key.includes("pending")).length).toBeLessThan(100);
  const later = openWindow(profile);
  // Sorted, because only the set of ids has to survive, not their order.
  expect(later.state$.value.ri.toSorted()).toEqual(state$.value.ri.toSorted());
});

it("publishes although the clock was set back", async () => {
  const phone = openWindow();
  phone.sync.enqueue(read(1));
  // Ten minutes back, with a change already queued: its delay must not last until the clock has
  // caught up.
  vi.setSystemTime(Date.now() - 600_000);
  await vi.waitFor(() => {
    vi.advanceTimersByTime(1000);
    expect(phone.sync.state$.value.message).toMatch(/up to date/);
    expect(phone.sync.state$.value.pendingChanges).toBe(false);
  }, patience);
});

it.each([4, 9])("loses nothing to a device whose clock is %i days behind", async (daysBehind) => {
  const behindMs = daysBehind * 86_400_000;
  // event adds its number to a fixed start, so the start is subtracted first: daysAgo(2) is dated
  // exactly two days before now.
  const daysAgo = (days: number) => event(unixNow() - days * 86_400 - event(0).created_at);
  const [old, recent, open] = [daysAgo(30), daysAgo(4), daysAgo(2)];
  const isRead = ({ state$: { value } }: Window, dated: typeof old) =>
    isNotificationRead(dated, value, new Set(value.ri));
  const mark =
    (until: number, ...events: (typeof old)[]) =>
    (state: NotificationReadState) =>
      withChangedMarks(state, (marks) => withAllMarked(marks, until, events));
  const laptop = openWindow();
  // Everything up to three days ago, which covers the events of 30 and 4 days ago but not the one
  // of 2 days ago.
  laptop.sync.enqueue(mark(daysAgo(3).created_at));
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(relays.map((relay) => sentTo(relay, "state"))).toEqual([1, 1, 1]), patience);
  // From here on only the relays can tell what the laptop did.
  laptop.sync.stop();

  // For a clock 4 days behind, the laptop's mark of three days ago lies one day in the future; for
  // 9 days, six.
  vi.setSystemTime(Date.now() - behindMs);
  const phone = openWindow();
  await vi.waitFor(() => expect(isRead(phone, old)).toBe(true), patience);
  // At 9 days behind, this event is dated five days ahead of the phone's clock, so only the tablet
  // is asked about it.
  if (daysBehind === 4) expect(isRead(phone, recent)).toBe(true);
  phone.sync.enqueue(mark(0, open));
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(relays.map((relay) => sentTo(relay, "state"))).toEqual([2, 2, 2]), patience);
  phone.sync.stop();

  // The clock is right again, and a third device has to find the marks of both others in what the
  // relays hold.
  vi.setSystemTime(Date.now() + behindMs);
  const tablet = openWindow();
  await vi.waitFor(() => expect(isRead(tablet, open)).toBe(true), patience);
  expect([old, recent].map((event) => isRead(tablet, event))).toEqual([true, true]);
});

it("goes on publishing when more is marked than one event holds, and comes to an end", async () => {
  // The phone knows the times of even numbers, the desktop those of multiples of 3, so each lacks
  // times for many ids that it holds.
  const knowsEvery = (nth: number) => (id: string) =>
    Number.parseInt(id, 16) % nth === 0 ? timeOfEvent(id) : undefined;
  const [phone, desktop] = [2, 3].map((nth) => openWindow(new Profile(), {}, knowsEvery(nth)));
  if (!phone || !desktop) return expect.unreachable();
  const readFrom = (first: number) => (state: NotificationReadState) =>
    withChangedMarks(state, (marks) =>
      withMarks(
        marks,
        Array.from({ length: 900 }, (_, i) => event(first + i)),
      ),
    );
  const hasRead = ({ state$ }: Window, n: number) => state$.value.ri.includes(event(n).id);
  phone.sync.enqueue(readFrom(1000));
  vi.advanceTimersByTime(5000);
  // 1898 is the newest of 1000 to 1899 whose time the phone knows; likewise 2898 is the newest
  // multiple of 3 up to 2900 for the desktop.
  await vi.waitFor(() => expect(hasRead(desktop, 1898)).toBe(true), patience);
  await isReady(desktop);
  desktop.sync.enqueue(readFrom(2001));
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(hasRead(phone, 2898)).toBe(true), patience);
  // Half a minute in small steps, with pauses for the relays to answer. Two devices that kept
  // answering each other's versions would push the count beyond 2.
  for (let second = 0; second < 30; second++) {
    vi.advanceTimersByTime(1000);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  await Promise.all([phone, desktop].map(isReady));
  expect(relays.map((relay) => sentTo(relay, "state"))).toEqual([2, 2, 2]);
});

it("makes no change that can't be kept", async () => {
  const profile = new Profile();
  const { sync, state$ } = openWindow(profile);
  // Only now, so that opening the window isn't affected.
  profile.isFull = true;
  expect(sync.enqueue(read(1))).toBe(false);
  expect(state$.value).toEqual(DEFAULT_NOTIFICATION_READ_STATE);
  expect(sync.state$.value.message).toMatch(/^This notification change could not be saved/);
});

// Nobody else would ever get to know the key, and what it signs would be lost.
it("makes another key when the first could not be sent", async () => {
  const sent: NostrEvent[] = [];
  let isRefused = true;
  // Replaces the sending to relays, so the events end up in the list instead.
  const phone = openWindow(new Profile(), {
    publish: async (published) => {
      if (isRefused) throw new Error("The disk is full");
      sent.push(published);
    },
  });
  // Without any mark no key is needed, so the window is ready before one is made.
  await isReady(phone);
  phone.sync.enqueue(read(1));
  vi.advanceTimersByTime(5000);
  const message = () => phone.sync.state$.value.message;
  await vi.waitFor(
    () => expect(message()).toBe("The notification key could not be created: The disk is full"),
    patience,
  );
  isRefused = false;
  phone.sync.retry();
  // First the envelope, signed by the person, then the state, signed by the new key.
  await vi.waitFor(
    () => expect(sent.map(({ pubkey }) => pubkey === ada.pubkey)).toEqual([true, false]),
    patience,
  );
});

/** What somebody does in two windows of one device and on another one, on bad lines and with clocks that are minutes apart. */
async function liveThrough(seed: number): Promise<void> {
  // The same seed gives the same deeds, so a failing number can be run again.
  const nextRandom = seededRandom(seed);
  const random = (below: number) => Math.floor(nextRandom() * below);
  const profile = new Profile();
  const devices = [openWindow(profile), openWindow(profile), openWindow()];
  const marked = { read: new Set<number>(), archived: new Set<number>() };
  let isRestored = false;
  for (let deed = 0; deed < 25; deed++) {
    const device = devices[random(devices.length)];
    const relay = relays[random(relays.length)]?.relay;
    const n = 1 + random(4); // marked for good; 5 is marked and unmarked, and nobody touches 6
    // Of 11 equally likely numbers, 9 and 10 fall to the default and let up to 7 seconds pass.
    switch (random(11)) {
      case 0:
      case 1:
        // Noted only if the change was kept, since nothing else has to turn up in the end.
        if (device?.sync.enqueue(read(n))) marked.read.add(n);
        break;
      case 2:
      case 3:
        if (device?.sync.enqueue(archive(n))) marked.archived.add(n);
        break;
      case 4:
        device?.sync.enqueue(random(2) === 0 ? read(5) : unread(5));
        break;
      case 5:
        if (relay) relay.down = !relay.down;
        break;
      case 6:
        relay?.dropConnections();
        break;
      case 7:
        // Between 120 seconds back and 120 forward; all three windows share this clock.
        vi.setSystemTime(Date.now() + (random(241) - 120) * 1000);
        break;
      case 8:
        for (const each of [1, 2, 3, 4]) marked.read.add(each);
        if (!device?.sync.enqueue(readAll) || random(3) > 0) break;
        // After going back, which earlier marks remain depends on what had been heard by then, so
        // only agreement is asked for.
        isRestored = device.sync.enqueue(() => DEFAULT_NOTIFICATION_READ_STATE, true);
        break;
      default:
        vi.advanceTimersByTime(random(7000));
    }
    // Lets real network events through, which the fake clock doesn't hold back.
    await new Promise((resolve) => setImmediate(resolve));
    // Up to 59 ms, around the 50 that a write takes to reach the other window, so deeds fall on
    // either side of it.
    if (random(3) === 0) await new Promise((resolve) => setTimeout(resolve, random(60)));
  }
  for (const { relay } of relays) relay.down = false;
  await vi.waitFor(
    () => {
      vi.advanceTimersByTime(1000);
      const [first, ...others] = devices.map((device) => [readEvents(device), archivedEvents(device)]);
      for (const other of others) expect(other).toEqual(first);
      if (!isRestored) {
        // 5 is left out because its last change depends on chance; 6 would show up here if it were
        // ever marked.
        expect(first?.[0]?.filter((n) => n !== 5)).toEqual([...marked.read].sort());
        expect(first?.[1]).toEqual([...marked.archived].sort());
      }
      for (const { sync } of devices) expect(sync.state$.value.message).toMatch(/up to date/);
    },
    { timeout: 15_000, interval: 20 },
  );
}

// The limit of 30 seconds leaves room for the deeds besides the 15 that agreeing may take.
it.each([1, 2, 3])("agrees in the end, whatever happens on the way (%i)", liveThrough, 30_000);
