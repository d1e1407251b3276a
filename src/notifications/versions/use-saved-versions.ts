import { use$ } from "applesauce-react/hooks/use-$";
import { Observable, scan, startWith } from "rxjs";
import { latestInTurn } from "@/lib/latest-in-turn";
import {
  type NotificationSnapshot,
  onNotificationHistoryChange,
  readNotificationHistory,
} from "./version-history";

interface SavedVersions {
  /** Newest first; undefined until they could be read. */
  readonly snapshots: readonly NotificationSnapshot[] | undefined;
  /** The last attempt failed: the snapshots are those of an earlier one. */
  readonly hasFailed: boolean;
}

const NOT_READ_YET: SavedVersions = { snapshots: undefined, hasFailed: false };

function watchSavedVersions(pubkey: string): Observable<SavedVersions> {
  const changes$ = new Observable<void>((subscriber) =>
    onNotificationHistoryChange(pubkey, () => subscriber.next()),
  );
  return changes$.pipe(
    startWith(undefined),
    latestInTurn(() => readNotificationHistory(pubkey).catch(() => undefined)),
    scan(
      (last, snapshots) => (snapshots ? { snapshots, hasFailed: false } : { ...last, hasFailed: true }),
      NOT_READ_YET,
    ),
  );
}

/** What this device keeps of somebody's earlier read states, as it changes. */
export function useSavedVersions(pubkey: string): SavedVersions {
  return use$(() => watchSavedVersions(pubkey), [pubkey]) ?? NOT_READ_YET;
}
