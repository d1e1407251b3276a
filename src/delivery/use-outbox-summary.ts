/*
 * Puts an outbox item into words and fetches the events that the words still lack. While
 * rendering, describeOutboxItem asks for events, and getEvent notes each well-formed id that the
 * store doesn't have. An effect then loads those, and an arrival renders the hook again, which
 * works out the summary anew.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { useEffect, useState } from "react";
import { merge } from "rxjs";
import { isHex64 } from "@/lib/identifier-patterns";
import { eventStore } from "@/nostr/event-store";
import { eventLoader } from "@/nostr/loaders/event-loaders";
import { missingEvent } from "@/nostr/loaders/missing-event";
import type { OutboxItem } from "@/nostr/outbox/outbox-item";
import { storedRepository } from "@/repo/finding/stored-announcements";
import { describeOutboxItem, type OutboxSummary } from "./outbox-texts";

/** What an item did. After a reload, the events it speaks of are looked up again first. */
export function useOutboxSummary(item: OutboxItem): OutboxSummary | undefined {
  // The value is never read: setting it only causes the next render.
  const [, setFound] = useState<NostrEvent>();
  const missing: string[] = [];
  const summary = describeOutboxItem(item, {
    getRepositoryName: (pubkey, identifier) => storedRepository(eventStore, pubkey, identifier)?.name,
    getEvent(id) {
      const event = eventStore.getEvent(id);
      if (!event && isHex64(id)) missing.push(id);
      return event;
    },
  });
  // The array is new at each render, while equal strings compare as equal, so the effect doesn't
  // start the same look-ups over.
  const wanted = missing.join();
  useEffect(() => {
    if (wanted === "") return;
    const lookUps = merge(
      ...wanted.split(",").map((id) => eventLoader(missingEvent(id, [item.event]))),
    ).subscribe({
      next: setFound,
      // Without a handler rxjs would throw the error as an unhandled one.
      error: () => {},
    });
    return () => lookUps.unsubscribe();
  }, [wanted, item.event]);
  return summary;
}
