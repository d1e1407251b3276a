/*
 * Leads from software events to the repository they belong to, along the chain from asset to
 * release to application, since the application is what names the repository. An asset is matched
 * to a release that lists it, the release is followed to its application by address, and the
 * application's coordinates go to RepositoryCoordinateRedirect. Fetched events pass through the
 * shared event store, and the components read them from there. A link that is invalid or names no
 * repository ends on the not-found page.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { concat, ignoreElements, map, type Observable, of, startWith, switchMap, tap } from "rxjs";
import { ZAPSTORE_RELAY } from "@/device/built-in-services";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { addressRelayHints } from "@/events/items/item-readers";
import {
  isValidSoftwareApplication,
  isValidSoftwareAsset,
  isValidSoftwareRelease,
  releaseApplicationAddress,
} from "@/events/software/software-records";
import { tagValue, tagValues } from "@/events/tag-values";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { toNevent } from "@/links/event-reference";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { useStoredEventByAddress } from "@/nostr/use-event";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import { hasConcluded } from "@/repo/event-search/event-search-state";
import { useEventSearch } from "@/repo/event-search/use-event-search";
import { LoadingMessage } from "@/ui/loading-message";
import { NotFoundPage } from "@/ui/not-found-page";
import { PageHead } from "@/ui/page-head";
import { eventAnchor } from "./event-destination";
import { RepositoryCoordinateRedirect } from "./repository-redirects";

interface SoftwareApplicationRedirectProps {
  application: NostrEvent;
  hintRelays: readonly string[];
}

/**
 * Needs no lookup of its own, as the application itself carries the coordinates. Its own relay
 * hints are put before those of the road.
 */
export function SoftwareApplicationRedirect({ application, hintRelays }: SoftwareApplicationRedirectProps) {
  const coords = repositoriesOf(application);
  if (!isValidSoftwareApplication(application) || coords.length === 0) return <NotFoundPage />;
  return (
    <RepositoryCoordinateRedirect
      coords={coords}
      hintRelays={normalizeRelayUrlList([...addressRelayHints(application), ...hintRelays])}
      subPath={`/releases/apps/${toNevent(application.id, hintRelays)}`}
    />
  );
}

interface ReleaseEventRedirectProps {
  release: NostrEvent;
  hintRelays: readonly string[];
  /** The file that the visitor meant. */
  assetId?: string;
}

/** A release doesn't say which repository it is of; its application does. */
export function ReleaseEventRedirect({ release, hintRelays, assetId }: ReleaseEventRedirectProps) {
  // Stays undefined for an invalid release. The hooks below still have to run then, because React
  // needs the same hooks on each render, so the early return comes only after them.
  const address = isValidSoftwareRelease(release) ? releaseApplicationAddress(release) : undefined;
  const relays = normalizeRelayUrlList([...(address?.relayHints ?? []), ...hintRelays, ZAPSTORE_RELAY]);
  const search = useEventSearch(address && { type: "address", ...address }, [
    { label: "release relays", relays$: of(relays) },
    { label: "git index", relays$: gitIndexRelaysSetting },
    { label: "fallback relays", relays$: extraRelaysSetting, deferred: true },
  ]);
  // The application is taken from the store rather than from the search, so one that was stored
  // earlier can be used without waiting for relays.
  const application = useStoredEventByAddress(address && { ...address, identifier: address.identifier });
  if (!address) return <NotFoundPage />;

  if (application && isValidSoftwareApplication(application)) {
    const coords = repositoriesOf(application);
    // A valid application that names no repository is a final answer; further searching is not
    // awaited.
    if (coords.length === 0) return <NotFoundPage />;
    return (
      <RepositoryCoordinateRedirect
        coords={coords}
        hintRelays={normalizeRelayUrlList([
          ...addressRelayHints(application),
          ...address.relayHints,
          ...hintRelays,
        ])}
        subPath={`/releases/${toNevent(release.id, hintRelays)}${assetId ? eventAnchor(assetId) : ""}`}
      />
    );
  }
  // Reached only while no valid application is stored, so a search that has concluded means there
  // is nothing to go on to.
  if (search && hasConcluded(search))
    return (
      <>
        <PageHead title="Software application" />
        <EventNotFoundPanel search={search} itemLabel="Software application" />
      </>
    );
  return <LoadingMessage message="Resolving software application…" />;
}

interface ReleaseAssetRedirectProps {
  asset: NostrEvent;
  hintRelays: readonly string[];
}

export function ReleaseAssetRedirect({ asset, hintRelays }: ReleaseAssetRedirectProps) {
  // Only the asset's id restarts the search; hint relays that change later don't. The hook stands
  // before the validity check so that it runs on each render.
  const search = use$(() => findReleaseOf(asset, hintRelays), [asset.id]);
  if (!isValidSoftwareAsset(asset)) return <NotFoundPage />;
  // A match is followed as soon as it is there, even while relays are still answering. Its absence
  // counts only once hasEnded is true.
  if (search?.release)
    return <ReleaseEventRedirect release={search.release} hintRelays={hintRelays} assetId={asset.id} />;
  if (search?.hasEnded) return <NotFoundPage />;
  return <LoadingMessage message="Finding the release for this asset…" />;
}

/** The newest release that lists the file, as its own version of its own application. */
function findReleaseOf(
  asset: NostrEvent,
  hintRelays: readonly string[],
): Observable<{ release: NostrEvent | undefined; hasEnded: boolean }> {
  // Asks for releases whose "e" tags name the asset, since the link is followed here from the file
  // back to its release.
  const filters = [{ kinds: [SOFTWARE_RELEASE_KIND], "#e": [asset.id] }];
  const relays = normalizeRelayUrlList([
    ...hintRelays,
    ZAPSTORE_RELAY,
    ...gitIndexRelaysSetting.value,
    ...extraRelaysSetting.value,
  ]);
  // Being listed is not enough: a release of another application, or of another version, may list
  // the same file. An asset with version "1.2" is thus not matched to a release with version
  // "1.3", even if that names its id.
  const listsAsset = (release: NostrEvent) =>
    isValidSoftwareRelease(release) &&
    tagValues(release, "e").includes(asset.id) &&
    ["i", "version"].every((name) => tagValue(release, name) === tagValue(asset, name));
  // Emits nothing itself. It fills the store and then completes, which lets the true below follow.
  const answer = resilientRequest(relayPool, relays, filters).pipe(
    tap((event) => eventStore.add(event)),
    ignoreElements(),
  );
  // Gives false at once and true when the request has completed. Each value makes switchMap
  // subscribe to the timeline anew, so the same releases are judged again with the new hasEnded,
  // and an empty result turns from "still looking" into "not found".
  return concat(answer, of(true)).pipe(
    startWith(false),
    switchMap((hasEnded) =>
      eventStore.timeline(filters).pipe(
        map((releases) => {
          // The filter makes a new array, so sorting leaves the timeline's own list untouched. Of
          // releases with created_at 100 and 200 the latter is taken; equal times are decided by
          // id, so the order of arrival doesn't matter.
          const [release] = releases
            .filter(listsAsset)
            .sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? 1 : -1));
          return { release, hasEnded };
        }),
      ),
    ),
  );
}
