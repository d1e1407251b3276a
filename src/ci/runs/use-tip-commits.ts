import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import { PATCH_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { pullRequestVersions } from "@/events/items/pull-request-versions";
import { tipCommitOf } from "@/events/items/tip-commit";
import { isDatedAhead } from "@/lib/newest-first";
import { sortedSetKey } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { storedItemEvents } from "@/repo/items/item-event-index";
import { findPushesInDoubt } from "@/repo/items/push-order";
import { usePushOrders } from "@/repo/items/use-push-orders";
import { useRepoContext } from "@/repo/repo-context";

const OWN_SERVERS_ONLY: readonly string[] = [];
const relatedTo = (id: string) => storedItemEvents(eventStore, [id]);

/**
 * The commit that the newest version of each pull request and series ends with. None while git is asked which of several
 * pushes came last, or where it can't tell.
 */
export function useTipCommits(ids: readonly string[]): ReadonlyMap<string, string> {
  const { repo } = useRepoContext();
  const versions = use$(
    () =>
      watchStoredEvents(eventStore, [
        { kinds: [PR_UPDATE_KIND], "#E": [...ids] },
        { kinds: [PATCH_KIND], "#e": [...ids] },
      ]),
    [sortedSetKey(ids)],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version may be in doubt
  const doubts = useMemo(() => {
    const found = ids.flatMap((id) => {
      const root = eventStore.getEvent(id);
      const updates = relatedTo(id).prUpdateEvents;
      const counted = root && pullRequestVersions(root, updates, judgeOfCode(repo));
      const doubt = counted && findPushesInDoubt(counted, isDatedAhead);
      return doubt ? [[id, doubt] as const] : [];
    });
    return new Map(found);
  }, [ids, versions, repo]);
  const orders = usePushOrders(doubts, OWN_SERVERS_ONLY);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version ends with another commit
  return useMemo(() => {
    const found = ids.flatMap((id) => {
      const root = eventStore.getEvent(id);
      const order = orders?.get(id);
      const isKnown = !doubts.has(id) || order?.leftOut.every(({ commits }) => commits !== undefined);
      const tip = root && isKnown && tipCommitOf(root, relatedTo, judgeOfCode(repo), order?.lastId);
      return tip ? [[id, tip] as const] : [];
    });
    return new Map(found);
  }, [ids, versions, doubts, orders, repo]);
}
