import { auditTime, type Subscription } from "rxjs";
import { deletionTombstones } from "../event-store";
import type { OutboxStore } from "./outbox-store";

/** A deletion may come with many others, as when those of earlier visits are read. */
const BURST_MS = 50;

/**
 * What its author has deleted is sent no further: a relay that has already obeyed the deletion refuses it for ever, or
 * takes it for something new.
 */
export function dismissDeletedItems(outbox: Pick<OutboxStore, "items$" | "dismiss">): Subscription {
  return deletionTombstones.deleted$.pipe(auditTime(BURST_MS)).subscribe(() => {
    for (const { id, event } of outbox.items$.value) {
      if (deletionTombstones.check(event)) void outbox.dismiss(id);
    }
  });
}
