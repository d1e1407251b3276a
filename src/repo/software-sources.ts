import type { Filter } from "applesauce-core/helpers/filter";
import { combineLatest, distinctUntilChanged, map, type Observable } from "rxjs";
import { ZAPSTORE_RELAY } from "@/device/built-in-services";
import type { RepoCoordinate } from "@/events/coordinates";
import { SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import { toSoftwareApplications } from "@/events/software/release-selection";
import type { SoftwareApplication } from "@/events/software/software-records";
import { calmly } from "@/lib/calmly";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { MAILBOX_RELAYS_PER_GROUP, watchOutboxes } from "@/nostr/loaders/find-mailboxes";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";

// Whose software belongs to a repository, and where it is looked for.

export interface SoftwareOwners {
  /** The repository, as each of its maintainers announced it. */
  readonly coordinates: readonly RepoCoordinate[];
  readonly maintainers: readonly string[];
}

export const CALM_MS = 100;

export function applicationFilter({ coordinates, maintainers }: SoftwareOwners): Filter {
  return { kinds: [SOFTWARE_APPLICATION_KIND], authors: [...maintainers], "#a": [...coordinates] };
}

/** The applications that maintainers published for the repository, as far as the event store holds them. */
export function watchApplications(owners: SoftwareOwners): Observable<SoftwareApplication[]> {
  return eventStore.timeline(applicationFilter(owners)).pipe(
    calmly(CALM_MS),
    map(toSoftwareApplications),
    distinctUntilChanged((a, b) =>
      sameStringList(
        a.map(({ event }) => event.id),
        b.map(({ event }) => event.id),
      ),
    ),
  );
}

/** The repository's relays, those of the publishers as they become known, and the one where software is looked for. */
export function watchReleaseRelays(
  relays: LiveRelayGroup,
  publishers: readonly string[],
): Observable<readonly string[]> {
  return combineLatest([relays, watchOutboxes(publishers, MAILBOX_RELAYS_PER_GROUP)]).pipe(
    map((lists) => uniqueWebSocketRelayUrls([...lists.flat(), ZAPSTORE_RELAY])),
    distinctUntilChanged(sameStringList),
  );
}
