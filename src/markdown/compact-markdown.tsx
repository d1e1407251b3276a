/*
 * Draws Markdown in the compact form used for comments, by replacing some of the shared text
 * elements with its own. Headings become paragraphs that differ in weight alone, and images may
 * turn out to be videos.
 */
import "./markdown.css";
import { type ComponentProps, memo } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { BlossomImage, BlossomVideo } from "./blossom-media";
import { VIDEO_ALT } from "./link-plugins";
import { TEXT_ELEMENTS } from "./text-elements";
import { TextLink } from "./text-link";
import { type TextElements, useMarkdown } from "./use-markdown";

/** In a discussion headings only stress: they are no places to link to, and no larger than the text. */
function headingOf(weight: string) {
  // Only the direction and the children are passed on, so an id on the heading is dropped.
  return ({ dir, children }: ComponentProps<"h1">) => (
    <p dir={dir} className={weight}>
      {children}
    </p>
  );
}

/**
 * The shared elements are spread first; the entries below must follow them to win.
 */
const COMPACT_MARKDOWN_ELEMENTS: TextElements = {
  ...TEXT_ELEMENTS,
  a: ({ node: _, href = "", ...attributes }) => <TextLink {...attributes} href={href} />,
  img({ src, alt = "", title }) {
    if (!src) return null;
    // A video arrives as an image whose alt text is this marker.
    return alt === VIDEO_ALT ? (
      <BlossomVideo src={src} />
    ) : (
      <BlossomImage src={src} alt={alt} title={title} />
    );
  },
  h1: headingOf("font-bold"),
  h2: headingOf("font-semibold"),
  h3: headingOf("font-semibold"),
  h4: headingOf("font-medium"),
  h5: headingOf("font-medium"),
  h6: headingOf("font-medium"),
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
