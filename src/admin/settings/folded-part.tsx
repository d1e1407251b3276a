/*
 * Draws a foldable group of settings under a heading with an icon, a title and a remark in
 * brackets.
 */
import { ChevronRight, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { Badge } from "@/ui/controls/badge";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";

interface FoldedPartProps {
  icon: LucideIcon;
  title: string;
  remark: string;
  /**
   * How many entries the group holds. Above zero it starts open, and its badge shows while folded.
   * It sets the starting state only: adding the first entry or removing the last later on doesn't
   * fold or unfold the group.
   */
  count: number;
  children: ReactNode;
}

/** Settings that few repositories need: open where there are some. */
export function FoldedPart({ icon: Icon, title, remark, count, children }: FoldedPartProps) {
  return (
    <Collapsible defaultOpen={count > 0} className="group/part">
      <CollapsibleTrigger className="flex min-h-9 w-full items-center gap-2 text-left text-sm font-medium">
        <ChevronRight
          aria-hidden
          className="size-4 text-muted transition-transform group-data-[state=open]/part:rotate-90"
        />
        <Icon aria-hidden className="size-4 text-muted" />
        {title} <span className="font-normal text-muted">({remark})</span>
        {count > 0 && (
          <Badge variant="secondary" className="group-data-[state=open]/part:hidden">
            {count}
          </Badge>
        )}
      </CollapsibleTrigger>
      <CollapsibleContent className="space-y-3 pt-2 pl-6">{children}</CollapsibleContent>
    </Collapsible>
  );
}
