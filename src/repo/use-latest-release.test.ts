/*
 * Follows watchLatestRelease through a growing event store, with relays left unasked. The steps
 * build on each other: every release added stays in the store and competes with the later ones.
 * The fake IndexedDB is imported first, so that it is in place when the other modules load.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { eventStore } from "@/nostr/event-store";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { person } from "../../world/people";
import type { ReleaseSummary } from "./repo-context";
import { watchLatestRelease } from "./use-latest-release";

const [ada, ben] = [person("ada"), person("ben")];
const repository = `30617:${ada.pubkey}:hedgerow` as const;

/**
 * The application named is ada's whoever signs, so a release by ben claims one that he didn't
 * publish.
 */
function release(by: typeof ada, version: string, channel: string, created_at: number) {
  const tags = [
    ["d", `hedge@${version}`],
    ["i", "hedge"],
    ["a", `32267:${ada.pubkey}:hedge`],
    ["version", version],
    ["c", channel],
    ["e", "f".repeat(64)],
  ];
  return by.sign({ kind: 30063, created_at, tags });
}

test("the newest main release counts, and only the publisher releases an application", async () => {
  let latest: ReleaseSummary | undefined;
  const watching = watchLatestRelease({
    coordinates: [repository],
    maintainers: [ada.pubkey, ben.pubkey],
    relays: createRelayGroup(),
    asksRelays: false,
  }).subscribe((summary) => {
    latest = summary;
  });
  // No waiting here: an empty store answers during the subscription itself.
  expect(latest).toEqual({ hasReleases: false });

  const tags = [
    ["d", "hedge"],
    ["name", "Hedge"],
    ["a", repository],
  ];
  eventStore.add(ada.sign({ kind: 32267, tags }));
  // A beta counts as long as there is no main release. The one from ben is newer, at 400, and
  // still ignored.
  eventStore.add(release(ada, "1.1.0-beta", "beta", 300));
  eventStore.add(release(ben, "9.9.9", "main", 400));
  await vi.waitFor(() => expect(latest?.latestRelease?.version).toBe("1.1.0-beta"));
  // Older than the beta, 200 against 300, but on the main channel, which goes first.
  eventStore.add(release(ada, "1.0.0", "main", 200));
  await vi.waitFor(() => expect(latest?.latestRelease?.version).toBe("1.0.0"));
  expect(latest?.latestApplication?.name).toBe("Hedge");
  // Signed by a device whose clock is a year fast: what follows it counts, and until then what was before.
  const nextYear = Math.floor(Date.now() / 1000) + 31_536_000;
  eventStore.add(release(ada, "1.2.0", "main", nextYear));
  eventStore.add(release(ada, "1.3.0", "main", 500));
  await vi.waitFor(() => expect(latest?.latestRelease?.version).toBe("1.3.0"));
  watching.unsubscribe();
});
