/*
 * Tests the publication preflight against two local relays and a fake IndexedDB. The relays count
 * as the person's outboxes once listRelays has put a relay list into the event store, so a test
 * decides whether that comes before or after open. Subscribing in open fills the shared preflight,
 * and ending screen after each test ends whatever was added to it.
 */
import "fake-indexeddb/auto";
import { firstValueFrom, type Subscription } from "rxjs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { eventStore } from "@/nostr/event-store";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import {
  type SoftwarePublicationPreflight,
  watchPreflightSettled,
  watchPublicationPreflight,
} from "./publication-preflight";
import { type PublishIfNew, watchReleaseVersion } from "./release-version-check";

let ada: Person;
let outboxes: TestRelay[];
let preflight: SoftwarePublicationPreflight;
let screen: Subscription;

beforeEach(async (test) => {
  // The event store is shared by the tests, so a person for each test keeps the applications and
  // relay lists of one out of the next.
  ada = person(`ada of ${test.task.id}`);
  lookupRelaysSetting.next([]);
  extraRelaysSetting.next([]);
  outboxes = [await startRelay(), await startRelay()];
});
afterEach(() => screen.unsubscribe());

function open() {
  // The preflight is emitted during subscribe itself, so it can be used as soon as open returns.
  screen = watchPublicationPreflight(ada.pubkey, undefined).subscribe((opened) => {
    preflight = opened;
  });
}
/**
 * Kind 10002 is a person's relay list. An "r" tag without a marker means reading and writing,
 * which makes both relays outboxes.
 */
const listRelays = () =>
  eventStore.add(ada.sign({ kind: 10002, tags: outboxes.map(({ url }) => ["r", url]) }));
/**
 * Events of this kind with the same author and "d" tag replace one another and the later
 * created_at wins: 200 takes the place of 100.
 */
const application = (created_at: number) =>
  ada.sign({
    kind: 32267,
    created_at,
    tags: [
      ["d", "app"],
      ["name", "App"],
    ],
  });

it("lets an application be written over the version that the person saw, and no other", async () => {
  listRelays();
  const [seen, newer] = [application(100), application(200)];
  outboxes[0]?.relay.stored.load([seen]);
  open();
  const write = vi.fn(async () => "done");
  // Null says that the person saw no application, yet a relay holds one, so it is refused before
  // write is called.
  await expect(preflight.executeApplication("app", null, write)).rejects.toThrow(
    "This account already has a software application with that ID.",
  );
  expect(await preflight.executeApplication("app", seen.id, write)).toBe("done");
  expect(write).toHaveBeenLastCalledWith(expect.objectContaining({ id: seen.id }));

  outboxes[1]?.relay.publish(newer);
  // Without this wait the next attempt could still compare with the version of 100 and succeed.
  await expect.poll(() => eventStore.hasEvent(newer.id)).toBe(true);
  await expect(preflight.executeApplication("app", seen.id, write)).rejects.toThrow(
    "changed after you began",
  );
  // Of the three attempts just the second got as far as writing.
  expect(write).toHaveBeenCalledOnce();
});

it("knows the version that another window of the device has just written", async () => {
  listRelays();
  const [seen, newer] = [application(100), application(200)];
  eventStore.add(seen);
  open();
  // The newer version goes to the local cache and not through eventStore.add like the seen one, so
  // the refusal shows that the cache counts too.
  await addEventsToLocalCache([newer]);
  await expect(preflight.executeApplication("app", seen.id, vi.fn())).rejects.toThrow(
    "changed after you began",
  );
});

it("says at once that nothing can be checked when the relays don't answer", async () => {
  listRelays();
  for (const { relay } of outboxes) relay.down = true;
  open();
  await expect(preflight.executeApplication("app", null, vi.fn())).rejects.toThrow(
    /^Software publication checks are not ready \(outboxes: .*1 disconnected.*; distribution relays: .*\)\. Please check/,
  );
  // Enough was never read, so this is true because nothing more can be learned.
  expect(await firstValueFrom(watchPreflightSettled(preflight))).toBe(true);
});

it("waits for the publisher's relay list, and follows it", async () => {
  open();
  // Not awaited, as it can't finish yet: no relay list is known, and the assessment stays at
  // "checking" until one comes.
  const written = preflight.executeApplication("app", null, async () => "done");
  expect(preflight.scope$.value.mailboxDiscovery).toBe("checking");
  expect(await firstValueFrom(watchPreflightSettled(preflight))).toBe(false);
  listRelays();
  expect(await written).toBe("done");
  // The scope holds its outboxes sorted, whatever their order in the list.
  expect(preflight.scope$.value.outboxes).toEqual(outboxes.map(({ url }) => url).sort());
});

it("publishes a release once, whichever window is first, and none that another device has published", async () => {
  listRelays();
  open();
  const release = (version: string) =>
    ada.sign({
      kind: 30063,
      tags: [
        ["d", `app@${version}`],
        ["i", "app"],
      ],
    });
  // Each window watches the version on its own but shares the preflight. Adding the subscription
  // to screen lets afterEach end it as well.
  const openWindow = (version: string) => {
    let publishIfNew: PublishIfNew | undefined;
    screen.add(
      watchReleaseVersion(preflight, `app@${version}`).subscribe((publish) => {
        publishIfNew = publish;
      }),
    );
    const write = vi.fn(async () => void eventStore.add(release(version)));
    return { write, publish: () => publishIfNew?.(write) };
  };
  const windows = [openWindow("1.0"), openWindow("1.0")];
  // Both are started before either is awaited, so they compete for version 1.0.
  const outcomes = await Promise.allSettled(windows.map(({ publish }) => publish()));
  expect(outcomes.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
  expect(windows.map(({ write }) => write.mock.calls.length)).toEqual([1, 0]);

  const { publish, write } = openWindow("2.0");
  outboxes[0]?.relay.publish(release("2.0"));
  // The release came from a relay and not from a window here; the store must have it before
  // publishing is tried.
  await expect.poll(() => eventStore.hasReplaceable(30063, ada.pubkey, "app@2.0")).toBe(true);
  await expect(publish()).rejects.toThrow("already has that release version");
  expect(write).not.toHaveBeenCalled();
});
