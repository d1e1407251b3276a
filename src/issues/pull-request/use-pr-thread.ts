/*
 * Completes a thread context with what one pull request adds: base path, tip commit, whether the
 * reader can reply and how snippets are read.
 */
import { useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { PrItem } from "@/patches/model/pull-request-model";
import type { PrCode } from "./use-pr-code";
import { useSnippetSource } from "./use-snippet-source";

/** What the comments on a pull request are told, wherever on its page they show. */
export function usePrThread(
  pr: PrItem,
  code: PrCode,
  itemThread: CommentThreadContextValue,
  prBasePath: string,
): CommentThreadContextValue {
  const tipCommitId = pr.tip.commitId;
  const canReply = useActivePubkey() !== undefined;
  const getDiffSnippet = useSnippetSource(pr, code);
  // Memoized because a fresh object on each render would make every consumer of the context render
  // again; all five parts are therefore dependencies.
  return useMemo(
    () => ({ ...itemThread, prBasePath, tipCommitId, canReply, getDiffSnippet }),
    [itemThread, prBasePath, tipCommitId, canReply, getDiffSnippet],
  );
}
