import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import { type SignedBranches, sortSignedBranches } from "@/events/repository/standing-branches";
import { deletionTombstones } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";

/** What people signed of the branches, as far as the event store tells: those of the team, and others whom it names. */
export function findEarlierStates(repo: RepositoryView): SignedBranches {
  const { identifier, historyPubkeys } = repo;
  const addresses = historyPubkeys.map((pubkey) => repoCoordinate(pubkey, identifier));
  const deletions = deletionTombstones.find([{ authors: [...historyPubkeys], "#a": addresses }]);
  return sortSignedBranches(repo, [
    ...findRepositoryStates(identifier, historyPubkeys),
    // These say where the branches were if their author had dated them too far ahead.
    ...deletions.filter((deletion) => dateOfBranchesTakenBack(deletion) !== undefined),
  ]);
}
