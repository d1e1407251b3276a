import { use$ } from "applesauce-react/hooks/use-$";
import { useCallback, useDeferredValue, useEffect, useMemo, useState } from "react";
import { BehaviorSubject, filter, map, of, Subject, switchMap, take } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { privateGitRelayListState } from "@/git/access/private-relay-session";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { type NamecoinQueryState, useNamecoinQuery } from "@/identity/names/namecoin/use-namecoin-query";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { useFollows } from "@/identity/people/follow-checks";
import { useStanding } from "@/identity/people/use-standing";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { isWholeAddress } from "@/links/person-identifier";
import type { ProgressByRelay } from "@/nostr/subscriptions/relay-progress";
import { knownAnnouncements$, knownProfiles$ } from "./known-events";
import { listedRepositories, matchingRepositories, peopleOfThatName } from "./matching-repositories";
import { pageNamedBy } from "./named-page";
import type { PeopleSought } from "./people-search";
import { createListingRun, createQueryRun, type QueryAnswer } from "./query-run";
import { showRepositories, type WantedRepositories } from "./shown-repositories";
import { useRowCount } from "./use-row-count";

export interface RepositorySearchResult {
  /** Undefined while not yet known. */
  readonly repos: readonly RepositoryView[] | undefined;
  /** How many of them showed when people left this page, to which they have come back. */
  readonly countBefore: number;
  /** The text that they answer; it may lag behind what is typed. */
  readonly answered: string;
  readonly isLoading: boolean;
  readonly hasMore: boolean;
  /** Further repositories show without waiting for relays. */
  readonly hasMoreAtHand: boolean;
  readonly loadMore: () => void;
  readonly matchedUserPubkeys: ReadonlySet<string>;
  readonly relays: ProgressByRelay;
  readonly profileRelays: ProgressByRelay;
  readonly namecoin: NamecoinQueryState;
}

interface RepositorySearchInput {
  /** What stands in the search box. This device answers to each letter. */
  readonly typed: string;
  /** What relays are asked for, once somebody has stopped typing. */
  readonly asked: string;
  /** Lists and searches these relays in place of the usual ones. Memoise it. */
  readonly relayOverride?: readonly string[] | undefined;
  /** Another number starts the search afresh. */
  readonly attempt: number;
}

const NO_RELAYS: readonly string[] = [];
const NOBODY: ReadonlySet<string> = new Set();
const NOBODY_ASKED: ProgressByRelay = new Map();
const NOTHING_SOUGHT: QueryAnswer = {
  relays: NOBODY_ASKED,
  profileRelays: NOBODY_ASKED,
  isLoading: false,
  mayHaveMore: false,
  found: NOBODY,
  people: NOBODY,
};

/** Lists repositories, or searches for them: among what this device knows at once, and then on relays. */
export function useRepositorySearch(input: RepositorySearchInput): RepositorySearchResult {
  const { asked, relayOverride } = input;
  const typed = useDeferredValue(input.typed).trim();
  const namecoin = useNamecoinQuery(asked);
  const { answer, relays, profileRelays, nextPage$ } = useQueryAnswer(input, namecoin);

  const announcements = use$(knownAnnouncements$);
  const profiles = use$(knownProfiles$);
  const isAnswered = typed === asked;
  const found = isAnswered ? answer?.found : undefined;
  const peopleFound = isAnswered ? answer?.people : undefined;
  const people = useMemo(() => {
    const named = pubkeyFromIdentifier(typed);
    const known = named || !profiles ? [] : peopleOfThatName(profiles, typed);
    return new Set([
      ...(named ? [named] : []),
      ...known.map(({ pubkey }) => pubkey),
      ...(peopleFound ?? NOBODY),
    ]);
  }, [profiles, typed, peopleFound]);
  const standingOf = useStanding();
  const matches = useMemo(() => {
    if (!announcements) return undefined;
    if (typed === "") return listedRepositories(announcements, relayOverride);
    return matchingRepositories(announcements, typed, found ?? NOBODY, people, relayOverride, standingOf);
  }, [announcements, typed, found, people, relayOverride, standingOf]);

  const { count, countBefore, showMore } = useRowCount(typed);
  const inGivenOrder = relayOverride !== undefined || typed !== "";
  const [wanted$] = useState(() => new BehaviorSubject<WantedRepositories | undefined>(undefined));
  useEffect(() => {
    if (!announcements || !matches) return;
    wanted$.next({ subject: typed, people, matches, announcements, count, inGivenOrder });
  }, [wanted$, typed, people, matches, announcements, count, inGivenOrder]);
  const latest = use$(() => showRepositories(wanted$.pipe(filter((wanted) => wanted !== undefined))), []);
  /** What a store tells is drawn at one go, and a list of new rows takes longer than the pause between two letters. */
  const shown = useDeferredValue(latest);

  const hasMoreAtHand = shown?.hasMore ?? false;
  const mayHaveMore = isAnswered && (answer?.mayHaveMore ?? true);
  const loadMore = useCallback(() => {
    showMore();
    if (mayHaveMore) nextPage$.next();
  }, [showMore, mayHaveMore, nextPage$]);
  return {
    repos: shown?.repositories,
    countBefore,
    answered: shown?.wanted.subject ?? "",
    isLoading: !isAnswered || !answer || answer.isLoading || shown?.wanted.subject !== typed,
    hasMore: hasMoreAtHand || mayHaveMore,
    hasMoreAtHand,
    loadMore,
    matchedUserPubkeys: shown?.wanted.subject ? shown.wanted.people : NOBODY,
    relays,
    profileRelays,
    namecoin,
  };
}

/** What relays say to the query, or which repositories they list without one. */
function useQueryAnswer(
  { asked, relayOverride, attempt }: RepositorySearchInput,
  namecoin: NamecoinQueryState,
) {
  const indexRelays = use$(gitIndexRelaysSetting);
  const activePubkey = useActivePubkey();
  const privateList = use$(privateGitRelayListState);
  const { gitFollows: gitAuthors, socialFollows: contacts } = useFollows();
  const privateRelays =
    activePubkey && privateList.pubkey === activePubkey ? privateList.relayUrls : NO_RELAYS;
  const privateServices = relayOverride ? NO_RELAYS : privateRelays;
  const searchRelays = relayOverride ?? indexRelays;
  const relays = normalizeRelayUrlList([...searchRelays, ...privateServices]);
  const addressee = useNip05Identity(isWholeAddress(asked) && !namecoin.isNamecoinQuery ? asked : undefined);
  const sought = peopleSoughtBy(asked, addressee.status === "found" ? addressee.pubkey : undefined, namecoin);
  const [nextPage$] = useState(() => new Subject<void>());

  const latest = use$(() => {
    const ofQuery = map((answer: QueryAnswer) => ({ query: asked, answer }));
    if (asked === "") return createListingRun({ relays, privateRelays, nextPage$ }).pipe(ofQuery);
    if (pageNamedBy(asked)?.isAddress) return of(NOTHING_SOUGHT).pipe(ofQuery);
    return knownProfiles$.pipe(
      take(1),
      switchMap((profiles) => {
        const known = peopleOfThatName(profiles, asked);
        const people = { query: asked, sought, known, gitAuthors, contacts };
        return createQueryRun({ ...people, relays, privateRelays, searchRelays, privateServices, nextPage$ });
      }),
      ofQuery,
    );
  }, [asked, relays.join(" "), privateRelays.join(" "), JSON.stringify(sought), attempt]);
  return {
    // For a moment the last query's answer is all there is: it must not count as this one's.
    answer: latest?.query === asked ? latest.answer : undefined,
    relays: latest?.answer.relays ?? NOBODY_ASKED,
    profileRelays: latest?.answer.profileRelays ?? NOBODY_ASKED,
    nextPage$,
  };
}

function peopleSoughtBy(
  query: string,
  addressee: string | undefined,
  namecoin: NamecoinQueryState,
): PeopleSought {
  const pubkey = pubkeyFromIdentifier(query) ?? addressee ?? namecoin.pubkey;
  if (pubkey) return { type: "one", pubkey };
  if (!namecoin.isNamecoinQuery) return { type: "by name" };
  return { type: namecoin.status === "resolving" ? "awaited" : "nobody" };
}
