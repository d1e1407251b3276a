import type { ReactNode } from "react";
import { TURNING_SIGNS } from "@/lib/readable-name";

const ONE_SIGN = new RegExp(`(${TURNING_SIGNS.source})`);

/**
 * Code would read otherwise than it runs, and the name of a program could end like that of a picture. So each sign that
 * turns text shows, in a box of its own that keeps it from turning anything.
 */
export function inWrittenOrder(text: string): ReactNode {
  if (!ONE_SIGN.test(text)) return text;
  return text.split(ONE_SIGN).map((part, index) => {
    if (index % 2 === 0) return part;
    return (
      <span
        // biome-ignore lint/suspicious/noArrayIndexKey: a sign is its place in the text
        key={index}
        title="A hidden sign that changes the order in which text is shown"
        data-sign={`U+${part.charCodeAt(0).toString(16).toUpperCase()}`}
        className="inline-block rounded-sm bg-danger px-0.5 text-surface before:content-[attr(data-sign)]"
      >
        {part}
      </span>
    );
  });
}
