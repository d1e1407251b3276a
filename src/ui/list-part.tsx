import { type ReactNode, useState } from "react";
import { rem } from "./rem";
import { useGrowingCount } from "./use-growing-count";
import { useNearViewport } from "./use-near-viewport";

/**
 * How many parts of a list to draw wherever people look: all of an ordinary one, a few at a time. Ten thousand rows
 * would hold the page up, at the latest when it is left.
 */
export function useDrawnParts(total: number, { first, most }: { first: number; most: number }): number {
  return useGrowingCount(Math.min(total, most), null, { first, step: 1 });
}

/**
 * A part of a long list. Until it is wanted or people come near it, its bare text keeps the place, so that they find
 * it when they search the page.
 */
export function ListPart({
  as: Element = "div",
  wanted,
  text,
  height,
  rowHeight,
  className,
  atOnce = false,
  children,
}: {
  as?: "div" | "li";
  wanted: boolean;
  text: string;
  /** In pixels at the usual size of text, like that of a row. */
  height: number;
  rowHeight: number;
  className: string;
  /** Draws what is in view before anybody sees the bare text: for parts that are quickly drawn. */
  atOnce?: boolean;
  children: () => ReactNode;
}) {
  const { ref, isNear } = useNearViewport<HTMLElement>({ atOnce });
  const [drawn, setDrawn] = useState(wanted);
  if (!drawn && (wanted || isNear)) setDrawn(true);
  if (drawn) return children();
  return (
    <Element
      ref={ref}
      className={`overflow-clip [content-visibility:auto] ${className}`}
      style={{ height: rem(height), lineHeight: rem(rowHeight), containIntrinsicHeight: rem(height) }}
    >
      {text}
    </Element>
  );
}
