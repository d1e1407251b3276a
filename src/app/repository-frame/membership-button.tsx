import { type ReactNode, useState } from "react";
import type { MembershipIntent, MembershipMutation } from "@/admin/membership/membership-intent";
import { RefusalText } from "@/admin/membership/refusal-text";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";

interface MembershipButtonProps {
  /** Undefined as long as membership can't be changed here at all. */
  membership: MembershipMutation | undefined;
  intent: MembershipIntent;
  disabled?: boolean;
  variant?: "default" | "outline";
  /** What the button says once the change is published. */
  doneText: string;
  onDone?: () => void;
  /** Asked first. */
  question?: { title: string; text: ReactNode; yes: string } | undefined;
  children: ReactNode;
}

/** Publishes a membership change. How it failed is told beside the buttons, by `MembershipNews`. */
export function MembershipButton(props: MembershipButtonProps) {
  const { membership, intent, disabled = false, variant, doneText, onDone, question, children } = props;
  const [isDone, setIsDone] = useState(false);
  const pending = membership?.pendingIntent;
  const publish = async () => {
    membership?.clearFailure();
    try {
      await membership?.mutate(intent);
    } catch {
      return; // `failure` tells it
    }
    setIsDone(true);
    toast({ title: doneText }); // the banner around the button may be gone by now
    onDone?.();
  };
  const button = (
    <Button
      size="sm"
      variant={variant}
      busy={pending !== undefined && JSON.stringify(pending) === JSON.stringify(intent)}
      disabled={disabled || isDone || !membership?.enabled || pending !== undefined}
      onClick={question ? undefined : publish}
    >
      {isDone ? doneText : children}
    </Button>
  );
  if (!question) return button;
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>{button}</AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{question.title}</AlertDialogTitle>
          <AlertDialogDescription asChild>
            <div className="space-y-2 text-left">{question.text}</div>
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <AlertDialogAction onClick={publish}>{question.yes}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

interface MembershipNewsProps {
  membership: MembershipMutation | undefined;
  basePath: string;
}

/** What a change waits for, and why it failed. */
export function MembershipNews({ membership, basePath }: MembershipNewsProps) {
  if (membership?.waitingFor !== undefined)
    return (
      <p role="status" className="text-muted">
        {membership.waitingFor}
      </p>
    );
  if (!membership?.failure) return null;
  return (
    <p role="alert" className="text-danger">
      <RefusalText text={membership.failure.message} basePath={basePath} />
    </p>
  );
}
