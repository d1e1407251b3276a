/*
 * Lets components follow and unfollow repositories, and tells them whether one is followed.
 * Changes go through the preflight to get the current list, then through the action runner, which
 * signs and publishes the edited version. The check reads the list through useReplaceableEvent and
 * asks for no preflight.
 */
import type { NostrEvent } from "nostr-tools/pure";
import type { RepoCoordinate } from "@/events/coordinates";
import { FOLLOWED_REPOSITORIES_KIND } from "@/events/event-kinds";
import { nextListVersion, type TagsEdit } from "@/events/lists/own-list";
import { listedRepositories, withoutRepository, withRepository } from "@/events/lists/repository-list-edits";
import { type Action, actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";

function changeList(
  current: NostrEvent | undefined,
  editFor: (coordinate: RepoCoordinate) => TagsEdit,
  coordinates: readonly RepoCoordinate[],
): Action {
  // Folds the edits for all coordinates into one, so that three repositories make one new version,
  // with one signature and one publication. Separate runs would each need the version that the run
  // before had made.
  const edit: TagsEdit = (tags) =>
    coordinates.reduce((edited, coordinate) => editFor(coordinate)(edited), [...tags]);
  return async ({ sign, publish }) =>
    publish(await sign(nextListVersion(FOLLOWED_REPOSITORIES_KIND, current, edit)));
}

/** Changes the list of repositories that the signed-in person follows, once its newest version is known. */
export function useFollowRepo() {
  const { execute, pending } = usePersonalReplaceablePreflight();
  // The list is taken from the callback, not from what the component last rendered, so the edit
  // applies to the version that the preflight found.
  const change = (
    editFor: (coordinate: RepoCoordinate) => TagsEdit,
    coordinates: readonly RepoCoordinate[],
  ) =>
    execute(FOLLOWED_REPOSITORIES_KIND, (current) =>
      actionRunner.run(changeList, current, editFor, coordinates),
    );
  return {
    // Takes several coordinates, which are added together in a single version of the list.
    followRepo: (...coordinates: RepoCoordinate[]) => change(withRepository, coordinates),
    unfollowRepo: (...coordinates: RepoCoordinate[]) => change(withoutRepository, coordinates),
    pending,
  };
}

/** Undefined while unknown: nobody is signed in, or their list has not been seen. */
export function useIsFollowingRepo(coordinates: readonly RepoCoordinate[]): boolean | undefined {
  const list = useReplaceableEvent(FOLLOWED_REPOSITORIES_KIND, useActivePubkey());
  // Without coordinates there is nothing to ask about. This check gives undefined, where some() on
  // an empty array would give false and claim that the repository isn't followed.
  if (!list || coordinates.length === 0) return undefined;
  const followed = listedRepositories(list);
  // One listed coordinate is enough: of two given, with only the second on the list, the answer is
  // true.
  return coordinates.some((coordinate) => followed.includes(coordinate));
}
