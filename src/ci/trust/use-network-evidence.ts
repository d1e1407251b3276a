/*
 * Gathers what the viewer's network shows about a set of CI identities and keeps it current while
 * the hook is in use. The hook keys a stream by viewer and identities, the stream follows the
 * network's activity, and each state of it is turned into evidence listed by identity. Its reading
 * passes through unchanged, so callers can tell an empty result that is final from one still
 * loading.
 */
import { map, type Observable, of } from "rxjs";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { sortedSetKey } from "@/lib/sets";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { useStreamOf } from "../use-stream-of";
import { findNetworkEvidence } from "./network-evidence";
import type { CiTrustEvidence } from "./trust-classification";
import { watchNetworkActivity } from "./viewer-network";
import { watchFollowedPeople } from "./viewer-repository-graph";

interface NetworkCiEvidence {
  readonly reading: Reading;
  /** By the identity that it speaks for. */
  readonly evidence: ReadonlyMap<string, readonly CiTrustEvidence[]>;
}

const PENDING: NetworkCiEvidence = { reading: "loading", evidence: new Map() };
const NOTHING_TO_FIND: NetworkCiEvidence = { ...PENDING, reading: "read" };

/** What people whom the viewer follows have had to do with CI services, told by the services' pubkeys. */
export function useNetworkCiEvidence(identities: readonly string[]): NetworkCiEvidence {
  const viewer = useActivePubkey();
  // With nobody signed in or nobody to ask about, the answer is "read" at once; "loading" would
  // leave callers that combine readings waiting forever.
  const isWanted = viewer !== undefined && identities.length > 0;
  const evidence = useStreamOf(isWanted ? `${viewer} ${sortedSetKey(identities)}` : undefined, () =>
    viewer === undefined ? of(NOTHING_TO_FIND) : watchNetworkEvidence(viewer, identities),
  );
  return isWanted ? (evidence ?? PENDING) : NOTHING_TO_FIND;
}

function watchNetworkEvidence(viewer: string, identities: readonly string[]): Observable<NetworkCiEvidence> {
  return watchNetworkActivity(viewer, watchFollowedPeople(viewer), identities).pipe(
    map((network) => {
      // Until the network is known there is nothing to judge by, which must not look like a
      // finished search.
      if (!network) return PENDING;
      const { people, repositories, events, reading } = network;
      return {
        reading,
        evidence: findNetworkEvidence(events, identities, repositories, new Set(people)),
      };
    }),
  );
}
