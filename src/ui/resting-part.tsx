import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { mergeClassNames } from "./class-names";
import { atUsualSize, rem } from "./rem";
import { watchDistance } from "./shared-intersections";

/** So that people who scroll quickly don't catch parts resting. */
const watch = watchDistance(600);

/**
 * Stands for a text in a window of this width, where its rows wrap as they did. The text itself may be private, and must not
 * stay in memory.
 */
function keyOf(text: string): number {
  let key = window.innerWidth;
  for (let place = 0; place < text.length; place++) key = (Math.imul(key, 31) + text.charCodeAt(place)) | 0;
  return key;
}

/** How high each text was once drawn. Whoever comes back to a list finds it as long as it was, and so their place. */
const drawnHeights = new Map<number, number>();

interface RestingPartProps {
  /** What keeps the place meanwhile, so that people find it when they search the page. */
  text: string;
  /** In pixels at the usual size of text, like that of a row. */
  height: number;
  rowHeight: number;
  className?: string;
  children: () => ReactNode;
}

/**
 * A part of a list that may be thousands of rows long and change with each letter that somebody types: it is drawn only
 * while people are near it, and bare text otherwise.
 */
export function RestingPart({ text, height, rowHeight, className, children }: RestingPartProps) {
  const box = useRef<HTMLDivElement>(null);
  const [{ isNear, stretch }, setState] = useState(() => ({
    isNear: false,
    stretch: (drawnHeights.get(keyOf(text)) ?? height) / height,
  }));
  const noteHeight = useEffectEvent((drawnHeight: number) => {
    if (isNear && drawnHeight > 0) drawnHeights.set(keyOf(text), atUsualSize(drawnHeight));
  });
  const noteLastHeight = useEffectEvent((element: HTMLElement) => {
    // Measuring has the whole page laid out anew, so the many that rest are left out.
    if (isNear) noteHeight(element.offsetHeight);
  });
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    // Where people look from the start is drawn before anybody sees bare text.
    const { top, bottom } = element.getBoundingClientRect();
    if (bottom > 0 && top < window.innerHeight) setState((before) => ({ ...before, isNear: true }));
    const unwatch = watch(
      element,
      ({ isIntersecting: nowNear, boundingClientRect: { height: drawnHeight } }) => {
        if (!nowNear && element.contains(document.activeElement)) return; // the keyboard goes on from there
        noteHeight(drawnHeight);
        setState((before) => {
          if (before.isNear === nowNear) return before;
          // Rows are higher where they wrap: the part goes on taking the room that it took.
          return { isNear: nowNear, stretch: nowNear ? before.stretch : atUsualSize(drawnHeight) / height };
        });
      },
    );
    return () => {
      noteLastHeight(element);
      unwatch();
    };
  }, [height]);
  return (
    <div
      ref={box}
      className={mergeClassNames(
        className,
        !isNear && "overflow-clip px-4 whitespace-pre [content-visibility:auto]",
      )}
      style={isNear ? undefined : { height: rem(height * stretch), lineHeight: rem(rowHeight * stretch) }}
    >
      {isNear ? children() : text}
    </div>
  );
}
