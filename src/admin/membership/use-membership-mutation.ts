import { use$ } from "applesauce-react/hooks/use-$";
import { useState } from "react";
import {
  mistakenChangeRefusal,
  publicationPendingRefusal,
  RepositoryMembershipMutationRefusal,
  toMembershipRefusal,
} from "@/events/authority/membership-refusal";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import { repoCoordinate } from "@/events/coordinates";
import type { RepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import type { MembershipChangeOptions, MembershipIntent, MembershipMutation } from "./membership-intent";
import { pendingChangeOf, pendingChanges } from "./pending-changes";
import { useMaintainerRelays } from "./use-maintainer-relays";

/** How the screens change who belongs to a repository. Undefined until the repository is known. */
export function useRepositoryMembershipMutation(
  resolved: ResolvedRepository | undefined,
  git: RepositoryGitPool | undefined,
): MembershipMutation | undefined {
  const account = useSignerAccount();
  const { execute } = useRepositoryReplaceablePreflight(resolved);
  const relayUrls = useMaintainerRelays(resolved);
  const changes = use$(pendingChanges);
  const [pendingIntent, setPendingIntent] = useState<MembershipIntent>();
  const [waitingFor, setWaitingFor] = useState<string>();
  const [failure, setFailure] = useState<RepositoryMembershipMutationRefusal>();
  if (!resolved) return undefined;

  const pending =
    account && pendingChangeOf(changes, repoCoordinate(account.pubkey, resolved.repo.identifier));
  const deliveryBlocked = pending !== undefined;
  const mutate = async (intent: MembershipIntent, options?: MembershipChangeOptions) => {
    if (!account) throw new RepositoryMembershipMutationRefusal("membership_side_effect", "Log in first.");
    setPendingIntent(intent);
    setFailure(undefined);
    try {
      const [{ changeMembership }, { bringAlong }] = await Promise.all([
        import("./change-membership"), // few visitors ever need it
        import("@/nostr/moving/bring-along"),
      ]);
      const page = {
        repo: resolved.repo,
        pool: git?.pool,
        relayUrls,
        account,
        execute,
        onWait: setWaitingFor,
      };
      const changed = await changeMembership(page, intent, options);
      if (intent.type === "accept")
        void bringAlong(account.pubkey, repoQueryCoordinates(resolved.repo), resolved.repo.relays);
      return changed;
    } catch (error) {
      const refusal = toMembershipRefusal(error);
      setFailure(refusal);
      throw refusal;
    } finally {
      setPendingIntent(undefined);
      setWaitingFor(undefined);
    }
  };
  // Once it has arrived, or was replaced, nothing is pending any more.
  const isOver = failure?.code === "publication_pending" && !deliveryBlocked;
  const lastFailure = isOver ? undefined : failure;
  return {
    enabled: !deliveryBlocked || pendingIntent !== undefined,
    deliveryBlocked,
    mutate,
    pendingIntent,
    waitingFor,
    failure:
      lastFailure ??
      (pending && !pendingIntent
        ? pending.isMistaken
          ? mistakenChangeRefusal()
          : publicationPendingRefusal()
        : undefined),
    clearFailure: () => setFailure(undefined),
  };
}
