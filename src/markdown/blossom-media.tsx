import { ImageOff } from "lucide-react";
import { type ComponentProps, type CSSProperties, createContext, useContext } from "react";
import { webUrl } from "@/lib/safe-url";
import {
  isNamedByHash,
  type MediaFallback,
  useBlossomMediaFallback,
} from "@/nostr/blossom/use-media-fallback";
import { mergeClassNames } from "@/ui/class-names";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";

type Size = number | string | undefined;

/** HTML gives sizes as texts: digits alone mean pixels, and many end like a line of a style sheet. */
function cssSize(size: Size): Size {
  if (typeof size !== "string") return size;
  return /^\d+$/.test(size) ? `${size}px` : size.replace(/;$/, "");
}

/** Where the text is too narrow for the image, its shape is kept. */
export function imageSizeStyle(width: Size, height: Size): CSSProperties {
  const shape = Number(width) / Number(height);
  if (shape > 0 && Number.isFinite(shape))
    return { width: cssSize(width), height: "auto", aspectRatio: shape };
  return { width: cssSize(width), height: cssSize(height) };
}

/** True within a link, where a press on an image follows the link. */
export const InsideLinkContext = createContext(false);

/** An image that is looked for on all of the reader's media servers. */
export function BlossomImage({
  src,
  alt = "",
  loading = "lazy",
  width,
  height,
  style,
  ...attributes
}: ComponentProps<"img"> & { src: string }) {
  const media = useBlossomMediaFallback(src);
  const insideLink = useContext(InsideLinkContext);
  // A button in a link would open the link.
  if (media.failed && insideLink) return alt || "Could not load media.";
  // Of a badge whose service is gone, its words are what is left. An upload may still be somewhere.
  if (media.failed && alt && !isNamedByHash(src)) return <LostPicture alt={alt} />;
  if (media.failed) return <MediaFailure mediaUrl={src} media={media} />;
  return (
    <img
      {...attributes}
      src={media.src}
      onError={media.onError}
      alt={alt}
      loading={loading}
      style={{ ...imageSizeStyle(width, height), ...style }}
    />
  );
}

export function BlossomVideo({ src, ...attributes }: ComponentProps<"video"> & { src: string }) {
  const media = useBlossomMediaFallback(src);
  if (media.failed) return <MediaFailure mediaUrl={src} media={media} />;
  return <video controls preload="metadata" {...attributes} src={media.src} onError={media.onError} />;
}

/** What makes an image one of the gallery of its text. */
export function viewerImageProps(insideLink: boolean, alt: string) {
  if (insideLink) return {};
  return {
    "data-image-viewer": "",
    role: "button",
    tabIndex: 0,
    "aria-label": alt ? `View image: ${alt}` : "View image",
  };
}

/** An image that opens in the gallery of the text it stands in. */
export function ViewerImage({ className, ...attributes }: ComponentProps<typeof BlossomImage>) {
  const insideLink = useContext(InsideLinkContext);
  return (
    <BlossomImage
      {...attributes}
      {...viewerImageProps(insideLink, attributes.alt ?? "")}
      className={mergeClassNames(!insideLink && "cursor-pointer", className)}
    />
  );
}

function LostPicture({ alt }: { alt: string }) {
  return (
    <span title="This picture can't be loaded" className="text-muted">
      <ImageOff aria-hidden className="mr-1 inline size-3.5 align-[-0.15em]" />
      {alt}
    </span>
  );
}

function MediaFailure({ mediaUrl, media }: { mediaUrl: string; media: MediaFallback }) {
  // An upload may still be somewhere. Any other address may be that of a page about a picture.
  if (isNamedByHash(mediaUrl) || !webUrl(mediaUrl)) return <LostUpload mediaUrl={mediaUrl} media={media} />;
  return (
    <a
      href={mediaUrl}
      target="_blank"
      rel="noopener noreferrer"
      className="wrap-anywhere text-accent hover:underline"
    >
      {mediaUrl}
    </a>
  );
}

function LostUpload({ mediaUrl, media }: { mediaUrl: string; media: MediaFallback }) {
  const recovery = useAutoRetry({
    resourceKey: mediaUrl,
    failed: media.failed,
    busy: false,
    onRetry: media.retry,
  });
  return (
    <span className="inline-flex flex-wrap items-center gap-x-3 gap-y-1.5 text-muted text-sm">
      Could not load media.
      <RetryControls recovery={recovery} />
    </span>
  );
}
