import type { ReactNode } from "react";

const TURNING_SIGNS = /([\u202a-\u202e\u2066-\u2069])/;

/**
 * Some signs that nobody sees have browsers write what follows from right to left: code would read otherwise than it
 * runs, and the name of a program could end like that of a picture. So each of them shows, in a box of its own that keeps
 * it from turning anything.
 */
export function inWrittenOrder(text: string): ReactNode {
  if (!TURNING_SIGNS.test(text)) return text;
  return text.split(TURNING_SIGNS).map((part, index) => {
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
