import { Fragment, type ReactNode } from "react";
import { beginningOf } from "@/lib/excerpt";
import { mergeClassNames } from "./class-names";
import { inWrittenOrder } from "./source-text/written-order";

/** No line has room for more. */
const MOST_CHARACTERS = 500;

/** What a `Name` shows, for links and headings that are cut themselves. */
export function nameText(name: string): ReactNode {
  return inWrittenOrder(beginningOf(name, MOST_CHARACTERS));
}

/**
 * What somebody chose to call something: a file, a branch, an issue. However long, it takes one line, and signs that would
 * have it read otherwise show.
 */
export function Name({
  children,
  className,
  dir,
}: {
  children: string;
  className?: string;
  /** For a title. Names of files and branches run from the left, or their endings would come first. */
  dir?: "auto";
}) {
  return (
    <span dir={dir} translate={dir ? undefined : "no"} className={mergeClassNames("truncate", className)}>
      {nameText(children)}
    </span>
  );
}

const MOST_NAMES = 5;

/** The names in a sentence; of a long list the first few, and how many more there are. */
export function Names({ children: names }: { children: readonly string[] }) {
  const more = names.length - MOST_NAMES;
  return (
    <strong translate="no" className="font-semibold wrap-anywhere">
      {names.slice(0, MOST_NAMES).map((name, position) => (
        <Fragment key={name}>
          {position > 0 && (position === names.length - 1 ? " and " : ", ")}
          {nameText(name)}
        </Fragment>
      ))}
      {more > 0 && ` and ${more} more`}
    </strong>
  );
}
