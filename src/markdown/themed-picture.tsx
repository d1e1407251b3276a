import type { Element } from "hast";
import { Children, cloneElement, isValidElement, type ReactNode } from "react";
import { sanitizeLinkUrl } from "@/lib/safe-url";
import { useIsDarkMode } from "@/ui/source-text/use-is-dark-mode";

interface PictureSource {
  media: string;
  src: string;
}

/** The versions of a `picture` element, each with its first address. */
export function pictureSources(picture: Element | undefined): PictureSource[] {
  return (picture?.children ?? []).flatMap((child) => {
    if (child.type !== "element" || child.tagName !== "source") return [];
    const [src = ""] = String(child.properties.srcSet ?? "")
      .trim()
      .split(/,?\s/);
    return { media: String(child.properties.media ?? ""), src: sanitizeLinkUrl(src) };
  });
}

function isFor(media: string, dark: boolean): boolean {
  const scheme = /prefers-color-scheme:\s*(\w+)/.exec(media)?.[1];
  if (scheme !== undefined) return scheme === (dark ? "dark" : "light");
  return media === "" || window.matchMedia(media).matches;
}

/**
 * A picture in the version for the page's theme, which may differ from the system's. It is drawn as any other image,
 * so that its versions may be files of the repository.
 */
export function ThemedPicture({
  sources,
  children,
}: {
  sources: readonly PictureSource[];
  children: ReactNode;
}) {
  const dark = useIsDarkMode();
  const source = sources.find(({ media }) => isFor(media, dark));
  return Children.map(children, (child) => {
    if (!isValidElement<{ src?: string }>(child) || child.props.src === undefined) return null;
    return source ? cloneElement(child, { src: source.src }) : child;
  });
}
