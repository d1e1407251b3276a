/*
 * Feeds a resolved repository into the state watcher for a component, and gives a loading answer
 * until there is one.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import type { ResolvedRepository } from "./repository-resolution";
import { type RepositoryStateAnswer, watchRepositoryStates } from "./repository-states";

const UNKNOWN: RepositoryStateAnswer = { stateReading: "loading", relayStateMap: new Map() };

/** The signed state of a repository's branches and tags, from all its maintainers. */
export function useRepositoryStateEvents(resolved: ResolvedRepository | undefined): RepositoryStateAnswer {
  const { repo, repoRelayGroup, replaceableProgress, relayStates$ } = resolved ?? {};
  // The dependencies hold the maintainers joined to one string, so a new array with the same
  // entries in the same order does not restart the watch.
  const states = use$(
    () =>
      resolved &&
      watchRepositoryStates({
        ...resolved,
        identifier: resolved.repo.identifier,
        maintainers: resolved.repo.confirmedMaintainers,
      }),
    [repo?.identifier, repo?.confirmedMaintainers.join(), repoRelayGroup, replaceableProgress, relayStates$],
  );
  return states ?? UNKNOWN;
}
