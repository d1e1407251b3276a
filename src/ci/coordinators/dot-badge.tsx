import type { ReactNode } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";

const DOT_CLASSES = {
  live: "bg-open",
  ready: "bg-accent",
  offline: "bg-warning",
} as const;

export type DotTone = keyof typeof DOT_CLASSES;

/** Says in a word how a CI service is, with a dot to find it by. */
export function DotBadge({ tone, children }: { tone: DotTone; children: ReactNode }) {
  return (
    <Badge variant="outline">
      <span aria-hidden className={mergeClassNames("size-2 shrink-0 rounded-full", DOT_CLASSES[tone])} />
      {children}
    </Badge>
  );
}

/** The same on the edge of a picture. */
export function CornerDot({ tone, label }: { tone: DotTone; label: string }) {
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={mergeClassNames(
        "absolute right-0.5 bottom-0.5 size-4 rounded-full border-2 border-page",
        DOT_CLASSES[tone],
      )}
    />
  );
}
