import { useMemo } from "react";
import { useGitReadState } from "@/git/pool/use-git-read";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { unique } from "@/lib/sets";
import { useRepoContext } from "../repo-context";
import { findPushOrder, type PushesInDoubt, type PushOrder } from "./push-order";

/** By the ids of the pull requests of which it is in doubt. Undefined while it is being read. */
export function usePushOrders(
  doubts: ReadonlyMap<string, PushesInDoubt>,
  cloneUrls: readonly string[],
): ReadonlyMap<string, PushOrder> | undefined {
  const { git } = useRepoContext();
  const ids = Array.from(doubts.values()).flatMap(({ newest, earlier }) => [newest, ...earlier]);
  const { state } = useGitReadState(git.pool, ids.map(({ id }) => id).join() || undefined, {
    read: async (pool, signal) => {
      const orders = Array.from(
        doubts,
        async ([id, doubt]) => [id, await findPushOrder(pool, doubt, cloneUrls, signal)] as const,
      );
      return new Map(await Promise.all(orders));
    },
  });
  const unread = useMemo(
    () => new Map(Array.from(doubts, ([id, doubt]) => [id, unreadOrder(doubt)])),
    [doubts],
  );
  if (state.status === "read") return state.value;
  if (state.status === "reading" && hasGitServers(git)) return undefined;
  return unread;
}

function unreadOrder({ newest, earlier }: PushesInDoubt): PushOrder {
  const people = unique(earlier.map(({ pubkey }) => pubkey)).filter((pubkey) => pubkey !== newest.pubkey);
  return { leftOut: people.map((pubkey) => ({ pubkey, commits: undefined })) };
}
