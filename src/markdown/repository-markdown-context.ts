import { createContext, useContext } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";

/** The repository whose texts are shown: what links and pictures in them are relative to. */
export interface RepoMarkdown {
  readonly cloneUrls: readonly string[];
  readonly basePath: string;
  readonly pool: GitServerPool | undefined;
  readonly privateRepository: boolean;
  /** The page of a commit that the repository's own servers may not have. */
  readonly commitPath?: (id: string) => string | undefined;
}

export const RepoMarkdownContext = createContext<RepoMarkdown | undefined>(undefined);

/** Undefined outside repositories. */
export function useRepoMarkdownContext(): RepoMarkdown | undefined {
  return useContext(RepoMarkdownContext);
}
