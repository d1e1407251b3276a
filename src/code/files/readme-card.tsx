/*
 * Loads a directory's readme and shows it as rendered Markdown or as plain text. A regular file is
 * read by its hash, a symbolic link is followed within the commit, and both end up as a text with
 * the path it really came from. That path, not the entry's, decides about Markdown. Failure,
 * loading and content share one frame, and a file that is no text gets no card.
 */
import { BookOpen } from "lucide-react";
import { type ReactNode, Suspense } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { readThroughLinks } from "@/git/pool/linked-file";
import { useGitRead } from "@/git/pool/use-git-read";
import { fileKindFromPath, isMarkdownFilename } from "@/lib/file-kind";
import { decodeFile } from "@/lib/text-bytes";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { nameText } from "@/ui/name";
import { type FileOrigin, MarkdownPlaceholder } from "./file-preview";
import type { FileEntry, LinkEntry } from "./tree-listing";

interface Readme {
  /** Its own, where a symbolic link led to it. */
  path: string;
  text: string;
}

/** Null for a file that is no text, such as a PDF. */
function readmeOf(path: string, bytes: Uint8Array | undefined): Readme | null | undefined {
  // Missing bytes stay undefined and binary ones give null, both of which end without a card once
  // the read is done.
  if (bytes && fileKindFromPath(path, bytes)?.kind === "binary") return null;
  return bytes && { path, text: decodeFile(bytes) };
}

/** The text that a directory introduces itself with. */
export function ReadmeCard({
  pool,
  entry: { type, name, path, hash },
  ...origin
}: FileOrigin & { pool: GitServerPool | undefined; entry: FileEntry | LinkEntry }) {
  const isLink = type === "link";
  // A link's hash covers only where it points, so the file behind it can change while the hash
  // stays. The commit therefore stands in the key for links, while a regular file keeps its key
  // across commits that don't touch it.
  const { state, recovery } = useGitRead(pool, `${path}:${isLink ? origin.commitHash : hash}`, {
    // The cached blob of a link would hold its target's path instead of the readme's text, so
    // links always go through the read.
    peek: (pool) => (isLink ? undefined : readmeOf(path, pool.cache.blobs.peek(hash))),
    read: async (pool, signal) => {
      if (!isLink) return readmeOf(path, await pool.getBlob(hash, signal));
      const found = await readThroughLinks(pool, origin.commitHash, path, signal);
      // For a link README to docs/intro.md, the path kept is docs/intro.md: it is drawn as
      // Markdown, while the heading still says README.
      return found && readmeOf(found.path, found.data);
    },
    context: "connection",
    place: `${origin.gitRef}:${path}`,
  });

  if (state.status === "failed") {
    return (
      <ReadmeFrame name={name}>
        <div className="flex flex-col items-center gap-3 py-6 text-center text-muted">
          <p>Could not load {name}.</p>
          <RetryControls recovery={recovery} />
        </div>
      </ReadmeFrame>
    );
  }
  if (state.status === "reading") {
    return (
      <ReadmeFrame name={name}>
        <MarkdownPlaceholder />
      </ReadmeFrame>
    );
  }
  // An empty readme passes, since its value is still an object, and gets a card without text.
  if (!state.value) return null;
  const { text, path: ownPath } = state.value;
  return (
    <ReadmeFrame name={name}>
      {isMarkdownFilename(ownPath) ? (
        <Suspense fallback={<MarkdownPlaceholder />}>
          <LazyMarkdownContent {...origin} content={text} filePath={ownPath} allowHtml />
        </Suspense>
      ) : (
        <pre className="font-mono text-sm whitespace-pre-wrap">{text}</pre>
      )}
    </ReadmeFrame>
  );
}

function ReadmeFrame({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section aria-label={name} className="min-w-0 rounded-lg border bg-surface">
      <header className="flex h-10 items-center gap-2 border-b px-4">
        <BookOpen className="size-4 text-muted" aria-hidden />
        <h2 className="truncate text-sm font-medium">{nameText(name)}</h2>
      </header>
      <div className="px-4 py-6 sm:px-8">{children}</div>
    </section>
  );
}
