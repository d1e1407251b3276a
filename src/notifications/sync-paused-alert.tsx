/*
 * Shows a paused sync with its message, the relay checks if there are any, and a button that
 * leaves retrying to the caller.
 */
import { CloudOff } from "lucide-react";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { Button } from "@/ui/controls/button";
import type { NotificationSyncStatus } from "./read-state/sync-status";
import { RelayCheckDetails } from "./relay-check-details";

/** Says that other devices don't hear of what is read and archived here for now, and why. */
export function SyncPausedAlert({ sync, onRetry }: { sync: NotificationSyncStatus; onRetry: () => void }) {
  // The text promises a later sync only if pendingChanges is truthy; otherwise the sentence ends
  // after "this device". Without checkedRelays the details are left out and the retry button
  // stands alone.
  const { message, pendingChanges, checkedRelays } = sync;
  return (
    <Alert>
      <CloudOff aria-hidden className="text-warning" />
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <div className="min-w-64 flex-1">
          <AlertTitle>Cross-device notification state is paused</AlertTitle>
          <AlertDescription>
            <p>{message}</p>
            <p>
              Read, unread, archive, and restore changes still work on this device
              {pendingChanges ? " and will be synced after recovery." : "."}
            </p>
          </AlertDescription>
        </div>
        <div className="flex gap-2">
          {checkedRelays && <RelayCheckDetails groups={checkedRelays} />}
          <Button variant="outline" size="sm" onClick={onRetry}>
            Retry sync
          </Button>
        </div>
      </div>
    </Alert>
  );
}
