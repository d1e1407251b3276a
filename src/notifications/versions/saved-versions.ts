import { type NotificationSnapshot, WINDOW_ID } from "./version-history";

/** A saved state that was signed for other devices. */
type SignedVersion = NotificationSnapshot & { eventId: string };

const SOURCES_HERE = {
  "Produced version": "Produced here",
  "Downloaded version": "Downloaded from relay",
} as const;

const SOURCES_ANYWHERE = {
  "Produced version": "Produced in this browser",
  "Downloaded version": "Relay download in another window",
  "Other window version": "From another window",
  "Cached version": "Loaded from cache",
} as const;

/** Where a saved version came from, for whoever looks through them. */
export function snapshotSourceLabel({
  source,
  windowId,
  eventId,
}: Pick<NotificationSnapshot, "source" | "windowId" | "eventId">): string {
  if (windowId === WINDOW_ID && (source === "Produced version" || source === "Downloaded version"))
    return SOURCES_HERE[source];
  if (source in SOURCES_ANYWHERE) return SOURCES_ANYWHERE[source as keyof typeof SOURCES_ANYWHERE];
  return eventId === undefined ? source : "Previously recorded";
}

/** How much a record tells of where its version came from. */
function telling({ source, windowId }: NotificationSnapshot): number {
  const ofSource = source === "Produced version" ? 3 : source === "Downloaded version" ? 2 : 0;
  return ofSource + (windowId === WINDOW_ID ? 10 : 0);
}

const timeOf = ({ createdAt, recordedAt }: NotificationSnapshot) => createdAt ?? recordedAt / 1000;

/** Each signed version once, newest first. Several windows may have recorded it; `snapshots` are newest first too. */
export function pickSignedVersions(snapshots: readonly NotificationSnapshot[]): SignedVersion[] {
  const versions = new Map<string, SignedVersion>();
  for (const snapshot of snapshots) {
    const { eventId } = snapshot;
    if (eventId === undefined) continue;
    const known = versions.get(eventId);
    if (!known || telling(snapshot) > telling(known)) versions.set(eventId, { ...snapshot, eventId });
  }
  return [...versions.values()].sort((a, b) => timeOf(b) - timeOf(a) || (a.eventId < b.eventId ? -1 : 1));
}

/** To the millisecond, in the form that people compare and search for in logs. */
export function formatUtcTimestamp(milliseconds: number): string {
  return new Date(milliseconds).toISOString().replace("T", " ").replace("Z", " UTC");
}
