/*
 * Shows one file: it reads the blob through the pool by its hash and shows a loading note, a
 * failure with a way to retry, or the file under a header with its actions. Once the bytes are
 * there, OpenFile finds the kind from name and bytes, decodes those kinds that are text, and hands
 * the result to FilePreview. OpenFile also owns the view mode, which starts from the kind and then
 * follows the toggle and links to lines. That start is chosen once per mount, which is one reason
 * why the viewer needs a key.
 */
import { Check, Code, Copy, Download, Eye, File, Image, LoaderCircle, TriangleAlert } from "lucide-react";
import { type ReactNode, useMemo, useRef, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitRead } from "@/git/pool/use-git-read";
import { fileKindFromPath } from "@/lib/file-kind";
import { countedText } from "@/lib/number-text";
import { decodeFile } from "@/lib/text-bytes";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { ToggleGroup, ToggleGroupItem } from "@/ui/controls/toggle-group";
import { downloadBytes } from "@/ui/download-file";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { nameText } from "@/ui/name";
import { languageForFilename } from "@/ui/source-text/file-language";
import { useLinkedLines } from "@/ui/source-text/use-line-selection";
import { useArrival } from "./arrive-at-place";
import { type FileOrigin, FilePreview, type FileViewMode, type ShownFile } from "./file-preview";
import { copyImageAsPng } from "./image-to-png";
import type { FileEntry } from "./tree-listing";

/**
 * Kinds that open as a preview; the rest start as text. Only markdown and SVG also get a toggle to
 * change it.
 */
const RENDERED_KINDS = new Set(["markdown", "svg", "image", "video", "audio"]);

/** One file, with what can be done with it. Give it the path as its key. */
export function FileViewer({
  pool,
  entry: { name, path, hash },
  ...origin
}: FileOrigin & { pool: GitServerPool | undefined; entry: FileEntry }) {
  // The content is looked up by hash alone, first in the cache and else through the pool. Ref and
  // path only name the place that the read is for.
  const { state, recovery } = useGitRead(pool, hash, {
    peek: (pool) => pool.cache.blobs.peek(hash),
    read: (pool, signal) => pool.getBlob(hash, signal),
    context: "connection",
    place: `${origin.gitRef}:${path}`,
  });
  const card = useRef<HTMLElement>(null);
  useArrival(card, path);
  return (
    <section
      ref={card}
      aria-label={name}
      className="min-w-0 scroll-mt-18 overflow-clip rounded-lg border bg-surface"
    >
      {state.status === "read" ? (
        <OpenFile {...origin} filename={name} filePath={path} fileBytes={state.value} />
      ) : (
        <div className="flex flex-col items-center gap-3 px-4 py-16 text-center text-muted">
          {state.status === "failed" ? (
            <>
              <TriangleAlert className="size-6" aria-hidden />
              <p role="alert">Could not load {name}.</p>
              <RetryControls recovery={recovery} />
            </>
          ) : (
            <p role="status" className="flex items-center gap-2">
              <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading file content…
            </p>
          )}
        </div>
      )}
    </section>
  );
}

/**
 * Mounted only after the read has succeeded, so the bytes are there on the first render and the
 * starting view mode can depend on them.
 */
function OpenFile(file: Omit<ShownFile, "content">) {
  const { filename, filePath, fileBytes } = file;
  const mediaType = useMemo(() => fileKindFromPath(filename, fileBytes), [filename, fileBytes]);
  const kind = mediaType?.kind;
  // An undefined kind is treated as text, since files recognised as binary have a kind of their
  // own. Markdown and SVG are text that also has a preview.
  const isText = kind === undefined || kind === "markdown" || kind === "svg";
  // Stays undefined for pictures, sound, video and binary files, which hides the buttons that copy
  // text.
  const content = useMemo(() => (isText ? decodeFile(fileBytes) : undefined), [isText, fileBytes]);
  // React uses this value on the first render only; a later change of kind would not reset the
  // mode.
  const [viewMode, setViewMode] = useState<FileViewMode>(
    kind !== undefined && RENDERED_KINDS.has(kind) ? "rendered" : "text",
  );
  const linkedLines = useLinkedLines(filePath);
  // The line selection that was already acted on. It starts as null, so a link that points to
  // lines from the very first render still counts as new and opens the source.
  const [followed, setFollowed] = useState<typeof linkedLines>(null);
  // Setting state while rendering makes React start over before anything reaches the page, so the
  // preview doesn't flash up first. Storing the selection ends the repetition, as both are equal
  // in the next pass. After that people can switch back to the preview, until another selection
  // comes. The comparison is by identity, so the hook has to return the same object while the
  // selection stays the same.
  if (linkedLines !== followed) {
    setFollowed(linkedLines);
    if (linkedLines) setViewMode("text");
  }
  const copy = useCopyWithRecovery();
  // Two marks, because an SVG has both copy buttons and only the one that was used should turn
  // into a check.
  const copiedText = useCopiedMark();
  const copiedPng = useCopiedMark();

  // Passes on a copy of the bytes, so the array on display is not the one given away.
  const download = () => downloadBytes(filename, new Uint8Array(fileBytes), mediaType);
  const hasSource = kind === "markdown" || kind === "svg";
  // Used by the PNG button alone, which appears for images and SVG. Whatever is not an image there
  // is therefore an SVG.
  const pictureType = mediaType?.kind === "image" ? mediaType.mime : "image/svg+xml";
  // The actions follow the kind. Plain text shows its line count and language, an SVG can be
  // copied as text or as PNG, an image as PNG, and markdown and plain text through the button
  // without a label. Download is offered for every kind.
  return (
    <>
      <header className="sticky top-14 z-20 flex min-h-11 items-center gap-3 border-b bg-surface px-3 py-1.5">
        <File className="size-4 shrink-0 text-muted max-sm:hidden" aria-hidden />
        <h2 className="min-w-0 truncate font-medium">{nameText(filename)}</h2>
        <div className="ml-auto flex shrink-0 items-center gap-1">
          {hasSource && (
            <ToggleGroup
              type="single"
              size="sm"
              aria-label="View"
              value={viewMode}
              onValueChange={(mode) => {
                // Pressing the chosen item again reports an empty value. Ignoring it keeps one of
                // the two modes chosen.
                if (mode === "rendered" || mode === "text") setViewMode(mode);
              }}
            >
              <ToggleGroupItem value="rendered">
                <Eye aria-hidden /> <span className="max-sm:sr-only">Preview</span>
              </ToggleGroupItem>
              <ToggleGroupItem value="text">
                <Code aria-hidden /> <span className="max-sm:sr-only">Source</span>
              </ToggleGroupItem>
            </ToggleGroup>
          )}
          {kind === undefined && content !== undefined && (
            <span className="flex items-center gap-2 pr-1 text-sm text-muted tabular-nums">
              <LineCount text={content} />
              <Badge variant="secondary" className="max-sm:hidden">
                {languageForFilename(filename)}
              </Badge>
            </span>
          )}
          {kind === "svg" && content !== undefined && (
            <FileAction
              title="Copy as text"
              icon={copiedText.copied ? <Check className="text-open" /> : <Copy />}
              onClick={() => copy(content, copiedText.markCopied)}
            >
              TEXT
            </FileAction>
          )}
          {(kind === "image" || kind === "svg") && (
            <FileAction
              title="Copy as PNG"
              icon={copiedPng.copied ? <Check className="text-open" /> : <Image />}
              onClick={() => copy(() => copyImageAsPng(fileBytes, pictureType), copiedPng.markCopied)}
            >
              {kind === "svg" && "PNG"}
            </FileAction>
          )}
          {kind !== "svg" && content !== undefined && (
            <FileAction
              title="Copy file content"
              icon={copiedText.copied ? <Check className="text-open" /> : <Copy />}
              onClick={() => copy(content, copiedText.markCopied)}
            />
          )}
          <FileAction title="Download file" icon={<Download />} onClick={download} />
        </div>
      </header>
      <FilePreview
        {...file}
        content={content}
        mediaType={mediaType}
        viewMode={viewMode}
        onDownload={download}
      />
    </>
  );
}

function LineCount({ text }: { text: string }) {
  const count = useMemo(() => {
    // Counts the newlines plus one: "a\nb" gives 2 and an empty file 1. A newline at the very end
    // adds one as well.
    let lines = 1;
    // Jumps from newline to newline, which spares building an array of all lines just to count
    // them.
    for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) lines += 1;
    return lines;
  }, [text]);
  return <span>{countedText(count, "line")}</span>;
}

/**
 * The title is also the accessible name, so a button that shows only an icon is still announced by
 * what it does.
 */
function FileAction({
  title,
  icon,
  onClick,
  children,
}: {
  title: string;
  icon: ReactNode;
  onClick: () => void;
  /**
   * May also be false, as for the PNG button of an image; React draws nothing for it.
   */
  children?: ReactNode;
}) {
  return (
    <Button
      variant="ghost"
      size="sm"
      title={title}
      aria-label={title}
      onClick={onClick}
      className="text-muted hover:text-ink"
    >
      {icon}
      {children}
    </Button>
  );
}
