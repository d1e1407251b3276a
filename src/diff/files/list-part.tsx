import { type ReactNode, useState } from "react";
import { useNearViewport } from "@/ui/use-near-viewport";

/**
 * A part of a long list, drawn once people come near it. Until then its bare text keeps the place, so that they find
 * it when they search the page. All of ten thousand rows would hold the page up, at the latest when it is left.
 */
export function ListPart({
  as: Element = "div",
  wanted,
  text,
  height,
  rowHeight,
  className,
  children,
}: {
  as?: "div" | "li";
  /** Draw it at once. */
  wanted: boolean;
  text: string;
  /** In pixels, like that of a row. */
  height: number;
  rowHeight: number;
  className: string;
  children: () => ReactNode;
}) {
  const { ref, isNear } = useNearViewport<HTMLElement>();
  const [drawn, setDrawn] = useState(wanted);
  if (!drawn && (wanted || isNear)) setDrawn(true);
  if (drawn) return children();
  return (
    <Element
      ref={ref}
      className={`overflow-clip [content-visibility:auto] ${className}`}
      style={{ height, lineHeight: `${rowHeight}px`, containIntrinsicHeight: `${height}px` }}
    >
      {text}
    </Element>
  );
}
