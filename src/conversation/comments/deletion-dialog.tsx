/*
 * Lets somebody request the deletion of an event, after a question that takes an optional reason.
 * The trash button of `DeletionRequestDialog` calls `ask` with the event, and as long as
 * `useEventDeletion` holds a question, `DeletionDialog` shows it. The dialog keeps neither the
 * reason nor the progress itself: typing goes out through `setReason` and comes back as
 * `question.reason`, and the buttons call `cancel` or `confirm`.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { Trash2 } from "lucide-react";
import { useId } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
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
import { Label } from "@/ui/controls/label";
import { Textarea } from "@/ui/controls/textarea";
import { type EventDeletion, useEventDeletion } from "./use-event-deletion";

export interface DeletionTexts {
  title: string;
  description: string;
  placeholder: string;
  /**
   * For the button at rest; "Send deletion request" when left out.
   */
  confirm?: string;
  /**
   * For the same button while the request is under way; "Sending…" when left out.
   */
  busy?: string;
}

/** Asks before something is taken back, and for a reason. */
export function DeletionDialog({
  deletion: { question, busy, setReason, cancel, confirm },
  texts,
}: {
  deletion: EventDeletion;
  texts: DeletionTexts;
}) {
  // Ties the label to its text field with an id that stays unique when several such dialogs are on
  // a page.
  const reasonId = useId();
  // Whether it is open follows from the question alone. Attempts to close it, such as with the
  // Escape key, reach `cancel` only while nothing is being sent, so the dialog can't vanish in the
  // middle of a request.
  return (
    <AlertDialog open={question !== undefined} onOpenChange={(open) => !open && !busy && cancel()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{texts.title}</AlertDialogTitle>
          <AlertDialogDescription>{texts.description}</AlertDialogDescription>
        </AlertDialogHeader>
        <div className="space-y-1.5">
          <Label htmlFor={reasonId}>
            Reason <span className="font-normal text-muted">(optional)</span>
          </Label>
          <Textarea
            id={reasonId}
            rows={2}
            value={question?.reason ?? ""}
            disabled={busy}
            placeholder={texts.placeholder}
            onChange={(event) => setReason(event.target.value)}
          />
        </div>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={busy}>Cancel</AlertDialogCancel>
          <Button variant="destructive" busy={busy} onClick={confirm}>
            {busy ? (texts.busy ?? "Sending…") : (texts.confirm ?? "Send deletion request")}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

/** The texts for an event that people know by a noun. */
function deletionTexts(noun: string): DeletionTexts {
  // With "comment" the title reads "Delete this comment?". The description doesn't depend on the
  // noun.
  return {
    title: `Delete this ${noun}?`,
    description:
      "This will send a deletion request (NIP-09). Not all relays honour deletion requests — the event may remain visible on some clients.",
    placeholder: `Why are you deleting this ${noun}?`,
  };
}

/** The button beside something of one's own that takes it back. */
export function DeletionRequestDialog({
  event,
  repoCoords,
  label,
  texts = deletionTexts(label ?? "event"),
}: {
  event: NostrEvent;
  repoCoords: readonly RepoCoordinate[];
  /** What the event is called, unless that goes without saying. */
  label?: string;
  texts?: DeletionTexts;
}) {
  const deletion = useEventDeletion(repoCoords);
  // Serves as both tooltip and accessible name, since the button shows just an icon. Without a
  // label it is "Delete", while the default texts speak of an "event".
  const name = label ? `Delete ${label}` : "Delete";
  // The dialog is mounted only while there is a question, so a page with many of these buttons
  // doesn't carry as many dialogs.
  return (
    <>
      <Button
        variant="ghost"
        size="icon"
        title={name}
        aria-label={name}
        className="text-muted hover:text-danger"
        onClick={() => deletion.ask(event)}
      >
        <Trash2 aria-hidden />
      </Button>
      {deletion.question && <DeletionDialog deletion={deletion} texts={texts} />}
    </>
  );
}
