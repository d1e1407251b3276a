import type { NostrEvent } from "applesauce-core/helpers/event";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { PINNED_REPOSITORIES_KIND } from "@/events/event-kinds";
import { nextListVersion, type TagsEdit } from "@/events/lists/own-list";
import {
  listedRepositories,
  withoutRepository,
  withRepositoriesInOrder,
  withRepository,
} from "@/events/lists/repository-list-edits";
import { type Action, actionRunner } from "@/identity/accounts/action-runner";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";

function changePins(current: NostrEvent | undefined, edit: TagsEdit): Action {
  return async ({ sign, publish }) =>
    publish(await sign(nextListVersion(PINNED_REPOSITORIES_KIND, current, edit)));
}

/**
 * The pins in their new order. What was pinned after the page had shown them, here or on another device, keeps its
 * place at the end; what was unpinned meanwhile stays off the list.
 */
export function reorderedPins(
  ordered: readonly RepoCoordinate[],
  seen: readonly RepoCoordinate[],
  current: readonly RepoCoordinate[],
): RepoCoordinate[] {
  const known = new Set([...ordered, ...seen]);
  return [
    ...ordered.filter((coordinate) => current.includes(coordinate)),
    ...current.filter((coordinate) => !known.has(coordinate)),
  ];
}

/** Changes which repositories the signed-in person shows first, once the newest version of the list is known. */
export function usePinnedRepositoryActions() {
  const { execute, pending } = usePersonalReplaceablePreflight();
  const change = (editOf: (current: NostrEvent | undefined) => TagsEdit) =>
    execute(PINNED_REPOSITORIES_KIND, (current) => actionRunner.run(changePins, current, editOf(current)));
  return {
    async pinRepo(coordinate: RepoCoordinate) {
      // The list is public, and would tell everybody that the repository exists.
      if (isPrivateCoordinate(coordinate)) throw new Error("Private repositories can't be pinned.");
      await change(() => withRepository(coordinate));
    },
    unpinRepo: (coordinate: RepoCoordinate) => change(() => withoutRepository(coordinate)),
    /** `seen` is the list as it was when the new order was chosen. */
    reorderPinnedRepos: (ordered: readonly RepoCoordinate[], seen: readonly RepoCoordinate[]) =>
      change((current) =>
        withRepositoriesInOrder(reorderedPins(ordered, seen, current ? listedRepositories(current) : [])),
      ),
    pending,
  };
}
