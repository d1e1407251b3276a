import { BookOpen } from "lucide-react";
import { type ReactNode, Suspense } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitRead } from "@/git/pool/use-git-read";
import { fileKindFromPath, isMarkdownFilename } from "@/lib/file-kind";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { type FileOrigin, MarkdownPlaceholder } from "./file-preview";
import type { FileEntry } from "./tree-listing";

/** Null for a file that is no text, such as a PDF. */
function readmeText(name: string, bytes: Uint8Array | undefined): string | null | undefined {
  if (bytes && fileKindFromPath(name, bytes)?.kind === "binary") return null;
  return bytes && new TextDecoder().decode(bytes);
}

/** The text that a directory introduces itself with. */
export function ReadmeCard({
  pool,
  entry: { name, path, hash },
  ...origin
}: FileOrigin & { pool: GitServerPool | undefined; entry: FileEntry }) {
  const { state, recovery } = useGitRead(pool, `${name}:${hash}`, {
    peek: (pool) => readmeText(name, pool.cache.peekBlob(hash)),
    read: async (pool, signal) => readmeText(name, await pool.getBlob(hash, signal)),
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
  const text = state.value;
  if (text === null) return null;
  return (
    <ReadmeFrame name={name}>
      {isMarkdownFilename(name) ? (
        <Suspense fallback={<MarkdownPlaceholder />}>
          <LazyMarkdownContent {...origin} content={text} filePath={path} allowHtml />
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
        <h2 className="truncate text-sm font-medium">{name}</h2>
      </header>
      <div className="px-4 py-6 sm:px-8">{children}</div>
    </section>
  );
}
