/*
 * Measures how the time to fill a list of repositories grows with its length, by comparing 3,000
 * announcements with 500. The first import sets up an in-memory IndexedDB. Each run gets a new
 * event store, in which a model watches each repository before the announcements are added one by
 * one.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { BehaviorSubject, filter, firstValueFrom } from "rxjs";
import { sampleEvent } from "@/events/sample-event";
import { RepositoryModel } from "@/repo/finding/repository-model";
import { type Figure, timesOf } from "./figure";

const pubkeyOf = (i: number) => i.toString(16).padStart(64, "0");

function announcements(count: number): NostrEvent[] {
  return Array.from({ length: count }, (_, i) =>
    sampleEvent({
      kind: 30617,
      pubkey: pubkeyOf(i),
      created_at: 1000,
      tags: [
        ["d", `repository-${i}`],
        ["maintainers", pubkeyOf(i), pubkeyOf(i + 100_000)],
      ],
    }),
  );
}

/** Each repository is being read, as in a list, while the announcements arrive. Ends when all are known. */
async function fillList(events: readonly NostrEvent[]): Promise<void> {
  const store = new EventStore({ verifyEvent: () => true });
  const evidence = new BehaviorSubject<readonly NostrEvent[]>([]);
  // The d tag has to be the first one in an announcement, since the identifier is read by
  // position.
  const lists = events.map(({ pubkey, tags }) =>
    store.model(RepositoryModel, pubkey, tags[0]?.[1] ?? "", evidence),
  );
  // firstValueFrom subscribes at once, so all models are being read before the first event is
  // added, and each arrival meets the readers that still wait.
  const known = Promise.all(lists.map((repository$) => firstValueFrom(repository$.pipe(filter(Boolean)))));
  for (const event of events) store.add(event);
  await known;
  store.dispose();
}

export async function measure(): Promise<Figure[]> {
  const [few, many] = [announcements(500), announcements(3000)];
  const ms = await timesOf({ few: () => fillList(few), many: () => fillList(many) }, { turns: 5, runs: 1 });
  return [
    {
      name: "a list of 3,000 repositories while it fills",
      ms: ms.many,
      peer: { name: "six lists of 500", ms: ms.few * 6 },
      atMost: 3, // if each arrival cost as much as the list is long, it would be 6
    },
  ];
}
