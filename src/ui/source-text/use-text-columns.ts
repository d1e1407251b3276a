import { type RefObject, useLayoutEffect, useState } from "react";

/** How many characters of its font fit beside one another in the element. */
export function useTextColumns(element: RefObject<HTMLElement | null>): number {
  const [columns, setColumns] = useState(100);
  // Before the first paint: the way to a linked line is measured with it.
  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    const pen = document.createElement("canvas").getContext("2d");
    if (!pen) return;
    const { fontSize, fontFamily } = getComputedStyle(box);
    pen.font = `${fontSize} ${fontFamily}`;
    const characterWidth = pen.measureText("0").width;
    const measure = () => setColumns(Math.floor(box.clientWidth / characterWidth));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, [element]);
  return columns;
}
