/*
 * Styled containers for a bordered surface, and the rows of a definition list, all plain markup
 * without state.
 */
import type { ComponentProps, ReactNode } from "react";
import { mergeClassNames } from "../class-names";

export function Card({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      className={mergeClassNames("rounded-lg border bg-surface text-ink shadow-xs", className)}
      {...rest}
    />
  );
}

/**
 * No padding at the top: content that stands first in a card touches its upper edge unless the
 * caller's classes add some.
 */
export function CardContent({ className, ...rest }: ComponentProps<"div">) {
  return <div className={mergeClassNames("p-4 pt-0", className)} {...rest} />;
}

/** One row of a `<dl>`: the term and what it stands for. */
export function DefinitionRow({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <div className="grid gap-x-4 py-1 text-sm sm:grid-cols-[10rem_minmax(0,1fr)]">
      <dt className="text-muted">{label}</dt>
      <dd className="min-w-0">{children}</dd>
    </div>
  );
}
