/*
 * Gives the parts of the about box a common frame of heading and content, and builds the list of
 * topics on it. The `compact` flag passes through to the frame and changes only spacing and type
 * size.
 */
import type { ReactNode } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Name } from "@/ui/name";

/** One matter of the about box: on the page with room around it, beside the code close together. */
export function AboutSection({
  title,
  compact = false,
  children,
}: {
  title: ReactNode;
  compact?: boolean;
  children: ReactNode;
}) {
  // The first section among its siblings drops its top line and padding, so callers needn't know
  // which one comes first.
  return (
    <section
      className={mergeClassNames("min-w-0 border-t first:border-t-0 first:pt-0", compact ? "pt-3" : "pt-4")}
    >
      <h3
        className={mergeClassNames(
          "mb-2",
          compact ? "text-xs font-medium text-muted" : "text-base font-semibold",
        )}
      >
        {title}
      </h3>
      {children}
    </section>
  );
}

export function Topics({ labels, compact }: { labels: readonly string[]; compact?: boolean }) {
  // Without this, the heading would stand above an empty list. Labels serve as keys, so they must
  // be unique.
  if (labels.length === 0) return null;
  return (
    <AboutSection title="Topics" compact={compact}>
      <ul className="flex flex-wrap gap-1.5">
        {labels.map((label) => (
          <li key={label} className="min-w-0">
            <Badge className="py-0.5">
              <Name>{label}</Name>
            </Badge>
          </li>
        ))}
      </ul>
    </AboutSection>
  );
}
