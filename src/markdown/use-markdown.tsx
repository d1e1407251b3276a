import type { Element, Root } from "hast";
import { toJsxRuntime } from "hast-util-to-jsx-runtime";
import { type ComponentType, type JSX, memo, type ReactNode, useEffect, useState } from "react";
import { Fragment, jsx, jsxs } from "react/jsx-runtime";
import { forgetWithAccess } from "@/device/private-memory";
import { RecentMap } from "@/lib/recent-map";
import { useGrowingCount } from "@/ui/use-growing-count";
import { readApart } from "./markdown-reader";
import type { MarkdownReading, MarkdownText } from "./markdown-tree";

/** How the elements of a text are drawn; those left out stay as they are. */
export type TextElements = {
  [Name in keyof JSX.IntrinsicElements]?: ComponentType<JSX.IntrinsicElements[Name] & { node?: Element }>;
};

/** Whoever comes back to a text sees it at once. */
const lately = new RecentMap<MarkdownReading>(500, (reading) =>
  "parts" in reading ? reading.parts.length + 1 : 1,
);

forgetWithAccess(() => lately.clear());

function useReading(text: string, source: MarkdownText["source"]): MarkdownReading | undefined {
  const key = `${source} ${text}`;
  const [latest, setLatest] = useState<{ key: string; reading: MarkdownReading }>();
  const reading = latest?.key === key ? latest.reading : lately.get(key);
  const isRead = reading !== undefined;
  useEffect(() => {
    if (isRead) return;
    let leaving = false;
    readApart({ text, source }).then(
      (reading) => {
        if ("problem" in reading) console.warn("[markdown] The text stays plain:", reading.problem);
        lately.set(key, reading);
        if (!leaving) setLatest({ key, reading });
      },
      (error) =>
        setLatest(() => {
          throw error; // to the page's boundary, which knows what to do about missing parts
        }),
    );
    return () => {
      leaving = true;
    };
  }, [key, text, source, isRead]);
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
