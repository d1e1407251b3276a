/*
 * Works out which servers to offer for somebody's repositories: those on their own list if it
 * names any that can be parsed, or else the built-in ones. A second subscription follows how far
 * the search for their lists has come, so that the built-in servers can be marked as provisional
 * while that goes on.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { map, startWith } from "rxjs";
import { DEFAULT_GRASP_SERVERS } from "@/device/built-in-services";
import { lookupRelaysSetting } from "@/device/settings";
import { GRASP_SERVER_LIST_KIND } from "@/events/event-kinds";
import { parseGraspServerList } from "@/events/lists/grasp-server-list";
import { type GraspServiceEndpoint, graspServiceEndpoint } from "@/lib/grasp-service-address";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import { mailboxDiscoveryStatus } from "@/nostr/read-before-write/writer-relays";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";

export interface GraspServerList {
  servers: readonly GraspServiceEndpoint[];
  /** False when these are the built-in ones. */
  isFromUserList: boolean;
  /**
   * True only while the built-in servers fill in for a list that is still being looked for.
   */
  isLoading: boolean;
  /**
   * Also set when the list exists but names no server that could be parsed; the servers are then
   * the built-in ones.
   */
  sourceEvent?: NostrEvent | undefined;
}

/**
 * Addresses that give no endpoint are dropped. Built once, so the array stays the same between
 * renders.
 */
const DEFAULTS = DEFAULT_GRASP_SERVERS.flatMap((address) => graspServiceEndpoint(address) ?? []);

/** The servers on which the signed-in person keeps repositories; the built-in ones as long as they name none. */
export function useGraspServerList(pubkey: string | undefined): GraspServerList {
  const sourceEvent = useReplaceableEvent(GRASP_SERVER_LIST_KIND, pubkey);
  // The undefined at the start makes the status be worked out on subscribing, without waiting for
  // the first change. The key is a dependency because the check closes over it; without a key,
  // nothing counts as looked for.
  const isLookedFor = use$(
    () =>
      ownListsProgress.changes$.pipe(
        startWith(undefined),
        map(
          () =>
            pubkey !== undefined &&
            mailboxDiscoveryStatus(ownListsProgress.get(pubkey), lookupRelaysSetting.value, false) ===
              "checking",
        ),
      ),
    [pubkey],
  );
  return useMemo(() => {
    const own = sourceEvent ? parseGraspServerList(sourceEvent) : [];
    if (own.length > 0) return { servers: own, isFromUserList: true, isLoading: false, sourceEvent };
    // A list that has been seen ends the loading, even an empty one. Until the subscription has
    // given a value, this counts as not loading.
    const isLoading = !sourceEvent && (isLookedFor ?? false);
    return { servers: DEFAULTS, isFromUserList: false, isLoading, sourceEvent };
  }, [sourceEvent, isLookedFor]);
}
