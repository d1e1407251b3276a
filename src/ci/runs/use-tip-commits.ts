/*
 * Finds the last commit of each listed pull request or patch series in two stages. The first reads
 * the event store and takes the version that the events themselves present as newest, together
 * with a doubt where their order is uncertain. The second asks git about the doubtful ones alone
 * and may replace the commit by that of an earlier push. An id whose commit isn't settled is
 * absent from the returned map.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { type Judge, judgeOfCode } from "@/events/authority/who-may-change-items";
import { PATCH_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { isPatchEvent, patchEvent } from "@/events/items/patch-event";
import { buildPatchRevisions } from "@/events/items/patch-revisions";
import { newestCode, pullRequestVersions } from "@/events/items/pull-request-versions";
import { isDatedAhead } from "@/lib/newest-first";
import { sortedSetKey } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { storedItemEvents } from "@/repo/items/item-event-index";
import { findPushesInDoubt, type PushesInDoubt } from "@/repo/items/push-order";
import { usePushOrders } from "@/repo/items/use-push-orders";
import { useRepoContext } from "@/repo/repo-context";

/**
 * Kept outside the hook, so that usePushOrders gets the same array at each render.
 */
const OWN_SERVERS_ONLY: readonly string[] = [];
const relatedTo = (id: string) => storedItemEvents(eventStore, [id]);

/**
 * The commit that the newest version of each pull request and series ends with. None while git is asked which of several
 * pushes came last, or where it can't tell.
 */
export function useTipCommits(ids: readonly string[]): ReadonlyMap<string, string> {
  const { repo } = useRepoContext();
  // The key is made of the sorted ids, so the same ids in another order don't start a new
  // subscription.
  const versions = use$(
    () =>
      watchStoredEvents(eventStore, [
        { kinds: [PR_UPDATE_KIND], "#E": [...ids] },
        { kinds: [PATCH_KIND], "#e": [...ids] },
      ]),
    [sortedSetKey(ids)],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version ends with another commit
  const newest = useMemo(() => {
    // An id whose event isn't stored yet drops out here.
    const roots = ids.flatMap((id) => eventStore.getEvent(id) ?? []);
    return new Map(roots.map((root) => [root.id, newestTip(root, judgeOfCode(repo))]));
  }, [ids, versions, repo]);
  const doubts = useMemo(
    () => new Map(Array.from(newest).flatMap(([id, { doubt }]) => (doubt ? [[id, doubt] as const] : []))),
    [newest],
  );
  const orders = usePushOrders(doubts, OWN_SERVERS_ONLY);
  return useMemo(() => {
    const found = Array.from(newest).flatMap(([id, { commitId, doubt }]) => {
      const order = orders?.get(id);
      // Without an answer from git, order is undefined and so is this, which keeps a doubtful id
      // out of the map. With an answer, the commits of each push left out must have been readable.
      const isKnown = !doubt || order?.leftOut.every(({ commits }) => commits !== undefined);
      // If git names an earlier push as last, its tip wins. If the last one isn't among the
      // earlier, nothing is found and commitId stands.
      const last = doubt?.earlier.find((push) => push.id === order?.lastId);
      const tip = isKnown && (last?.tip ?? commitId);
      return tip ? [[id, tip] as const] : [];
    });
    return new Map(found);
  }, [newest, orders]);
}

interface NewestTip {
  readonly commitId: string | undefined;
  readonly doubt?: PushesInDoubt | undefined;
}

function newestTip(root: NostrEvent, judge: Judge): NewestTip {
  if (isPatchEvent(root)) {
    const patchesNaming = (id: string) => relatedTo(id).patches.map(patchEvent);
    // A series ends with the last patch in the chain of its last revision. A missing revision or
    // commit id gives undefined, and thus no entry in the map.
    const version = buildPatchRevisions(patchEvent(root), patchesNaming, judge).at(-1);
    return { commitId: version?.chain.at(-1)?.commitId };
  }
  const versions = pullRequestVersions(root, relatedTo(root.id).prUpdateEvents, judge);
  return {
    commitId: newestCode(versions).tipCommitId,
    doubt: findPushesInDoubt(versions, isDatedAhead),
  };
}
