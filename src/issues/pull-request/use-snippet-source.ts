/*
 * Picks where comments get their code from: a patch is served from its own series without any
 * pool, everything else from commits of the newest range, which needs a pool.
 */
import { useMemo } from "react";
import type { ReadDiffSnippet } from "@/conversation/comments/comment-thread-context";
import { patchEvent } from "@/events/items/patch-event";
import { tagValue } from "@/events/tag-values";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import { commitSnippetSource, patchSnippetSource } from "./inline-snippets";
import type { PrCode } from "./use-pr-code";

/** How the comments of a page find the lines that they are about; undefined while no server can be asked. */
export function useSnippetSource(pr: PrItem, { newest }: PrCode): ReadDiffSnippet | undefined {
  const { pool } = useRepoContext().git;
  const { event, itemType, revisions } = pr;
  // Joined to a string because the array is new on each render; as a memo dependency a string
  // compares by content, and it is split again below.
  const tips = [tagValue(event, "c"), ...revisions.map(({ tipCommitId }) => tipCommitId)].join();
  return useMemo(() => {
    if (itemType === "patch") return patchSnippetSource(newest.series, patchEvent(event));
    return pool && newest.range && commitSnippetSource(pool, newest.range, new Set(tips.split(",")));
  }, [pool, event, itemType, newest, tips]);
}
