import { BookOpen } from "lucide-react";
import { type ReactNode, Suspense, useLayoutEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { isMarkdownFilename } from "@/lib/file-kind";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { MarkdownPlaceholder } from "./file-preview";
import type { TreeListingEntry } from "./tree-listing";

type Readme = { status: "loading" } | { status: "failed" } | { status: "ready"; text: string };

const LOADING: Readme = { status: "loading" };

async function readText(pool: GitServerPool, blobId: string, signal: AbortSignal): Promise<Readme> {
  const bytes = await pool.getBlob(blobId, signal).catch(() => undefined);
  return bytes ? { status: "ready", text: new TextDecoder().decode(bytes) } : { status: "failed" };
}

/** The text that a directory introduces itself with. */
export function ReadmeCard({
  pool,
  entry: { name, path, hash = "" },
  commitHash,
  gitRef,
  cloneUrls,
}: {
  pool: GitServerPool;
  entry: TreeListingEntry;
  commitHash: string;
  gitRef: string;
  cloneUrls: readonly string[];
}) {
  const [readme, setReadme] = useState<Readme>(LOADING);
  const [attempts, setAttempts] = useState(0);
  // Before the page is drawn, so that a text in memory shows without a placeholder.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads again
  useLayoutEffect(() => {
    const known = pool.cache.peekBlob(hash);
    if (known) return setReadme({ status: "ready", text: new TextDecoder().decode(known) });
    setReadme(LOADING);
    const run = new AbortController();
    readText(pool, hash, run.signal).then((read) => {
      if (!run.signal.aborted) setReadme(read);
    });
    return () => run.abort();
  }, [pool, hash, attempts]);
  const recovery = useReadRecovery(pool, {
    subject: `${commitHash}:${path}`,
    failed: readme.status === "failed",
    busy: readme.status === "loading",
    context: "connection",
    refreshRefs: false,
    reload: () => setAttempts((count) => count + 1),
  });

  if (readme.status === "failed") {
    return (
      <ReadmeFrame name={name}>
        <div className="flex flex-col items-center gap-3 py-6 text-center text-muted">
          <p>Could not load {name}.</p>
          <RetryControls recovery={recovery} />
        </div>
      </ReadmeFrame>
    );
  }
  if (readme.status === "loading") {
    return (
      <ReadmeFrame name={name}>
        <MarkdownPlaceholder />
      </ReadmeFrame>
    );
  }
  return (
    <ReadmeFrame name={name}>
      {isMarkdownFilename(name) ? (
        <Suspense fallback={<MarkdownPlaceholder />}>
          <LazyMarkdownContent
            content={readme.text}
            cloneUrls={cloneUrls}
            commitHash={commitHash}
            gitRef={gitRef}
            filePath={path}
            allowHtml
          />
        </Suspense>
      ) : (
        <pre className="font-mono text-sm whitespace-pre-wrap">{readme.text}</pre>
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
