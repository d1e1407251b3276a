/*
 * Asks for confirmation and then takes a label back by requesting the deletion of the event that
 * gave it. The parent owns the removal, and the dialog is open as long as there is one. If the
 * event gave several labels, the visitor chooses between dropping them all and dropping one, in
 * which case the others are sent anew after the deletion. Both steps are separate actions with
 * their own failure message and recovery.
 */
import { addLabelsAction } from "@/conversation/actions/item-actions";
import type { RepoCoordinate } from "@/events/coordinates";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { actionRunner } from "@/identity/accounts/action-runner";
import { deleteEventsAction } from "@/identity/actions/react-and-delete-actions";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { useAction } from "@/ui/feedback/use-action";
import { LabelBadge } from "@/ui/label-badge";
import { Name } from "@/ui/name";
import type { LabelOrigin } from "./item-facts";

/** The label to take back, and where it came from. */
export interface LabelRemoval {
  readonly label: string;
  /**
   * Carries the event to delete and the full list of labels that this event gave, which is wider
   * than the one label above.
   */
  readonly origin: LabelOrigin;
}

interface RemoveLabelDialogProps {
  item: Pick<ItemSummary, "id" | "pubkey">;
  repoCoords: readonly RepoCoordinate[];
  /** The dialog is open while there is one. */
  removal: LabelRemoval | undefined;
  onChange: (removal: LabelRemoval | undefined) => void;
}

/** Asks before a label is taken back. Only whole events can be deleted: labels given together are given again. */
export function RemoveLabelDialog({ item, repoCoords, removal, onChange }: RemoveLabelDialogProps) {
  // The recovery gets onChange as its action: a removal handed to it lands in the parent's state
  // again and reopens the dialog.
  const removing = useAction(
    ({ origin }: LabelRemoval) => actionRunner.run(deleteEventsAction, [origin.event], repoCoords),
    { recovery: { label: "Review removal", action: onChange } },
  );
  // Takes the labels as an argument, so a retry doesn't depend on the dialog, which may be closed
  // by then.
  const restoring = useAction(
    (labels: readonly string[]) => actionRunner.run(addLabelsAction, item, labels, repoCoords),
    { recovery: { label: "Retry remaining labels" } },
  );
  // Must stay below both useAction calls. The component remains mounted while the dialog is
  // closed, so their state outlives it.
  if (!removal) return null;
  const { label, origin } = removal;
  // For an event with "bug", "ui" and "docs", removing "ui" leaves "bug" and "docs". An empty
  // result means that the label stood alone, and the dialog then shows one button and the shorter
  // text.
  const others = origin.eventLabels.filter((other) => other !== label);
  // Covers both steps, so the dialog can be neither dismissed nor pressed again between deletion
  // and restoring.
  const busy = removing.busy || restoring.busy;

  async function removeOnly(removal: LabelRemoval) {
    // Deletion comes first, and the others are given again only if it succeeded. After a failed
    // deletion the old event still holds them, and sending them would just add a second one.
    const isRemoved = await removing.run("Failed to remove label", removal);
    if (isRemoved && others.length > 0)
      await restoring.run("Label removed, but remaining labels were not restored", others);
    // Closes after a failure too; from there the messages and their recoveries lead on.
    onChange(undefined);
  }
  // Uses the same deletion as above, without the second step: the event goes with everything it
  // gave.
  async function removeAll(removal: LabelRemoval) {
    await removing.run("Failed to remove labels", removal);
    onChange(undefined);
  }

  return (
    <AlertDialog open onOpenChange={(open) => !open && !busy && onChange(undefined)}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Remove label “{label}”?</AlertDialogTitle>
          {others.length === 0 ? (
            <AlertDialogDescription>
              This will send a deletion request (NIP-09) for the label event. Not all relays honour deletion
              requests.
            </AlertDialogDescription>
          ) : (
            <AlertDialogDescription asChild>
              <div className="space-y-2">
                <p>This label was added in an event that also contains:</p>
                <p className="flex flex-wrap gap-1.5 max-sm:justify-center">
                  {others.map((other) => (
                    <LabelBadge key={other} label={other} />
                  ))}
                </p>
                <p>
                  Would you like to remove only “{label}” and keep the others, or remove all labels from this
                  event?
                </p>
              </div>
            </AlertDialogDescription>
          )}
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={busy}>Cancel</AlertDialogCancel>
          {others.length === 0 ? (
            <Button busy={busy} onClick={() => void removeOnly(removal)}>
              {busy ? "Removing…" : "Remove label"}
            </Button>
          ) : (
            <>
              <Button
                variant="outline"
                className="min-w-0 shrink"
                busy={busy}
                onClick={() => void removeOnly(removal)}
              >
                <Name>{`Remove only “${label}”`}</Name>
              </Button>
              <Button variant="destructive" busy={busy} onClick={() => void removeAll(removal)}>
                Remove all labels
              </Button>
            </>
          )}
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
