import { type ReactNode, useEffect, useRef, useState } from "react";
import { mergeClassNames } from "../class-names";

/**
 * Scrolls wide content sideways, with a scrollbar that stays on screen while the content's own end is below it.
 * What stands around it must clip with `overflow-clip`, if at all: `overflow-hidden` would hold the bar back.
 */
export function StickyHorizontalScrollbar({
  children,
  className = "overflow-x-auto",
}: {
  children: ReactNode;
  className?: string;
}) {
  const content = useRef<HTMLDivElement>(null);
  const bar = useRef<HTMLDivElement>(null);
  /** Set while one side follows the other, so that it isn't followed back. */
  const following = useRef(false);
  const [overflowWidth, setOverflowWidth] = useState<number | null>(null);

  useEffect(() => {
    const box = content.current;
    if (!box) return;
    const observer = new ResizeObserver(() =>
      setOverflowWidth(box.scrollWidth > box.clientWidth ? box.scrollWidth : null),
    );
    observer.observe(box);
    const inner = box.querySelector("table") ?? box.firstElementChild;
    if (inner) observer.observe(inner);
    return () => observer.disconnect();
  }, []);

  const follow = (from: HTMLElement | null, to: HTMLElement | null) => {
    if (following.current) {
      following.current = false;
      return;
    }
    if (!from || !to) return;
    const before = to.scrollLeft;
    to.scrollLeft = from.scrollLeft;
    following.current = to.scrollLeft !== before;
  };

  return (
    <div className="relative">
      <div
        ref={content}
        className={mergeClassNames("[scrollbar-width:none]", className)}
        onScroll={() => follow(content.current, bar.current)}
      >
        {children}
      </div>
      {overflowWidth !== null && (
        <div
          ref={bar}
          aria-hidden
          className="sticky bottom-0 z-10 h-3 overflow-x-auto overflow-y-hidden [scrollbar-width:thin] pointer-coarse:hidden"
          onScroll={() => follow(bar.current, content.current)}
        >
          <div className="h-px" style={{ width: overflowWidth }} />
        </div>
      )}
    </div>
  );
}
