import { type ReactNode, useMemo } from "react";
import { commitUrl } from "@/links/code-path";
import { RepoMarkdownContext, useRepoMarkdownContext } from "@/markdown/repository-markdown-context";
import type { PrCode } from "./use-pr-code";

/** Texts that mention a pull request's own commits lead to them within it: the repository may not have them yet. */
export function OwnCommitLinks({
  code: { commits },
  prBasePath,
  children,
}: {
  code: PrCode;
  prBasePath: string;
  children: ReactNode;
}) {
  const outer = useRepoMarkdownContext();
  const known = commits.state.status === "read" ? commits.state.value : undefined;
  const inner = useMemo(() => {
    if (!outer || !known) return outer;
    const own = new Set(known.map(({ hash }) => hash));
    const commitPath = (id: string) => (own.has(id.toLowerCase()) ? commitUrl(prBasePath, id) : undefined);
    return { ...outer, commitPath };
  }, [outer, known, prBasePath]);
  return <RepoMarkdownContext value={inner}>{children}</RepoMarkdownContext>;
}
