/*
 * Shows an image out of a repository at a fixed commit. The source is resolved against the file
 * that mentions it, read through a pool of git servers, and handed on as bytes with a MIME type,
 * for which an address is made that the img element can load. While reading, and after a failure,
 * a badge or plain text stands in its place.
 */
import { type ComponentProps, useContext, useEffect, useMemo } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { readThroughLinks } from "@/git/pool/linked-file";
import { getOrCreateGitServerPool } from "@/git/pool/pool-registry";
import { useGitRead } from "@/git/pool/use-git-read";
import { fileKindFromPath } from "@/lib/file-kind";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useFileAddress } from "@/ui/use-file-address";
import { InsideLinkContext, imageSizeStyle, viewerImageProps } from "./blossom-media";
import { useRepoMarkdownContext } from "./repository-markdown-context";
import { resolveRepoRelativePath } from "./repository-relative-path";

type ImageAttributes = Pick<ComponentProps<"img">, "alt" | "width" | "height" | "title">;

const BADGE_CLASSES =
  "inline-flex max-w-full items-center gap-2 rounded-sm bg-raised px-2 py-0.5 text-muted text-sm";

/** An image that is a file of the repository, read from its git servers. */
export function RepoRelativeImage({
  src,
  cloneUrls,
  commitHash,
  filePath,
  ...attributes
}: ImageAttributes & {
  src: string;
  cloneUrls: readonly string[];
  commitHash: string;
  filePath: string;
}) {
  const pool = useReadingPool(cloneUrls);
  const path = resolveRepoRelativePath(filePath, src);
  const insideLink = useContext(InsideLinkContext);
  // Commit and path together name the read, so the same path at another commit counts as a
  // different one.
  const { state, recovery } = useGitRead(pool, `${commitHash}:${path}`, {
    read: (pool, signal) => readImage(pool, commitHash, path, signal),
    place: path,
  });

  if (state.status === "reading") {
    return <span className={`${BADGE_CLASSES} animate-pulse`}>Loading {src}…</span>;
  }
  // Within a link there is no room for retry buttons, since a click on them would also be one on
  // the link. An empty alt falls back to the message, so the link keeps something to click.
  if (state.status === "failed" && insideLink) return attributes.alt || `Failed to load: ${src}`;
  if (state.status === "failed") {
    return (
      <span className={BADGE_CLASSES}>
        Failed to load: {src}
        <RetryControls recovery={recovery} />
      </span>
    );
  }
  return <ReadImage {...attributes} {...state.value} />;
}

function ReadImage({
  bytes,
  mime,
  alt = "",
  width,
  height,
  title,
}: ImageAttributes & { bytes: Uint8Array; mime: string }) {
  const insideLink = useContext(InsideLinkContext);
  return (
    <img
      src={useFileAddress(bytes, mime)}
      alt={alt}
      title={title}
      loading="lazy"
      style={imageSizeStyle(width, height)}
      {...viewerImageProps(insideLink, alt)}
    />
  );
}

/** The pool of the page's repository; elsewhere a public one for the given addresses, kept alive meanwhile. */
function useReadingPool(cloneUrls: readonly string[]): GitServerPool | undefined {
  const repository = useRepoMarkdownContext();
  // Callers may pass a new array with equal contents on each render. Joined to one string, it
  // compares by value, and the pool is not looked up again; the memo splits it back into the same
  // list.
  const addresses = cloneUrls.join("\n");
  // A private repository whose pool is still undefined gets no public pool in its stead: the
  // result is undefined until its own pool is there.
  const isElsewhere = !repository?.pool && !repository?.privateRepository;
  const ownPool = useMemo(
    () => (isElsewhere ? getOrCreateGitServerPool({ cloneUrls: addresses.split("\n") }) : undefined),
    [isElsewhere, addresses],
  );
  // What subscribe returns serves as the effect's cleanup, run when the pool changes or the image
  // goes away. The listener has nothing to do.
  useEffect(() => ownPool?.subscribe(() => {}), [ownPool]);
  return repository?.pool ?? ownPool;
}

async function readImage(
  pool: GitServerPool,
  commitHash: string,
  path: string,
  signal: AbortSignal,
): Promise<{ bytes: Uint8Array; mime: string } | undefined> {
  const found = await readThroughLinks(pool, commitHash, path, signal);
  if (!found) return undefined;
  // The kind is judged by the path that was found, not the one asked for, as a link may have
  // another extension than its file. What is neither image nor SVG gets the general binary type.
  const kind = fileKindFromPath(found.path);
  const svg = kind?.kind === "svg" ? "image/svg+xml" : undefined;
  const mime = kind?.kind === "image" ? kind.mime : svg;
  return { bytes: found.data, mime: mime ?? "application/octet-stream" };
}
