import { type ReactNode, useCallback, useState } from "react";
import { useNearEnd } from "./use-near-end";

/** Some screens full. */
const SHOWN_AT_ONCE = 60;

interface GrowingListProps<Item> {
  items: readonly Item[];
  /** Draws the list with as many of its items as are shown. */
  children: (shown: readonly Item[]) => ReactNode;
}

/** The first items of a list that may hold thousands; the next ones come as people get near its end. */
export function GrowingList<Item>({ items, children }: GrowingListProps<Item>) {
  const [count, setCount] = useState(SHOWN_AT_ONCE);
  const showMore = useCallback(() => setCount(count + SHOWN_AT_ONCE), [count]);
  return (
    <>
      {children(items.slice(0, count))}
      {items.length > count && <EndOfShown key={count} onNear={showMore} />}
    </>
  );
}

function EndOfShown({ onNear }: { onNear: () => void }) {
  return <div ref={useNearEnd<HTMLDivElement>(onNear, "600px 0px")} className="h-px" />;
}
