import "./markdown.css";
import { memo } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { BlossomImage, BlossomVideo } from "./blossom-media";
import { VIDEO_ALT } from "./link-plugins";
import { TEXT_ELEMENTS } from "./text-elements";
import { TextLink } from "./text-link";
import { type TextElements, useMarkdown } from "./use-markdown";

/** In a discussion headings only stress: they are no places to link to, and no larger than the text. */
const COMPACT_MARKDOWN_ELEMENTS: TextElements = {
  ...TEXT_ELEMENTS,
  a: ({ node: _, href = "", ...attributes }) => <TextLink {...attributes} href={href} />,
  img({ src, alt = "", title }) {
    if (!src) return null;
    return alt === VIDEO_ALT ? (
      <BlossomVideo src={src} />
    ) : (
      <BlossomImage src={src} alt={alt} title={title} />
    );
  },
  h1: ({ dir, children }) => (
    <p dir={dir} className="font-bold">
      {children}
    </p>
  ),
  h2: ({ dir, children }) => (
    <p dir={dir} className="font-semibold">
      {children}
    </p>
  ),
  h3: ({ dir, children }) => (
    <p dir={dir} className="font-semibold">
      {children}
    </p>
  ),
  h4: ({ dir, children }) => (
    <p dir={dir} className="font-medium">
      {children}
    </p>
  ),
  h5: ({ dir, children }) => (
    <p dir={dir} className="font-medium">
      {children}
    </p>
  ),
  h6: ({ dir, children }) => (
    <p dir={dir} className="font-medium">
      {children}
    </p>
  ),
};

/** Markdown as discussions show it. */
export const CompactMarkdown = memo(function CompactMarkdown({
  content,
  className,
}: {
  content: string;
  className?: string;
}) {
  const { drawn } = useMarkdown(content, "comment", COMPACT_MARKDOWN_ELEMENTS);
  return <div className={mergeClassNames("compact-markdown", className)}>{drawn}</div>;
});
