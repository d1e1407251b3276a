import type { Element, Root } from "hast";
import { toJsxRuntime } from "hast-util-to-jsx-runtime";
import { type ComponentType, type JSX, memo, type ReactNode, useEffect, useState } from "react";
import { Fragment, jsx, jsxs } from "react/jsx-runtime";
import { useGrowingCount } from "@/ui/use-growing-count";
import type { MarkdownReading, MarkdownText } from "./markdown-tree";
import { knownReading, readText } from "./text-readings";

/** How the elements of a text are drawn; those left out stay as they are. */
export type TextElements = {
  [Name in keyof JSX.IntrinsicElements]?: ComponentType<JSX.IntrinsicElements[Name] & { node?: Element }>;
};

function useReading(text: string, source: MarkdownText["source"]): MarkdownReading | undefined {
  const [latest, setLatest] = useState<MarkdownText & { reading: MarkdownReading }>();
  const isLatest = latest?.text === text && latest.source === source;
  const reading = isLatest ? latest.reading : knownReading({ text, source });
  const isRead = reading !== undefined;
  useEffect(() => {
    if (isRead) return;
    let leaving = false;
    readText({ text, source }).then(
      (reading) => !leaving && setLatest({ text, source, reading }),
      (error) =>
        setLatest(() => {
          throw error; // to the page's boundary, which knows what to do about missing parts
        }),
    );
    return () => {
      leaving = true;
    };
  }, [text, source, isRead]);
  return reading;
}

const NO_PARTS: readonly Root[] = [];

/** The place that is kept is that of the names which will stand there. */
function withShortIds(text: string): string {
  return text.replace(/(nostr:n[a-z]+1[a-z0-9]{6})[a-z0-9]+/g, "$1…");
}

/** The text as elements, and whether all of them are there: a long one is drawn part by part. */
export function useMarkdown(
  text: string,
  source: MarkdownText["source"],
  elements: TextElements,
): { drawn: ReactNode; complete: boolean } {
  const reading = useReading(text, source);
  const parts = reading && "parts" in reading ? reading.parts : NO_PARTS;
  const shown = useGrowingCount(parts.length, parts, { first: 1, step: 1 });
  if (reading === undefined)
    return {
      drawn: (
        <p className="unread-text">
          <span>{withShortIds(text)}</span>
        </p>
      ),
      complete: false,
    };
  if ("problem" in reading) return { drawn: <p className="whitespace-pre-wrap">{text}</p>, complete: true };
  const drawn = parts.slice(0, shown).map((part, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
    <Part key={index} part={part} elements={elements} />
  ));
  return { drawn, complete: shown >= parts.length };
}

/** Making elements takes long: it happens when the text changes, and only then. */
const Part = memo(function Part({ part, elements }: { part: Root; elements: TextElements }) {
  return toJsxRuntime(part, { Fragment, jsx, jsxs, components: elements, passNode: true });
});
