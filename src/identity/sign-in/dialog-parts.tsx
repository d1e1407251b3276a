/*
 * Draws the heading row and the round icon badge that sign-in screens share, from props alone and
 * without state.
 */
import { ArrowLeft, type LucideIcon } from "lucide-react";
import { Button } from "@/ui/controls/button";
import { DialogHeader, DialogTitle } from "@/ui/controls/dialog";

/** What the steps of signing in and signing up have in common. */

export function DialogHeading({ title, onBack }: { title: string; onBack?: (() => void) | undefined }) {
  // Without `onBack` the title stands alone; what going back means is up to the caller.
  return (
    <DialogHeader className="min-h-8 shrink-0 flex-row items-center gap-1 pr-8 text-left">
      {onBack && (
        <Button variant="ghost" size="icon" aria-label="Back" className="-my-2 -ml-2" onClick={onBack}>
          <ArrowLeft aria-hidden />
        </Button>
      )}
      <DialogTitle className="max-sm:mx-0">{title}</DialogTitle>
    </DialogHeader>
  );
}

/**
 * Renamed to `Icon` because JSX takes a lowercase tag for a plain HTML element.
 */
export function DialogSymbol({ icon: Icon }: { icon: LucideIcon }) {
  return (
    <div className="mx-auto my-2 flex size-14 items-center justify-center rounded-full bg-accent-soft text-accent">
      <Icon className="size-6" aria-hidden />
    </div>
  );
}
