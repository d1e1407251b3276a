import { combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { CI_REQUEST_KIND, CI_RESULT_KINDS, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { watchStoredRepositories } from "@/repo/finding/stored-repositories";
import { loadIdentityNetworkSettlement } from "../ci-relay-queries";
import { mostNamedRelays } from "../most-named-relays";
import { toldBy } from "../settled-answers";
import { useStreamOf } from "../use-stream-of";
import { watchStoredEvents } from "../watch-stored-events";
import { findNetworkEvidence } from "./network-evidence";
import type { CiTrustEvidence } from "./trust-classification";
import {
  isGraphSettled,
  loadViewerRepositoryGraph,
  type ViewerRepositoryGraph,
  watchFollowedPeople,
} from "./viewer-repository-graph";

export interface NetworkCiEvidence {
  readonly settled: boolean;
  readonly partial: boolean;
  /** By the identity that it speaks for. */
  readonly evidence: ReadonlyMap<string, readonly CiTrustEvidence[]>;
}

const NO_EVIDENCE: NetworkCiEvidence["evidence"] = new Map();
const PENDING: NetworkCiEvidence = { settled: false, partial: false, evidence: NO_EVIDENCE };
const NOTHING_TO_FIND: NetworkCiEvidence = { ...PENDING, settled: true };

/** What people whom the viewer follows have had to do with CI services, told by the services' pubkeys. */
export function useNetworkCiEvidence(identities: readonly string[]): NetworkCiEvidence {
  const viewer = useActivePubkey();
  const isWanted = viewer !== undefined && identities.length > 0;
  const evidence = useStreamOf(isWanted ? `${viewer} ${sortedSetKey(identities)}` : undefined, () =>
    viewer === undefined ? of(NOTHING_TO_FIND) : watchNetworkEvidence(viewer, identities),
  );
  return isWanted ? (evidence ?? PENDING) : NOTHING_TO_FIND;
}

/** The repositories that somebody of the circle maintains, once the viewer's network has been read. */
export function watchNetworkRepositories(
  graph$: Observable<ViewerRepositoryGraph>,
  circle$: Observable<readonly string[]>,
): Observable<{ people: readonly string[]; repositories: readonly RepositoryView[] } | undefined> {
  return graph$.pipe(
    map(isGraphSettled),
    distinctUntilChanged(),
    switchMap((isSettled) => {
      if (!isSettled) return of(undefined);
      return circle$.pipe(
        switchMap((people) => {
          const circle = new Set(people);
          return watchStoredRepositories(eventStore, people).pipe(
            map((found) => ({
              people,
              repositories: found.filter((repository) =>
                repository.confirmedMaintainers.some((maintainer) => circle.has(maintainer)),
              ),
            })),
          );
        }),
      );
    }),
  );
}

function watchNetworkEvidence(viewer: string, identities: readonly string[]): Observable<NetworkCiEvidence> {
  const graph$ = loadViewerRepositoryGraph(viewer);
  const found$ = watchNetworkRepositories(graph$, watchFollowedPeople(viewer)).pipe(
    switchMap((network) => {
      if (!network) return of(undefined);
      const { people, repositories } = network;
      const coordinates = repositories.flatMap((repository) => repository.confirmedMaintainerCoordinates);
      if (coordinates.length === 0) return of({ people, settlements: [], evidence: NO_EVIDENCE });
      const followed = new Set(people);
      const events$ = watchStoredEvents(eventStore, [
        { kinds: CI_RESULT_KINDS, authors: [...identities] },
        { kinds: [CI_REQUEST_KIND, CI_SERVICE_REQUEST_KIND], "#p": [...identities] },
      ]);
      const relays = unique([...gitIndexRelaysSetting.value, ...mostNamedRelays(repositories)]);
      return combineLatest([
        loadIdentityNetworkSettlement(identities, people, coordinates, relays),
        events$.pipe(map((events) => findNetworkEvidence(events, identities, repositories, followed))),
      ]).pipe(map(([settlement, evidence]) => ({ people, settlements: [settlement], evidence })));
    }),
  );
  return combineLatest([graph$, found$]).pipe(
    map(([{ contacts, repositories, graph }, found]) => {
      if (!found) return PENDING;
      const settlements = [contacts, repositories, graph, ...found.settlements];
      const { settled, partial } = toldBy(settlements);
      return {
        settled,
        // Who follows nobody misses nothing where there is no relay to ask.
        partial:
          settlements.some(({ failedRelayCount }) => failedRelayCount > 0) ||
          (partial && found.people.length > 0),
        evidence: found.evidence,
      };
    }),
  );
}
