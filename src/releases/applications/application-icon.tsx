/*
 * Shows an application's icon, or a framed symbol of the same size when there is no address or
 * loading has failed. The image reports its errors to the media hook, which supplies the address
 * to show and tells when to give up.
 */
import { AppWindow } from "lucide-react";
import type { SoftwareApplication } from "@/events/software/software-records";
import { useBlossomMediaFallback } from "@/nostr/blossom/use-media-fallback";
import { mergeClassNames } from "@/ui/class-names";

/** The picture that stands for an application; a plain one when it has none that can be loaded. */
export function ApplicationIcon({
  application,
  size,
}: {
  application: SoftwareApplication;
  size: "md" | "lg";
}) {
  const { icon = "" } = application;
  // Called even for an empty address, because hooks must run in the same order on every render.
  const media = useBlossomMediaFallback(icon);
  const classes = size === "lg" ? "size-16 rounded-xl" : "size-11 rounded-lg";
  if (icon === "" || media.failed) {
    return (
      <span
        aria-hidden
        className={mergeClassNames("flex shrink-0 items-center justify-center border bg-raised", classes)}
      >
        <AppWindow className="size-1/2 text-muted" />
      </span>
    );
  }
  return (
    <img
      src={media.src}
      onError={media.onError}
      alt=""
      loading="lazy"
      className={mergeClassNames("shrink-0 border bg-surface object-cover", classes)}
    />
  );
}
