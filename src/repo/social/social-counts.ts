/*
 * Turns events from the store into a repository's stars, followers and zap totals. Each hook asks
 * useEventsNaming for the events of one kind that tag the repository, then reduces them:
 * countStars and sumZaps are pure and can be tested alone, while followers are simply the distinct
 * authors. The figures follow the store and change as events arrive in it.
 */
import type { Filter } from "applesauce-core/helpers/filter";
import { use$ } from "applesauce-react/hooks/use-$";
import type { NostrEvent } from "nostr-tools/pure";
import { useMemo } from "react";
import { announcementCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { getZapEntry } from "@/events/discussion/zap-events";
import { FOLLOWED_REPOSITORIES_KIND, REACTION_KIND, ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { walletServicesRead$, zapStanding } from "@/identity/wallet/zap-standing";
import { calmly } from "@/lib/calmly";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";

// The pages of a repository keep its stars, followers and zaps coming into the event store; here they are counted.

interface RepoStars {
  readonly count: number;
  readonly isStarred: boolean;
  /** All of them: who starred it on two devices has given two. */
  readonly myStarEvents: readonly NostrEvent[];
  readonly stargazers: readonly string[];
}

interface RepoFollowers {
  readonly count: number;
  readonly followers: readonly string[];
}

interface RepoZapTotals {
  readonly totalSats: number;
  /** The most generous first. */
  readonly zappers: readonly { readonly pubkey: string; readonly totalSats: number }[];
}

/** Each person counts once, whichever maintainers' announcements they starred. */
export function countStars(
  announcements: readonly NostrEvent[],
  reactions: readonly NostrEvent[],
  self: string | undefined,
): RepoStars {
  // A reaction with other content, such as "-" or an emoji, is no star.
  const likes = reactions.filter(({ kind, content }) => kind === REACTION_KIND && content === "+");
  // A like that names two of the announcements is found once for each of them; without unique it
  // would stand twice in myStarEvents.
  const stars = unique(
    announcements.flatMap((announcement) => {
      const coordinate = announcementCoordinate(announcement);
      return likes.filter(
        (like) => tagValues(like, "e").includes(announcement.id) || tagValues(like, "a").includes(coordinate),
      );
    }),
  );
  // With nobody signed in, self is undefined and matches no event, so isStarred is false.
  const myStarEvents = stars.filter(({ pubkey }) => pubkey === self);
  const stargazers = unique(stars.map(({ pubkey }) => pubkey));
  return { count: stargazers.length, isStarred: myStarEvents.length > 0, myStarEvents, stargazers };
}

/** Of receipts that count. */
export function sumZaps(receipts: readonly NostrEvent[]): RepoZapTotals {
  const sums = new Map<string, number>();
  for (const receipt of receipts) {
    const zap = getZapEntry(receipt);
    // A receipt that can't be read or is worth less than one sat is skipped, so its sender isn't
    // listed with a zero. Receipts of 21 and 40 sats from one sender become 61.
    if (zap && zap.amountSats > 0) sums.set(zap.sender, (sums.get(zap.sender) ?? 0) + zap.amountSats);
  }
  // A fresh array, so sorting it in place below touches nobody else's data. Senders with equal
  // sums keep the order in which they first appeared.
  const zappers = Array.from(sums, ([pubkey, totalSats]) => ({ pubkey, totalSats }));
  return {
    totalSats: zappers.reduce((sum, { totalSats }) => sum + totalSats, 0),
    zappers: zappers.sort((a, b) => b.totalSats - a.totalSats),
  };
}

/**
 * One shared array, so that the memos depending on it don't run again with each render while
 * nothing is found.
 */
const NO_EVENTS: readonly NostrEvent[] = [];

/** Stored events of a kind that name one of the values in the tag; a burst of them is one change. */
function useEventsNaming(kind: number, names: Readonly<Record<"e" | "a", readonly string[]>>) {
  // Callers build new arrays on each render. Their text is equal as long as ids and order are,
  // which keeps the same subscription; a different order starts a new one.
  const key = JSON.stringify([names.e, names.a]);
  const events$ = useMemo(() => {
    const [ids, coordinates]: [string[], string[]] = JSON.parse(key);
    // Two filters, because conditions within one must all hold, while an event may name the
    // repository by id or by coordinate. An empty list gets no filter, and with none at all there
    // is no subscription.
    const filters: Filter[] = [];
    if (ids.length > 0) filters.push({ kinds: [kind], "#e": ids });
    if (coordinates.length > 0) filters.push({ kinds: [kind], "#a": coordinates });
    return filters.length === 0 ? undefined : eventStore.timeline(filters).pipe(calmly(100));
  }, [kind, key]);
  return use$(events$) ?? NO_EVENTS;
}

const NO_IDS: readonly string[] = [];

export function useRepoStars(announcements: readonly NostrEvent[]): RepoStars {
  const self = useActivePubkey();
  const reactions = useEventsNaming(REACTION_KIND, {
    e: announcements.map(({ id }) => id),
    a: announcements.map(announcementCoordinate),
  });
  // This saves work only if the caller passes the same announcements array again; a new one is
  // counted anew.
  return useMemo(() => countStars(announcements, reactions, self), [announcements, reactions, self]);
}

export function useRepoFollowers(coordinates: readonly RepoCoordinate[]): RepoFollowers {
  const lists = useEventsNaming(FOLLOWED_REPOSITORIES_KIND, { e: NO_IDS, a: coordinates });
  return useMemo(() => {
    const followers = unique(lists.map(({ pubkey }) => pubkey));
    return { count: followers.length, followers };
  }, [lists]);
}

export function useRepoZapTotals(announcements: readonly NostrEvent[]): RepoZapTotals {
  const receipts = useEventsNaming(ZAP_RECEIPT_KIND, {
    e: NO_IDS,
    a: announcements.map(announcementCoordinate),
  });
  // The value isn't used. Subscribing makes the component render again when it changes, and the
  // standing of each receipt is then asked anew; a memo over receipts alone would miss that.
  use$(walletServicesRead$);
  // One and the same announcement must be named by the receipt and confirm it.
  const counts = (receipt: NostrEvent) =>
    announcements.some(
      (announcement) =>
        repositoriesOf(receipt).includes(announcementCoordinate(announcement)) &&
        zapStanding(receipt, announcement) === "confirmed",
    );
  return sumZaps(receipts.filter(counts));
}
