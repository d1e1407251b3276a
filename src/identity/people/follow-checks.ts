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

function useIsOnOwnList(kind: number, pubkey: string | undefined): boolean | undefined {
  const list = useReplaceableEvent(kind, useActivePubkey());
  return list && pubkey !== undefined ? peopleOn(list).has(pubkey) : undefined;
}

/** Nothing while that is unknown: nobody is signed in, or their list has not been seen. */
export function useIsFollowing(pubkey: string | undefined): boolean | undefined {
  return useIsOnOwnList(FOLLOW_LIST_KIND, pubkey);
}

export function useIsGitAuthorFollowed(pubkey: string | undefined): boolean | undefined {
  return useIsOnOwnList(GIT_AUTHORS_LIST_KIND, pubkey);
}
