/*
 * Shows the rule by which a lead maintainer is picked, in a popover shared by two small pieces of
 * the settings page. The pill hangs it on a badge, the row on an info icon beside the lead's name.
 * Both go through LeadHelp, which holds the open state.
 */
import { Info } from "lucide-react";
import { type ReactNode, useState } from "react";
import { badgeVariants } from "@/ui/controls/badge";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";

const LEAD_RULE_TEXT =
  "The lead maintainer is the confirmed maintainer listed by more confirmed maintainers than anyone else. If the top listing count is tied, there is no single lead maintainer.";

/** Opens under the pointer as well as on a press, since it only tells. */
function LeadHelp({ className, children }: { className: string; children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  // The trigger and the content both get these handlers, so the popover stays open while the
  // pointer rests on its text. With sideOffset 0 there is no gap to cross on the way there.
  const byPointer = {
    onPointerEnter: () => setIsOpen(true),
    onPointerLeave: () => setIsOpen(false),
  };
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger aria-label="How lead maintainers are chosen" className={className} {...byPointer}>
        {children}
      </PopoverTrigger>
      <PopoverContent side="top" sideOffset={0} className="text-sm" {...byPointer}>
        {LEAD_RULE_TEXT}
      </PopoverContent>
    </Popover>
  );
}

export function LeadPill() {
  return <LeadHelp className={badgeVariants({ className: "touch-target" })}>lead</LeadHelp>;
}

/** The lead's name, or that there is none. */
export function LeadMaintainerRow({ children }: { children?: ReactNode }) {
  // Whether children are given decides the wording, so a caller without a lead must pass nothing,
  // not an element that draws nothing.
  return (
    <p className="flex flex-wrap items-center gap-1.5 text-sm">
      {children ? "Lead maintainer" : "No lead maintainer"}
      <LeadHelp className="touch-target rounded-sm p-0.5 text-muted hover:text-ink">
        <Info aria-hidden className="size-4" />
      </LeadHelp>
      {children}
    </p>
  );
}
