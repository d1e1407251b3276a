/*
 * Settles the doubts about pushes to pull requests by reading commit history from git servers. All
 * doubts are read under one key, and the resulting map has the same ids as the one passed in. For
 * several doubts a reader stands before the pool that has looked for all their tips together;
 * where nothing could be read, each gets an order without commits.
 */
import { useMemo } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { HistoryReader } from "@/git/pool/history-queries";
import { useGitReadState } from "@/git/pool/use-git-read";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { unique } from "@/lib/sets";
import { useRepoContext } from "../repo-context";
import { findPushOrder, type PushesInDoubt, type PushOrder } from "./push-order";

/** By the ids of the pull requests of which it is in doubt. Undefined while it is being read. */
export function usePushOrders(
  doubts: ReadonlyMap<string, PushesInDoubt>,
  cloneUrls: readonly string[],
  targetHead?: string | undefined,
): ReadonlyMap<string, PushOrder> | undefined {
  const { git } = useRepoContext();
  const ids = Array.from(doubts.values()).flatMap(({ newest, earlier }) => [newest, ...earlier]);
  // Made of the target head and the ids of all pushes, so a change in either gives another key.
  // Without a head its place stays empty: ",a,b" for pushes a and b. No pushes, no key.
  const key = ids.length > 0 ? [targetHead, ...ids.map(({ id }) => id)].join() : undefined;
  const { state } = useGitReadState(git.pool, key, {
    read: async (pool, signal) => {
      const reader = doubts.size > 1 ? await readTogether(pool, doubts, signal) : pool;
      const orders = Array.from(
        doubts,
        async ([id, doubt]) =>
          [id, await findPushOrder(reader, doubt, cloneUrls, signal, targetHead)] as const,
      );
      return new Map(await Promise.all(orders));
    },
  });
  // Kept while the doubts are the same, so that those who use the result don't see a new map at
  // each drawing.
  const unread = useMemo(
    () => new Map(Array.from(doubts, ([id, doubt]) => [id, unreadOrder(doubt)])),
    [doubts],
  );
  if (state.status === "read") return state.value;
  // Without git servers there is nothing to wait for, so the unread orders are given at once.
  if (state.status === "reading" && hasGitServers(git)) return undefined;
  return unread;
}

/** For a whole list: one request brings the commits of all, and nobody asks again for those that no server has. */
async function readTogether(
  pool: GitServerPool,
  doubts: ReadonlyMap<string, PushesInDoubt>,
  signal: AbortSignal,
): Promise<HistoryReader> {
  const pushes = Array.from(doubts.values()).flatMap(({ newest, earlier }) => [newest, ...earlier]);
  const found = await pool.findTips(
    pushes.map(({ tip }) => tip),
    signal,
  );
  // Stands in for the pool: a tip that wasn't found gets undefined without another request.
  return {
    isWholeHistory: (commits, maximum) => pool.isWholeHistory(commits, maximum),
    getCommitHistory: async (tip, ...others) =>
      found.has(tip) ? pool.getCommitHistory(tip, ...others) : undefined,
  };
}

/**
 * One entry for each other person: with the newest push by A and earlier ones by B, A and B, only
 * B is listed, once. Their commits stay undefined, since no history was read.
 */
function unreadOrder({ newest, earlier }: PushesInDoubt): PushOrder {
  const people = unique(earlier.map(({ pubkey }) => pubkey)).filter((pubkey) => pubkey !== newest.pubkey);
  return { leftOut: people.map((pubkey) => ({ pubkey, commits: undefined })) };
}
