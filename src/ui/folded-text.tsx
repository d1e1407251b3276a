import { type ReactNode, useState } from "react";
import { firstRows } from "@/lib/excerpt";
import { Button } from "./controls/button";

interface FoldedTextProps {
  text: string;
  /** How much shows of a text that is more than twice as long. */
  rows: number;
  children: (shown: string) => ReactNode;
}

/** Some texts would push all others out of sight, and take seconds to draw: the rest of theirs comes when asked for. */
export function FoldedText({ text, rows, children }: FoldedTextProps) {
  const [isOpen, setOpen] = useState(false);
  if (isOpen || firstRows(text, 2 * rows).length === text.length) return children(text);
  return (
    <>
      {children(firstRows(text, rows))}
      <Button variant="outline" size="sm" className="self-start" onClick={() => setOpen(true)}>
        Show the whole text
      </Button>
    </>
  );
}
