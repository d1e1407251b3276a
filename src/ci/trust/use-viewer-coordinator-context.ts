/*
 * Joins three sources into how a coordinator stands to the signed-in viewer: the activity around
 * the people they follow, the coordinator's own statuses, and a domain checked through its NIP-05
 * address. The stream follows viewer and coordinator, while statuses and domain enter in the memo,
 * so a change in those recounts without reading relays again. The result stays loading until both
 * the network and the address lookup have an outcome.
 */
import { useMemo } from "react";
import { map } from "rxjs";
import type { CiRepositoryStatus } from "@/events/ci/coordinator-records";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { sortedUnique } from "@/lib/sets";
import { useStreamOf } from "../use-stream-of";
import { readNip05Address } from "./identity-verification";
import { domainOfOperator, normalizeDomain } from "./repository-domains";
import { findViewerCoordinatorFacts, type ViewerCoordinatorContext } from "./viewer-coordinator-context";
import { watchNetworkActivity } from "./viewer-network";
import { watchFollowedPeople } from "./viewer-repository-graph";

/**
 * Stands in for a signed-out viewer: with no people and no repositories, all counts come out as 0.
 */
const NOBODY = { viewer: "", people: new Set<string>(), repositories: [] };

/** How a coordinator stands to the viewer: to their repositories, and to those of the people they follow. */
export function useViewerCoordinatorContext(
  coordinatorPubkey: string,
  activeStatuses: readonly CiRepositoryStatus[],
  profileNip05: string | undefined,
): ViewerCoordinatorContext {
  const viewer = useActivePubkey();
  const claimed = profileNip05 === undefined ? undefined : readNip05Address(profileNip05);
  const address = claimed && domainOfOperator(claimed) !== undefined ? claimed : undefined;
  const identity = useNip05Identity(address?.nip05);
  // Any profile can claim any address, so the domain counts only when the lookup of that address
  // leads back to this coordinator's key.
  const isOwnDomain = identity.status === "found" && identity.pubkey === coordinatorPubkey;
  const domain = address && isOwnDomain ? normalizeDomain(address.domain) : undefined;
  // Without a usable address there is no lookup to wait for, and the context can settle on the
  // network alone.
  const isLookedUp = address === undefined || identity.status !== "loading";
  const hasFailed = address !== undefined && identity.status === "error";

  const key = viewer === undefined ? undefined : `${viewer} ${coordinatorPubkey}`;
  const network = useStreamOf(key, () => watchCircleActivity(viewer ?? "", coordinatorPubkey));

  return useMemo(() => {
    if (viewer === undefined) {
      const facts = findViewerCoordinatorFacts(coordinatorPubkey, NOBODY, [], [], domain);
      return { phase: "settled", signedIn: false, coverage: "complete", ...facts };
    }
    if (!network || network.reading === "loading" || !isLookedUp) return { phase: "loading", signedIn: true };
    const circle = { viewer, people: new Set(network.people), repositories: network.repositories };
    // A failed lookup still settles, as partial, so an unreachable domain doesn't keep the page
    // loading.
    return {
      phase: "settled",
      signedIn: true,
      coverage: network.reading !== "read" || hasFailed ? "partial" : "complete",
      ...findViewerCoordinatorFacts(coordinatorPubkey, circle, network.events, activeStatuses, domain),
    };
  }, [viewer, coordinatorPubkey, network, activeStatuses, domain, isLookedUp, hasFailed]);
}

function watchCircleActivity(viewer: string, coordinator: string) {
  // The viewer joins the people they follow, so that their own repositories are found by the same
  // search.
  const circle$ = watchFollowedPeople(viewer).pipe(map((followed) => sortedUnique([viewer, ...followed])));
  return watchNetworkActivity(viewer, circle$, [coordinator]);
}
