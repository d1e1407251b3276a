import { useLayoutEffect, useRef, useState } from "react";

/**
 * Keeps the rows of a list where they are while somebody points at one or has reached it with the keyboard: what
 * joins meanwhile waits below them. Another `subject` is another list.
 */
export function useSteadyRows<Row>(rows: readonly Row[], idOf: (row: Row) => string, subject: unknown) {
  const [isPointedAt, setPointedAt] = useState(false);
  const [hasFocus, setFocus] = useState(false);
  const shown = useRef<{ rows: readonly Row[]; subject: unknown }>(undefined);

  const isHeld = (isPointedAt || hasFocus) && shown.current?.subject === subject;
  const steady = isHeld && shown.current ? inEarlierOrder(shown.current.rows, rows, idOf) : rows;
  useLayoutEffect(() => {
    shown.current = { rows: steady, subject };
  });
  return {
    rows: steady,
    /** For the element that holds the rows. */
    handlers: {
      // A pointer that merely rests where the list appears doesn't aim at anything.
      onPointerMove: () => setPointedAt(true),
      onPointerDown: () => setPointedAt(true),
      onPointerLeave: () => setPointedAt(false),
      onFocus: () => setFocus(true),
      onBlur: () => setFocus(false),
    },
  };
}

function inEarlierOrder<Row>(
  earlier: readonly Row[],
  rows: readonly Row[],
  idOf: (row: Row) => string,
): readonly Row[] {
  const joining = new Map(rows.map((row) => [idOf(row), row]));
  const kept = earlier.map((row) => {
    const id = idOf(row);
    const current = joining.get(id) ?? row;
    joining.delete(id);
    return current;
  });
  return [...kept, ...joining.values()];
}
