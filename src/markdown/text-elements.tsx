/*
 * Maps Markdown elements to the components that draw them, passing on just the properties each one
 * names. Tables get a wrapper of their own, so that a wide one scrolls within the text instead of
 * widening the page.
 */
import type { ComponentProps } from "react";
import { Quote } from "./alert-quote";
import { PlainCode, WrappableCodeBlock } from "./code-block";
import type { TextElements } from "./use-markdown";
import { useScrollsSideways } from "./use-scrolls-sideways";

function ScrollingTable({ dir, children }: Pick<ComponentProps<"table">, "dir" | "children">) {
  // Only a table that really overflows becomes a stop for the Tab key, with a role and a label;
  // keyboard users need the focus to scroll it, and would otherwise stop at each table for
  // nothing.
  const { ref, scrolls } = useScrollsSideways<HTMLDivElement>();
  return (
    <div
      ref={ref}
      dir={dir}
      className="overflow-x-auto"
      {...(scrolls && { tabIndex: 0, role: "group", "aria-label": "Table" })}
    >
      <table>{children}</table>
    </div>
  );
}

/** What looks the same in long texts and in discussions. */
export const TEXT_ELEMENTS: TextElements = {
  table: ({ dir, children }) => <ScrollingTable dir={dir}>{children}</ScrollingTable>,
  blockquote: ({ className, dir, children }) => (
    <Quote className={className} dir={dir}>
      {children}
    </Quote>
  ),
  code: ({ className, children }) => <PlainCode className={className}>{children}</PlainCode>,
  pre: ({ children }) => <WrappableCodeBlock>{children}</WrappableCodeBlock>,
  // The only inputs that get here are those of task lists.
  input: ({ checked }) => (
    <input
      type="checkbox"
      checked={checked}
      disabled
      aria-label={checked ? "Completed task" : "Incomplete task"}
    />
  ),
};
