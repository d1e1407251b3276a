/*
 * Draws the body of one opened file in the form its detected kind allows: a picture, a video or
 * audio player, rendered markdown, highlighted source, or a note with a download button.
 * FilePreview picks the branch from the media type and the view mode, and the media components get
 * an address for their bytes from a hook. When the browser reports an error for those bytes, they
 * switch to the same note that binary files get. Bytes, text and the download callback all come
 * from the caller.
 */
import { Download } from "lucide-react";
import { type ReactNode, Suspense, useState } from "react";
import type { FileKind } from "@/lib/file-kind";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { Name } from "@/ui/name";
import { HighlightedCodeBlock } from "@/ui/source-text/highlighted-code-block";
import { useFileAddress } from "@/ui/use-file-address";

/**
 * Makes a difference only for markdown and SVG; other kinds look the same in both modes.
 */
export type FileViewMode = "rendered" | "text";

/** Where a file comes from: its links and pictures lead to the same place. */
export interface FileOrigin {
  cloneUrls: readonly string[];
  commitHash: string;
  gitRef: string;
}

export interface ShownFile extends FileOrigin {
  filename: string;
  /** In the repository. */
  filePath: string;
  /**
   * Picture and Player compare this array by identity, so pass the same one on each render: a
   * fresh copy would count as a new file and forget that the old one failed.
   */
  fileBytes: Uint8Array;
  /** Missing for what is no text. */
  content: string | undefined;
}

/** A file in the form in which people read, see or hear it. */
export function FilePreview({
  filename,
  filePath,
  content,
  fileBytes,
  cloneUrls,
  commitHash,
  gitRef,
  mediaType,
  viewMode,
  onDownload,
}: ShownFile & { mediaType: FileKind | undefined; viewMode: FileViewMode; onDownload: () => void }) {
  const isRendered = viewMode === "rendered";
  // Kinds that need nothing but the bytes return from inside the switch. Markdown, a missing media
  // type and an SVG in text mode go on to the code below it, which needs the decoded text.
  switch (mediaType?.kind) {
    case "image":
      return <Picture bytes={fileBytes} mime={mediaType.mime} name={filename} onDownload={onDownload} />;
    case "svg":
      // Leaves the switch, not the function, so the SVG ends up as highlighted source.
      if (!isRendered) break;
      return <Picture bytes={fileBytes} mime="image/svg+xml" name={filename} onDownload={onDownload} />;
    case "video":
    case "audio":
      return (
        <Player
          bytes={fileBytes}
          mime={mediaType.mime}
          tag={mediaType.kind}
          name={filename}
          onDownload={onDownload}
        />
      );
    case "binary":
      return (
        <NoPreview title="Binary file" name={filename} onDownload={onDownload}>
          This file cannot be previewed in the browser.
        </NoPreview>
      );
  }
  // Only undefined counts as missing: an empty file has the content "" and is still drawn as
  // source.
  if (content === undefined) return null;
  if (mediaType?.kind === "markdown" && isRendered) {
    return (
      <div className="px-4 py-6 sm:px-8">
        <Suspense fallback={<MarkdownPlaceholder />}>
          <LazyMarkdownContent
            content={content}
            cloneUrls={cloneUrls}
            commitHash={commitHash}
            gitRef={gitRef}
            filePath={filePath}
            allowHtml
          />
        </Suspense>
      </div>
    );
  }
  // A drawing's source is XML.
  const sourceName = mediaType?.kind === "svg" ? `${filename}.xml` : filename;
  // For example, icon.svg goes in as icon.svg.xml, while filePath stays the real path.
  return <HighlightedCodeBlock code={content} filename={sourceName} filePath={filePath} />;
}

/**
 * Stands in until the lazily loaded markdown component has arrived. It is hidden from screen
 * readers, as grey bars tell them nothing.
 */
export function MarkdownPlaceholder() {
  return (
    <div className="space-y-3" aria-hidden>
      <Skeleton className="h-4 w-3/4" />
      <Skeleton className="h-4 w-full" />
      <Skeleton className="h-4 w-5/6" />
    </div>
  );
}

/**
 * Each 16-pixel tile is split into quarters that alternate between raised and transparent, which
 * makes checks of 8 pixels. They lie behind the picture and show where it is transparent.
 */
const CHECKERBOARD =
  "bg-[repeating-conic-gradient(var(--raised)_0_25%,transparent_0_50%)] bg-[length:16px_16px]";

/** Why a file of a known kind shows nothing. Large ones are often kept elsewhere, with a few lines in their place. */
const UNREADABLE = "It may be damaged, of a kind that the browser doesn't know, or kept elsewhere.";

/** Drawings as well are shown by an image element only: there, the scripts in them never run. */
function Picture({
  bytes,
  mime,
  name,
  onDownload,
}: {
  bytes: Uint8Array;
  mime: string;
  name: string;
  onDownload: () => void;
}) {
  // Holds the very array that failed instead of a flag. When other bytes arrive, the comparison
  // below is false again, so the new picture gets its own try without any reset.
  const [unreadable, setUnreadable] = useState<Uint8Array>();
  const address = useFileAddress(bytes, mime);
  if (unreadable === bytes) {
    return (
      <NoPreview title="This picture can't be shown" name={name} onDownload={onDownload}>
        {UNREADABLE}
      </NoPreview>
    );
  }
  return (
    <div className="flex justify-center p-4 sm:p-8">
      <img
        src={address}
        alt={name}
        onError={() => setUnreadable(bytes)}
        // Drawings without a size of their own would fill the page.
        className={`h-auto max-w-full ${CHECKERBOARD} ${mime === "image/svg+xml" ? "max-h-[70dvh] min-w-30" : ""}`}
      />
    </div>
  );
}

/**
 * The common fallback for binary files and for media that the browser rejected. The caller gives
 * the reason as children.
 */
function NoPreview({
  title,
  name,
  onDownload,
  children,
}: {
  title: string;
  name: string;
  onDownload: () => void;
  children: ReactNode;
}) {
  return (
    <div className="flex flex-col items-center gap-2 px-4 py-16 text-center">
      <Download className="size-7 text-muted" aria-hidden />
      <p className="font-medium">{title}</p>
      <p className="text-muted">{children}</p>
      <Button variant="outline" className="mt-2 max-w-full" onClick={onDownload}>
        <Name>{`Download ${name}`}</Name>
      </Button>
    </div>
  );
}

function Player({
  bytes,
  mime,
  tag,
  name,
  onDownload,
}: {
  bytes: Uint8Array;
  mime: string;
  tag: "video" | "audio";
  name: string;
  onDownload: () => void;
}) {
  // Remembers the failed bytes in the same way as Picture, so a failure doesn't outlast the file
  // it belongs to.
  const [unreadable, setUnreadable] = useState<Uint8Array>();
  const address = useFileAddress(bytes, mime);
  if (unreadable === bytes) {
    return (
      <NoPreview title="This file can't be played" name={name} onDownload={onDownload}>
        {UNREADABLE}
      </NoPreview>
    );
  }
  // One object for both tags, so that address, controls and error handling can't come to differ
  // between them.
  const attributes = { src: address, controls: true, onError: () => setUnreadable(bytes) };
  return (
    <div className="flex justify-center p-4 sm:p-8">
      {tag === "video" ? (
        <video {...attributes} className="max-h-120 max-w-full">
          Your browser does not support the video tag.
        </video>
      ) : (
        <audio {...attributes} className="w-full max-w-md">
          Your browser does not support the audio tag.
        </audio>
      )}
    </div>
  );
}
