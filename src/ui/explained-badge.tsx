/*
 * Joins a badge and a tooltip. Through `asChild` the badge itself becomes the trigger, without a
 * button around it, and `words` fill the floating text.
 */
import type { ReactNode } from "react";
import { Badge } from "./controls/badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "./controls/tooltip";

/** A badge whose word alone doesn't say enough. */
export function ExplainedBadge({ words, children }: { words: string; children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge className="relative">{children}</Badge>
      </TooltipTrigger>
      <TooltipContent>{words}</TooltipContent>
    </Tooltip>
  );
}
