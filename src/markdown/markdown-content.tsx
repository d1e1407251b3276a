import "./markdown.css";
import { type KeyboardEvent, type MouseEvent, memo, useEffect, useMemo } from "react";
import type { Components } from "react-markdown";
import { decodePathSegment } from "@/links/path-segments";
import { type GallerySlide, ImageGalleryProvider } from "@/ui/pictures/image-gallery";
import { AnchoredHeading } from "./anchored-heading";
import { BlossomVideo, ViewerImage } from "./blossom-media";
import { WrappableCodeBlock } from "./code-block";
import { CommitChip } from "./commit-chip";
import { VIDEO_ALT } from "./link-plugins";
import { NostrReference } from "./nostr-reference";
import { renderMarkdown } from "./render-markdown";
import { RepoRelativeImage } from "./repository-image";
import { NewTabLink, RepoRelativeLink } from "./repository-link";
import { isRepoRelativeHref, isRepoRelativeSrc } from "./repository-relative-path";

const NO_URLS: readonly string[] = [];

/** How the elements of a text are drawn; those left out stay as they are. */
export function markdownComponents(
  cloneUrls: readonly string[],
  commitHash: string | null,
  filePath: string,
  gitRef: string | null,
): Components {
  const file = cloneUrls.length > 0 && commitHash !== null ? { cloneUrls, commitHash, filePath } : undefined;
  return {
    a({ href = "", title, children }) {
      if (href.startsWith("commit:")) return <CommitChip hash={href.slice(7)} />;
      if (href.startsWith("nostr:")) return <NostrReference identifier={href.slice(6)} />;
      if (file && isRepoRelativeHref(href)) {
        return (
          <RepoRelativeLink
            href={href}
            title={title}
            gitRef={gitRef ?? file.commitHash}
            filePath={file.filePath}
          >
            {children}
          </RepoRelativeLink>
        );
      }
      return (
        <NewTabLink href={href} title={title}>
          {children}
        </NewTabLink>
      );
    },
    img({ src, alt, width, height, title }) {
      if (!src) return null;
      if (alt === VIDEO_ALT) return <BlossomVideo src={src} />;
      const attributes = { src, alt, width, height, title };
      if (file && isRepoRelativeSrc(src)) return <RepoRelativeImage {...attributes} {...file} />;
      return <ViewerImage {...attributes} />;
    },
    pre: ({ children }) => <WrappableCodeBlock>{children}</WrappableCodeBlock>,
    h1: ({ children }) => <AnchoredHeading level={1}>{children}</AnchoredHeading>,
    h2: ({ children }) => <AnchoredHeading level={2}>{children}</AnchoredHeading>,
    h3: ({ children }) => <AnchoredHeading level={3}>{children}</AnchoredHeading>,
    h4: ({ children }) => <AnchoredHeading level={4}>{children}</AnchoredHeading>,
    h5: ({ children }) => <AnchoredHeading level={5}>{children}</AnchoredHeading>,
    h6: ({ children }) => <AnchoredHeading level={6}>{children}</AnchoredHeading>,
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
  const text = useMemo(() => {
    const urls = cloneUrlList === "" ? NO_URLS : cloneUrlList.split("\n");
    return renderMarkdown(content, markdownComponents(urls, commitHash, filePath, gitRef), allowHtml);
  }, [content, cloneUrlList, commitHash, filePath, gitRef, allowHtml]);
  useScrollToFragment(content);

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
            onClick={open}
            onKeyDown={(event) => (event.key === "Enter" || event.key === " ") && open(event)}
          >
            {text}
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

/** Ids of a README's own HTML have a prefix, lest they pass for one of the page's. */
function fragmentTarget(): HTMLElement | null {
  const id = decodePathSegment(window.location.hash.slice(1));
  return document.getElementById(id) ?? document.getElementById(`user-content-${id}`);
}

/** Shows the place that the address names once the text is there. */
function useScrollToFragment(content: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: other text has its places elsewhere
  useEffect(() => {
    if (window.location.hash.length < 2) return;
    const frame = requestAnimationFrame(() =>
      fragmentTarget()?.scrollIntoView({ behavior: "smooth", block: "start" }),
    );
    return () => cancelAnimationFrame(frame);
  }, [content]);
}
