import { type ReactNode, useCallback, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { workInTurn } from "@/lib/hand-back-thread";
import { mergeClassNames } from "./class-names";
import { drawnHeight, freeHeight, keepHeight } from "./part-heights";
import { rem } from "./rem";
import { watchDistance } from "./shared-intersections";
import { useGrowingCount } from "./use-growing-count";
import { watchArrival } from "./use-near-viewport";

/**
 * How many parts of a list to draw wherever people look: all of an ordinary one, a few at a time. Ten thousand rows
 * would hold the page up, at the latest when it is left.
 */
export function useDrawnParts(total: number, { first, most }: { first: number; most: number }): number {
  return useGrowingCount(Math.min(total, most), null, { first, step: 1 });
}

function isInWindow(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/** So that people who scroll quickly don't catch parts resting. */
const NEAR = 600;

function watchLeaving(element: Element, distance: number, onLeft: () => void): () => void {
  let isFar = false;
  const unwatch = watchDistance(element, distance, ({ isIntersecting, boundingClientRect }) => {
    isFar = !isIntersecting && boundingClientRect.height > 0;
    // Who leaps to the end of a list leaves a hundred parts behind: the page has its turn in between.
    if (isFar) workInTurn(() => isFar && flushSync(onLeft));
  });
  return () => {
    isFar = false;
    unwatch();
  };
}

interface ListPartProps {
  as?: "div" | "li";
  /** Draws it wherever people are. */
  wanted?: boolean;
  /** Stands there while the part rests, so that people find it when they search the page. */
  text: string;
  /** Tells the part from others with the same text. */
  name?: string;
  /** In pixels at the usual size of text, like that of a row. One that rests again remembers better what it takes. */
  height: number;
  rowHeight: number;
  /** Of the text. */
  className: string;
  /** How many pixels people have to leave it behind until it rests again. Without that, it stays drawn. */
  restsBeyond?: number;
  children: () => ReactNode;
}

/**
 * A part of a long list, which rests until people come near it. One that rests again is one element, and stays drawn
 * once somebody has done something in it.
 */
export function ListPart({
  as: Element = "div",
  wanted = false,
  text,
  name = text,
  height,
  rowHeight,
  className,
  restsBeyond,
  children,
}: ListPartProps) {
  const [isDrawn, setDrawn] = useState(wanted);
  if (wanted && !isDrawn) setDrawn(true);
  const isTouched = useRef(false);
  const wasLeft = useRef(false);

  const awaitReader = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    // To measure each of hundreds that are left would have the page laid out as often.
    if (wasLeft.current || !isInWindow(element)) return watchArrival(element, NEAR, () => setDrawn(true));
    setDrawn(true); // before anybody sees the text
    return undefined;
  }, []);

  const stays = wanted || restsBeyond === Number.POSITIVE_INFINITY;
  const follow = useCallback(
    (element: HTMLElement | null) => {
      if (!element || restsBeyond === undefined) return undefined;
      const letGo = keepHeight(element, name);
      if (stays) return letGo;
      const unwatch = watchLeaving(element, restsBeyond, () => {
        if (isTouched.current) return;
        wasLeft.current = true;
        setDrawn(false);
      });
      return () => {
        unwatch();
        letGo();
      };
    },
    [name, restsBeyond, stays],
  );
  if (!isDrawn) {
    const heightBefore = restsBeyond === undefined ? undefined : drawnHeight(name);
    return (
      <Element
        key="text"
        ref={awaitReader}
        className={mergeClassNames("overflow-clip [content-visibility:auto]", className)}
        style={{ height: rem(heightBefore ?? height), lineHeight: rem(rowHeight) }}
      >
        {text}
      </Element>
    );
  }
  if (restsBeyond === undefined) return children();
  const touch = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    isTouched.current = true;
    freeHeight(currentTarget);
  };
  return (
    <Element key="part" ref={follow} onMouseDownCapture={touch} onFocusCapture={touch}>
      {children()}
    </Element>
  );
}
