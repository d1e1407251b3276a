import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";

/** Clicks tremble: only a pointer that has moved this far drags. */
const DRAG_STARTS_AFTER_PX = 6;

const STEPS: Record<string, -1 | 1> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

export function movedTo<T>(items: readonly T[], item: T, place: number): T[] {
  const others = items.filter((other) => other !== item);
  return [...others.slice(0, place), item, ...others.slice(place)];
}

/**
 * Lets people put items into another order by their handles: by dragging them, or with the space bar and the arrow keys.
 * Meanwhile items are placed by CSS, since one that moves in the document would lose the pointer and the focus.
 */
export function useSortable<Id extends string>(ids: readonly Id[], onDrop: (id: Id, place: number) => void) {
  const elements = useRef(new Map<Id, HTMLElement>());
  const start = useRef<{ x: number; y: number }>(undefined);
  const [lifted, setLifted] = useState<{ id: Id; place: number }>();
  const order = lifted ? movedTo(ids, lifted.id, lifted.place) : ids;

  function placeUnder({ clientX: x, clientY: y }: PointerEvent): number {
    return order.findIndex((id) => {
      const box = elements.current.get(id)?.getBoundingClientRect();
      return box && x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
    });
  }
  function putDown() {
    start.current = undefined;
    setLifted(undefined);
  }
  function drop() {
    putDown();
    if (lifted && ids[lifted.place] !== lifted.id) onDrop(lifted.id, lifted.place);
  }

  const handleOf = (id: Id) => ({
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = { x: event.clientX, y: event.clientY };
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (!start.current) return;
      const { x, y } = start.current;
      if (!lifted && Math.hypot(event.clientX - x, event.clientY - y) < DRAG_STARTS_AFTER_PX) return;
      const place = placeUnder(event);
      if (!lifted || (place !== -1 && place !== lifted.place))
        setLifted({ id, place: place === -1 ? ids.indexOf(id) : place });
    },
    onPointerUp: drop,
    onPointerCancel: putDown,
    onBlur: putDown,
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const step = STEPS[event.key];
      if (event.key === " " || event.key === "Enter") {
        if (lifted) drop();
        else setLifted({ id, place: ids.indexOf(id) });
      } else if (lifted && step) {
        const place = Math.min(Math.max(lifted.place + step, 0), ids.length - 1);
        setLifted({ id, place });
      } else if (lifted && event.key === "Escape") putDown();
      else return;
      event.preventDefault();
    },
  });
  return {
    liftedId: lifted?.id,
    /** For those who don't see it. */
    announcement: lifted ? `Position ${lifted.place + 1} of ${ids.length}` : "",
    itemOf: (id: Id) => ({
      ref: (element: HTMLElement | null) => {
        if (element) elements.current.set(id, element);
        else elements.current.delete(id);
      },
      style: { order: order.indexOf(id) },
    }),
    handleOf,
  };
}
