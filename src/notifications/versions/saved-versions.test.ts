/*
 * Checks that pickSignedVersions merges the records of one version and sorts the result, and that
 * snapshotSourceLabel names where each came from.
 */
import { expect, it } from "vitest";
import { DEFAULT_NOTIFICATION_READ_STATE } from "../read-state/read-state";
import { pickSignedVersions, snapshotSourceLabel } from "./saved-versions";
import { type NotificationSnapshot, WINDOW_ID } from "./version-history";

/**
 * Ids rise with each record and also set recordedAt, so later records are newer.
 */
let lastId = 0;
const record = (
  source: NotificationSnapshot["source"],
  eventId: string | undefined,
  createdAt: number | undefined,
  windowId = "another",
): NotificationSnapshot => ({
  id: ++lastId,
  pubkey: "ada",
  state: DEFAULT_NOTIFICATION_READ_STATE,
  source,
  recordedAt: 5_000 + lastId,
  windowId,
  ...(eventId !== undefined && { eventId }),
  ...(createdAt !== undefined && { createdAt }),
});

it("lists each version once, by the record that tells most of where it came from", () => {
  const oldestFirst = [
    record("Produced version", "made here", 9, WINDOW_ID),
    record("Downloaded version", "made here", 9, WINDOW_ID),
    record("Downloaded version", "of a phone", 9),
    record("Downloaded version", "of a phone", 9),
    record("Cached version", "of a phone", 9),
    record("Cached version", "of unknown age", undefined),
    record("Local projection", undefined, undefined),
    record("Cached version", "older", 3),
    record("Produced version", "of a window", 2),
  ];
  // The function expects the newest first. The version of unknown age is the sixth record, so it
  // sorts by 5006 / 1000 = 5.006 seconds, between 9 and 3.
  const shown = pickSignedVersions(oldestFirst.toReversed());
  expect(shown.map((version) => [version.eventId, snapshotSourceLabel(version)])).toEqual([
    ["made here", "Produced here"],
    ["of a phone", "Relay download in another window"],
    ["of unknown age", "Loaded from cache"],
    ["older", "Loaded from cache"],
    ["of a window", "Produced in this browser"],
  ]);
  // Both phone downloads tell equally much, so the newer one, met first, is kept. The cached
  // record, newer still, tells less.
  expect(shown[1]?.id).toBe(oldestFirst[3]?.id);
});
