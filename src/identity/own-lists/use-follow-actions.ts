/*
 * Gives components the functions that put people on the follow list or the git authors list, or
 * take them off. A press goes through the preflight, which supplies the current list; the action
 * runner then edits that version, signs it and publishes it. Both lists share this path and differ
 * in their kind. Only the plain follow refuses to go on when no list was found.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { FOLLOW_LIST_KIND, GIT_AUTHORS_LIST_KIND } from "@/events/event-kinds";
import { nextListVersion, type TagsEdit, withoutPerson, withPerson } from "@/events/lists/own-list";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { type Action, actionRunner } from "../accounts/action-runner";

type PeopleListAction = (current: NostrEvent | undefined, pubkey: string) => Action;

/**
 * The kind and the edit are fixed here; the list and the person come with each run. The edit is
 * applied to the version handed in, so a stale one would bring back old entries or drop newer
 * ones.
 */
function peopleListAction(kind: number, edit: (pubkey: string) => TagsEdit): PeopleListAction {
  return (current, pubkey) =>
    async ({ sign, publish }) =>
      publish(await sign(nextListVersion(kind, current, edit(pubkey))));
}

const followAction = peopleListAction(FOLLOW_LIST_KIND, withPerson);
const unfollowAction = peopleListAction(FOLLOW_LIST_KIND, withoutPerson);
const addGitAuthorAction = peopleListAction(GIT_AUTHORS_LIST_KIND, withPerson);
const removeGitAuthorAction = peopleListAction(GIT_AUTHORS_LIST_KIND, withoutPerson);

/** The relays were asked, and know of no list. */
export class NoFollowListError extends Error {
  constructor() {
    super("No follow list of yours was found. Follow somebody on their profile page to begin one.");
  }
}

/** Runs an action on the newest version of the list, once enough relays have told theirs. */
function usePeopleList(kind: number) {
  const { execute, pending } = usePersonalReplaceablePreflight();
  const run = (action: PeopleListAction, pubkey: string, needsList = false) =>
    execute(kind, (current) => {
      // Thrown before the action runs, so nothing has been signed or published when a caller
      // catches it.
      if (needsList && !current) throw new NoFollowListError();
      return actionRunner.run(action, current, pubkey);
    });
  return { run, pending };
}

export function useFollowActions() {
  const { run, pending } = usePeopleList(FOLLOW_LIST_KIND);
  return {
    // The third argument makes a missing list an error. Without it, a list that the relays merely
    // failed to show would be replaced by one that names this person alone.
    follow: (pubkey: string) => run(followAction, pubkey, true),
    /** Begins a list of its own when there is none. */
    followAnyway: (pubkey: string) => run(followAction, pubkey),
    unfollow: (pubkey: string) => run(unfollowAction, pubkey),
    pending,
  };
}

/** Whose git activity the signed-in person follows. */
export function useGitAuthorActions() {
  const { run, pending } = usePeopleList(GIT_AUTHORS_LIST_KIND);
  return {
    // A missing list is no error here: the first author added begins it.
    addGitAuthor: (pubkey: string) => run(addGitAuthorAction, pubkey),
    removeGitAuthor: (pubkey: string) => run(removeGitAuthorAction, pubkey),
    pending,
  };
}
