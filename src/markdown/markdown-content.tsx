import "./markdown.css";
import type { Element } from "hast";
import { type ComponentProps, type KeyboardEvent, type MouseEvent, memo, useEffect, useMemo } from "react";
import { type GallerySlide, ImageGalleryProvider } from "@/ui/pictures/image-gallery";
import { AnchoredHeading } from "./anchored-heading";
import { BlossomVideo, ViewerImage } from "./blossom-media";
import { FencedCode } from "./code-block";
import { scrollToFragment } from "./fragment-target";
import { VIDEO_ALT } from "./link-plugins";
import { RepoRelativeImage } from "./repository-image";
import { RepoRelativeLink } from "./repository-link";
import { isRepoRelativeHref, isRepoRelativeSrc } from "./repository-relative-path";
import { TEXT_ELEMENTS } from "./text-elements";
import { TextLink } from "./text-link";
import { pictureSources, ThemedPicture } from "./themed-picture";
import { type TextElements, useMarkdown } from "./use-markdown";

const NO_URLS: readonly string[] = [];

function heading(level: ComponentProps<typeof AnchoredHeading>["level"]) {
  return ({ node: _, ...attributes }: ComponentProps<"h1"> & { node?: Element }) => (
    <AnchoredHeading {...attributes} level={level} />
  );
}

/** How the elements of a text are drawn; those left out stay as they are. */
function markdownComponents(
  cloneUrls: readonly string[],
  commitHash: string | null,
  filePath: string,
  gitRef: string | null,
): TextElements {
  const file = cloneUrls.length > 0 && commitHash !== null ? { cloneUrls, commitHash, filePath } : undefined;
  return {
    ...TEXT_ELEMENTS,
    a({ node: _, href = "", ...attributes }) {
      if (!file || !isRepoRelativeHref(href)) return <TextLink {...attributes} href={href} />;
      return (
        <RepoRelativeLink
          {...attributes}
          href={href}
          gitRef={gitRef ?? file.commitHash}
          filePath={file.filePath}
        />
      );
    },
    img({ src, alt, width, height, title }) {
      if (!src) return null;
      if (alt === VIDEO_ALT) return <BlossomVideo src={src} />;
      const attributes = { src, alt, width, height, title };
      if (file && isRepoRelativeSrc(src)) return <RepoRelativeImage {...attributes} {...file} />;
      return <ViewerImage {...attributes} />;
    },
    picture: ({ node, children }) => <ThemedPicture sources={pictureSources(node)}>{children}</ThemedPicture>,
    code: ({ className, children }) => <FencedCode className={className}>{children}</FencedCode>,
    h1: heading(1),
    h2: heading(2),
    h3: heading(3),
    h4: heading(4),
    h5: heading(5),
    h6: heading(6),
  };
}

export interface MarkdownContentProps {
  content: string;
  className?: string;
  /** These four are for files of a repository, whose links and images lead to other files of it. */
  cloneUrls?: readonly string[];
  /** Where images are read. */
  commitHash?: string | null;
  /** The branch or tag that links lead to; the commit when there is none. */
  gitRef?: string | null;
  filePath?: string;
  /** Shows the harmless part of the HTML in the text. */
  allowHtml?: boolean;
}

/** A long text. */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  className = "markdown-content",
  cloneUrls = NO_URLS,
  commitHash = null,
  gitRef = null,
  filePath = "",
  allowHtml = false,
}: MarkdownContentProps) {
  const cloneUrlList = cloneUrls.join("\n");
  const components = useMemo(() => {
    const urls = cloneUrlList === "" ? NO_URLS : cloneUrlList.split("\n");
    return markdownComponents(urls, commitHash, filePath, gitRef);
  }, [cloneUrlList, commitHash, filePath, gitRef]);
  const { drawn, complete } = useMarkdown(content, allowHtml ? "file" : "comment", components);
  useScrollToFragment(content, complete);

  return (
    <ImageGalleryProvider>
      {(openGallery) => {
        const open = (event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) => {
          const image = event.target;
          if (!(image instanceof HTMLImageElement) || !image.matches(VIEWER_IMAGES)) return;
          event.preventDefault();
          const images = [...event.currentTarget.querySelectorAll<HTMLImageElement>(VIEWER_IMAGES)];
          openGallery(images.map(slideOf), images.indexOf(image));
        };
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: the images in it are the buttons
          <div
            className={className}
            data-file={allowHtml || undefined}
            onClick={open}
            onKeyDown={(event) => (event.key === "Enter" || event.key === " ") && open(event)}
          >
            {drawn}
          </div>
        );
      }}
    </ImageGalleryProvider>
  );
});

const VIEWER_IMAGES = "img[data-image-viewer]";

function slideOf(image: HTMLImageElement, index: number): GallerySlide {
  return { src: image.currentSrc || image.src, alt: image.alt || `Image ${index + 1}` };
}

/** Shows the place that the address names once the whole text is there. */
function useScrollToFragment(content: string, complete: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: other text has its places elsewhere
  useEffect(() => {
    return complete && window.location.hash.length > 1 ? scrollToFragment() : undefined;
  }, [content, complete]);
}
