import { MessageSquarePlus, Plus } from "lucide-react";
import { type RefObject, useEffect, useState } from "react";
import { Button } from "@/ui/controls/button";
import type { DiffLineKey } from "../selection/diff-selection";

const LABELS = { title: "Add a comment", "aria-label": "Add inline comment" };

/** Begins a comment on the selected lines. */
export function AddCommentButton({ onAdd }: { onAdd: () => void }) {
  return (
    <Button
      variant="ghost"
      size="icon"
      className="size-7 text-muted"
      {...LABELS}
      onMouseDown={(event) => event.stopPropagation()}
      onClick={onAdd}
    >
      <MessageSquarePlus aria-hidden />
    </Button>
  );
}

interface Place {
  key: DiffLineKey;
  /** In pixels, from the corner of what holds the lines. */
  top: number;
  left: number;
}

const SIZE = 22;

/**
 * Begins a comment on the line that the mouse points at. One button goes along with the mouse: a diff may have
 * thousands of lines.
 */
export function AddCommentMark({
  lines,
  lineOrder,
  onAdd,
}: {
  lines: RefObject<HTMLElement | null>;
  lineOrder: readonly DiffLineKey[];
  onAdd: (key: DiffLineKey) => void;
}) {
  const [place, setPlace] = useState<Place>();
  useEffect(() => {
    const holder = lines.current;
    if (!holder) return;
    const leaving = new AbortController();
    const follow = ({ target, pointerType, buttons }: PointerEvent) => {
      if (!(target instanceof Element) || target.closest("[data-comment-mark]")) return;
      const row = target.closest<HTMLElement>("[data-line-key]");
      const key = lineOrder.find((key) => key === row?.dataset.lineKey);
      const gutter = row?.querySelector("[data-line-number]")?.getBoundingClientRect();
      // Whoever drags is selecting lines, and a finger does that by their numbers.
      if (!key || !gutter || buttons !== 0 || pointerType !== "mouse") return setPlace(undefined);
      const { top, left } = holder.getBoundingClientRect();
      setPlace({ key, top: gutter.top - top, left: gutter.right - left - SIZE });
    };
    holder.addEventListener("pointerover", follow, leaving);
    holder.addEventListener("pointerdown", follow, leaving);
    holder.addEventListener("pointerleave", () => setPlace(undefined), leaving);
    return () => leaving.abort();
  }, [lines, lineOrder]);
  if (!place) return null;
  const { key, top, left } = place;
  return (
    <button
      type="button"
      tabIndex={-1} // by keyboard, Enter on a line does it
      data-comment-mark
      {...LABELS}
      className="absolute z-3 grid place-items-center rounded-md bg-accent-fill text-on-accent shadow-float"
      style={{ top, left, width: SIZE, height: SIZE }}
      onClick={() => {
        setPlace(undefined);
        onAdd(key);
      }}
    >
      <Plus className="size-4" aria-hidden />
    </button>
  );
}
