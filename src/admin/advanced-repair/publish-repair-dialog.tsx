import { useId, useState } from "react";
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
import { Checkbox } from "@/ui/controls/checkbox";

interface PublishRepairDialogProps {
  identifier: string;
  isOpen: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

export function PublishRepairDialog({ identifier, isOpen, onCancel, onConfirm }: PublishRepairDialogProps) {
  return (
    <AlertDialog open={isOpen} onOpenChange={onCancel}>
      <AlertDialogContent>
        {/* Made anew each time the dialog opens, so that the box isn't ticked. */}
        <Confirmation identifier={identifier} onConfirm={onConfirm} />
      </AlertDialogContent>
    </AlertDialog>
  );
}

function Confirmation({ identifier, onConfirm }: Pick<PublishRepairDialogProps, "identifier" | "onConfirm">) {
  const id = useId();
  const [isReviewed, setIsReviewed] = useState(false);
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>Publish rewritten role records?</AlertDialogTitle>
        <AlertDialogDescription>
          This rewrites your signed membership history for {identifier}. Other clients resolve authority from
          what you publish, not from this preview. Every non-membership tag is carried over, the repository
          keeps its present name and description, and the deprecated maintainers projection is regenerated
          from your edited records.
        </AlertDialogDescription>
      </AlertDialogHeader>
      <div className="flex items-start gap-3 text-sm">
        <Checkbox
          id={id}
          aria-label="Confirm you reviewed the preview"
          className="mt-0.5"
          checked={isReviewed}
          onCheckedChange={(checked) => setIsReviewed(checked === true)}
        />
        <label htmlFor={id}>
          I have reviewed the preview above and understand this replaces the role records of my announcement.
        </label>
      </div>
      <AlertDialogFooter>
        <AlertDialogCancel>Cancel</AlertDialogCancel>
        <Button variant="destructive" disabled={!isReviewed} onClick={onConfirm}>
          Publish replacement
        </Button>
      </AlertDialogFooter>
    </>
  );
}
