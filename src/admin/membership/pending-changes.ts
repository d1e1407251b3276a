import { isEvent, type NostrEvent } from "applesauce-core/helpers/event";
import { sharedList } from "@/device/settings";
import { announcementCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { isRecord } from "@/lib/is-record";

/**
 * A signed announcement that changes who belongs to a public repository, while nobody has seen yet that it does: another
 * change could undo it unseen. The outbox brings it to its relays. Stored as JSON.
 */
export interface PendingChange {
  readonly announcement: NostrEvent;
  /** In milliseconds since the epoch. */
  readonly signedAt: number;
  /** Relays have it, but it does something else than was meant. */
  readonly isMistaken?: boolean;
  /** Relays that an earlier version of the client was still to bring it to, without the outbox. */
  readonly owedTo?: readonly string[];
}

/** By then nobody sends it any more. */
const LONGEST_WAIT_MS = 7 * 24 * 60 * 60 * 1000;

const isWaitedFor = ({ signedAt }: PendingChange) => Date.now() - signedAt < LONGEST_WAIT_MS;

function parseChanges(text: string): PendingChange[] {
  const stored: unknown = JSON.parse(text);
  if (!Array.isArray(stored)) throw new Error("The stored value is not a list of changes");
  const isChange = (change: unknown): change is PendingChange =>
    isRecord(change) && isEvent(change.announcement) && typeof change.signedAt === "number";
  return stored.filter(isChange).filter(isWaitedFor);
}

/** At most one for each announcement. */
export const pendingChanges = sharedList("brambleport:membership-changes:v1", [], parseChanges);

/** What the next change of this announcement has to wait for. */
export function pendingChangeOf(
  changes: readonly PendingChange[],
  address: RepoCoordinate,
): PendingChange | undefined {
  return changes.find(
    (change) => announcementCoordinate(change.announcement) === address && isWaitedFor(change),
  );
}

export function addPendingChange(change: PendingChange): void {
  const address = announcementCoordinate(change.announcement);
  const others = pendingChanges.value.filter(
    ({ announcement }) => announcementCoordinate(announcement) !== address,
  );
  pendingChanges.next([change, ...others].filter(isWaitedFor));
}

/** Its effect is seen, or it will never have one. What does something else than was meant stays. */
export function forgetPendingChange(id: string): void {
  const kept = pendingChanges.value.filter(
    ({ announcement, isMistaken }) => announcement.id !== id || isMistaken,
  );
  if (kept.length < pendingChanges.value.length) pendingChanges.next(kept);
}
