import type { ComponentProps } from "react";
import { type MediaFallback, useBlossomMediaFallback } from "@/nostr/blossom/use-media-fallback";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";

type Size = number | string | undefined;

/** Markdown gives sizes as texts, which mean pixels when they are digits alone. */
function cssSize(size: Size): Size {
  return typeof size === "string" && /^\d+$/.test(size) ? `${size}px` : size;
}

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
  if (media.failed) return <MediaFailure mediaUrl={src} media={media} />;
  return (
    <img
      {...attributes}
      src={media.src}
      onError={media.onError}
      alt={alt}
      loading={loading}
      style={{ width: cssSize(width), height: cssSize(height), ...style }}
    />
  );
}

export function BlossomVideo({ src, ...attributes }: ComponentProps<"video"> & { src: string }) {
  const media = useBlossomMediaFallback(src);
  if (media.failed) return <MediaFailure mediaUrl={src} media={media} />;
  return <video controls preload="metadata" {...attributes} src={media.src} onError={media.onError} />;
}

function MediaFailure({ mediaUrl, media }: { mediaUrl: string; media: MediaFallback }) {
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
