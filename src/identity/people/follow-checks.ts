import type { NostrEvent } from "applesauce-core/helpers/event";
import { FOLLOW_LIST_KIND, GIT_AUTHORS_LIST_KIND } from "@/events/event-kinds";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import { useActivePubkey } from "../accounts/use-signer-account";

/** Every avatar asks, and follow lists hold thousands: each list is read once. */
const followedPeople = new WeakMap<NostrEvent, ReadonlySet<string>>();

function peopleOn(list: NostrEvent): ReadonlySet<string> {
  const known = followedPeople.get(list);
  if (known) return known;
  const people = new Set(list.tags.flatMap(([name, pubkey]) => (name === "p" && pubkey ? [pubkey] : [])));
  followedPeople.set(list, people);
  return people;
}

/** Nothing while the list has not been seen, or nobody is signed in. */
function usePeopleOnOwnList(kind: number): ReadonlySet<string> | undefined {
  const list = useReplaceableEvent(kind, useActivePubkey());
  return list && peopleOn(list);
}

function useIsOnOwnList(kind: number, pubkey: string | undefined): boolean | undefined {
  const people = usePeopleOnOwnList(kind);
  return pubkey === undefined ? undefined : people?.has(pubkey);
}

/** Nothing while that is unknown: nobody is signed in, or their list has not been seen. */
export function useIsFollowing(pubkey: string | undefined): boolean | undefined {
  return useIsOnOwnList(FOLLOW_LIST_KIND, pubkey);
}

export function useIsGitAuthorFollowed(pubkey: string | undefined): boolean | undefined {
  return useIsOnOwnList(GIT_AUTHORS_LIST_KIND, pubkey);
}

const NOBODY: ReadonlySet<string> = new Set();

/** Whom the signed-in person follows, as far as that is known. */
export function useFollows(): { gitFollows: ReadonlySet<string>; socialFollows: ReadonlySet<string> } {
  return {
    gitFollows: usePeopleOnOwnList(GIT_AUTHORS_LIST_KIND) ?? NOBODY,
    socialFollows: usePeopleOnOwnList(FOLLOW_LIST_KIND) ?? NOBODY,
  };
}
