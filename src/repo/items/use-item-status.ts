import { use$ } from "applesauce-react/hooks/use-$";
import type { NostrEvent } from "nostr-tools/pure";
import { useEffect } from "react";
import { combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { loadItemEssentials } from "@/nostr/loaders/item-loaders";
import { observeRelayGroupUrls, RepoRelayGroupModel } from "@/nostr/repository-relay-group";
import { ItemStatusModel } from "./item-models";
import { repositoryOfItem } from "./item-repository";

/** Where an item's statuses are found: with its repository, where the caller says, and on the index relays. */
function itemRelays(item: NostrEvent, extraRelays: readonly string[]): Observable<readonly string[]> {
  const repositoryRelays$ = repositoryOfItem(eventStore, item, undefined, deletionEvidenceStream).pipe(
    distinctUntilChanged((a, b) => a?.selectedCoordinate === b?.selectedCoordinate),
    switchMap((repository) =>
      repository
        ? eventStore.model(RepoRelayGroupModel, repository.selectedMaintainer, repository.identifier)
        : of(undefined),
    ),
    switchMap(observeRelayGroupUrls),
  );
  return combineLatest([repositoryRelays$, gitIndexRelaysSetting]).pipe(
    map((relays) => sortedRelayUrlSet([...relays.flat(), ...extraRelays])),
    distinctUntilChanged(sameStringList),
  );
}

/** Brings what changed an item into the event store, where it is shown away from its repository. */
export function useItemEssentials(item: NostrEvent | undefined, extraRelays: readonly string[] = []): void {
  const extra = extraRelays.join(" ");
  useEffect(() => {
    if (!item) return;
    const loading = itemRelays(item, extra.split(" ").filter(Boolean))
      .pipe(switchMap((relays) => loadItemEssentials(item.id, relays)))
      .subscribe();
    return () => loading.unsubscribe();
  }, [item, extra]);
}

/** What is known of an issue, patch or pull request that is shown away from its repository. */
export function useActivityItemStatus(
  item: NostrEvent | undefined,
  extraRelays?: readonly string[],
): ItemSummary | undefined {
  useItemEssentials(item, extraRelays);
  return use$(
    () => (item ? eventStore.model(ItemStatusModel, item, deletionEvidenceStream) : undefined),
    [item],
  );
}
