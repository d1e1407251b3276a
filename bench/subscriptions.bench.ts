import "fake-indexeddb/auto";
import { verifyEvent } from "nostr-tools/pure";
import { of } from "rxjs";
import { WebSocket } from "ws";
import { repoCoordinate } from "@/events/coordinates";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { subscribeRepoActivity } from "@/nostr/repository-activity";
import { createRelayGroup } from "@/nostr/repository-relay-group";
import { openLoneRelay } from "../world/lone-relay";
import { openRequests } from "../world/open-requests";
import { person } from "../world/people";
import type { Figure } from "./figure";

const ISSUES = 300;
/** What relays commonly allow on one connection. */
const ALLOWED = 20;

globalThis.WebSocket = WebSocket as unknown as typeof globalThis.WebSocket;

export async function measure(): Promise<Figure[]> {
  const ada = person("ada");
  const coordinate = repoCoordinate(ada.pubkey, "garden");
  const authors = ["ben", "cleo", "dora"].map(person);
  const issues = Array.from({ length: ISSUES }, (_, i) =>
    (authors[i % 3] ?? ada).sign({ kind: 1621, created_at: 1_000_000 + i, tags: [["a", coordinate]] }),
  );
  const activity = issues.flatMap(({ id }) => [
    ada.sign({ kind: 1631, tags: [["e", id, "", "root"]] }),
    ada.sign({ kind: 1985, tags: [["e", id]] }),
    ...authors.map((author) => author.sign({ kind: 1111, tags: [["E", id]] })),
  ]);
  const relays = [await openLoneRelay(), await openLoneRelay(), await openLoneRelay()];
  for (const { relay } of relays) {
    relay.stored.load([...issues, ...activity]);
    relay.conduct.maxSubscriptions = ALLOWED;
  }

  const started = performance.now();
  const group = createRelayGroup(relays.map(({ url }) => url));
  const following = subscribeRepoActivity(of({ coords: [coordinate] }), group).subscribe();
  while (!activity.every(({ id }) => eventStore.hasEvent(id))) {
    if (performance.now() - started > 30_000) throw new Error("The activity didn't arrive");
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  const ms = performance.now() - started;
  await new Promise((resolve) => setTimeout(resolve, 4000)); // for the look-ups of deletions, which come last

  const counts = relays.map(({ relay }) => openRequests(relay));
  following.unsubscribe();
  relayPool.close();
  for (const { close } of relays) await close();

  const checking = performance.now();
  for (const event of activity) verifyEvent(JSON.parse(JSON.stringify(event)));
  const allowed = { name: "of what relays allow", ms: ALLOWED };
  return [
    {
      name: `requests open at once on a relay while ${ISSUES} issues load`,
      ms: Math.max(...counts.map(({ most }) => most)),
      peer: allowed,
      unit: "requests",
      atMost: 0.95,
    },
    {
      name: "requests that stay open afterwards",
      ms: Math.max(...counts.map(({ now }) => now)),
      peer: allowed,
      unit: "requests",
    },
    {
      name: `${activity.length} events around them, from three relays into the store`,
      ms,
      peer: { name: "checking their signatures", ms: performance.now() - checking },
    },
  ];
}
