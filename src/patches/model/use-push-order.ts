import { useGitReadState } from "@/git/pool/use-git-read";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { unique } from "@/lib/sets";
import { useRepoContext } from "@/repo/repo-context";
import type { PrItem } from "./pull-request-model";
import { findPushesInDoubt, findPushOrder, type PushOrder } from "./push-order";

const AS_DATED: PushOrder = { leftOut: [] };

/** Undefined while it is being read. */
export function usePushOrder(pr: PrItem | undefined): PushOrder | undefined {
  const { git } = useRepoContext();
  const doubt = pr && findPushesInDoubt(pr);
  const cloneUrls = pr?.tip.cloneUrls ?? [];
  const key = doubt && [doubt.newest, ...doubt.earlier].map(({ id }) => id).join();
  const { state } = useGitReadState(git.pool, key, {
    read: async (pool, signal) => doubt && findPushOrder(pool, doubt, cloneUrls, signal),
  });
  if (!doubt) return AS_DATED;
  if (state.status === "read") return state.value;
  if (state.status === "reading" && hasGitServers(git)) return undefined;
  const people = unique(doubt.earlier.map(({ pubkey }) => pubkey));
  return { leftOut: people.map((pubkey) => ({ pubkey, commits: undefined })) };
}
