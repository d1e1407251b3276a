/*
 * Lists labels in a wrapping row, at first no more than a fixed number, with a button that reveals
 * the others; the caller decides how a label is drawn.
 */
import { type ReactNode, useState } from "react";
import { countedText } from "@/lib/number-text";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";

/** How many show before somebody asks for the others. */
const FIRST_LABELS = 50;

/** The labels of an item, of which its author can give it hundreds. */
export function LabelList({
  labels,
  name,
  className,
  children,
}: {
  /**
   * The labels double as React keys, so the same one must not occur twice.
   */
  labels: readonly string[];
  name?: string;
  className?: string;
  children: (label: string) => ReactNode;
}) {
  // Goes from false to true and not back: once opened, the list stays whole until it is unmounted.
  const [isWhole, setWhole] = useState(false);
  // With 120 labels, 50 show and the button offers 70 more. With exactly 50 both lengths are equal
  // and no button appears.
  const shown = isWhole ? labels : labels.slice(0, FIRST_LABELS);
  return (
    <ul
      aria-label={name}
      className={mergeClassNames("flex min-w-0 flex-wrap items-center gap-1.5", className)}
    >
      {shown.map((label) => (
        <li key={label} className="flex max-w-full">
          {children(label)}
        </li>
      ))}
      {labels.length > shown.length && (
        <li>
          <Button
            variant="ghost"
            size="sm"
            className="-my-1 h-auto whitespace-normal"
            onClick={() => setWhole(true)}
          >
            Show {countedText(labels.length - shown.length, "more label")}
          </Button>
        </li>
      )}
    </ul>
  );
}
