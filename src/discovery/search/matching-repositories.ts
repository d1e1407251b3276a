import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { readProfile } from "@/events/profile";
import { nameMatchTier } from "@/identity/people/name-matching";
import type { Standing } from "@/identity/people/use-standing";
import { groupBy } from "@/lib/group-by";
import { plainLetters } from "@/lib/plain-letters";
import { normalizeRelayUrl, normalizeRelayUrlList } from "@/lib/relay-url";
import type { KnownAnnouncements, KnownEvents } from "./known-events";
import {
  announcedName,
  announcementMatchesTerms,
  descriptionMatchesTerms,
  lookOfName,
  type ProfileCandidate,
  searchTerms,
} from "./search-matching";

/** Those whose name or address holds the text. What they write about themselves only relays search. */
export function peopleOfThatName(profiles: KnownEvents, query: string): ProfileCandidate[] {
  const wanted = plainLetters(query).trim();
  if (wanted === "") return [];
  const people: ProfileCandidate[] = [];
  for (const event of profiles.values()) {
    const profile = readProfile(event);
    if (profile && nameMatchTier(event.pubkey, profile, wanted) !== undefined)
      people.push({ pubkey: event.pubkey, profile, createdAt: event.created_at });
  }
  return people;
}

export interface RepositoryMatches {
  /** The addresses of the announcements, in the order in which their repositories are to be looked at. */
  readonly coordinates: readonly RepoCoordinate[];
  /** Those that match only by their author, who has to be a member of the repository to count. */
  readonly byAuthor: ReadonlySet<string>;
}

type Announced = [RepoCoordinate, NostrEvent];

const newestFirst = ([, a]: Announced, [, b]: Announced) => b.created_at - a.created_at;

/** All that is known, the newest first; of certain relays only what they sent, in the order of the addresses. */
export function listedRepositories(
  announcements: KnownAnnouncements,
  relayOverride: readonly string[] | undefined,
): RepositoryMatches {
  const isSent = relayOverride && senderTest(relayOverride);
  const listed = isSent
    ? Array.from(announcements)
        .filter(([, event]) => isSent(event))
        .sort(([a], [b]) => (a < b ? -1 : 1))
    : Array.from(announcements).sort(newestFirst);
  return { coordinates: listed.map(([coordinate]) => coordinate), byAuthor: new Set() };
}

/** Whether events came from one of the relays; asked of thousands, which came from few. */
function senderTest(relays: readonly string[]): (event: NostrEvent) => boolean {
  const wanted = new Set(normalizeRelayUrlList(relays));
  const answers = new Map<string, boolean>();
  const isWanted = (sender: string) => {
    const answer = answers.get(sender) ?? wanted.has(normalizeRelayUrl(sender));
    answers.set(sender, answer);
    return answer;
  };
  return (event) => Array.from(getSeenRelays(event) ?? []).some(isWanted);
}

/**
 * Anybody can copy a repository, and the copy is newer. Those whose names look the same change places among themselves:
 * first those that are named as somebody typed it, then the people whom one follows, then those with a confirmed address,
 * then the older announcements.
 */
function withCopiesLast(
  matches: readonly Announced[],
  isNamedSo: ReadonlySet<Announced>,
  standingOf: (pubkey: string) => Standing,
): Announced[] {
  const nameOf = ([, event]: Announced) => lookOfName(event);
  const next = new Map<string, Iterator<Announced>>();
  for (const [name, namesakes] of groupBy(matches, nameOf)) {
    if (namesakes.length > 1)
      namesakes.sort(
        (a, b) =>
          Number(isNamedSo.has(b)) - Number(isNamedSo.has(a)) ||
          standingOf(a[1].pubkey) - standingOf(b[1].pubkey) ||
          a[1].created_at - b[1].created_at,
      );
    next.set(name, namesakes.values());
  }
  return matches.map((match) => next.get(nameOf(match))?.next().value ?? match);
}

/** What relays found, and what else is known to match the query: first those that have it in their name, the newest first. */
export function matchingRepositories(
  announcements: KnownAnnouncements,
  query: string,
  found: ReadonlySet<string>,
  people: ReadonlySet<string>,
  relayOverride: readonly string[] | undefined,
  standingOf: (pubkey: string) => Standing,
): RepositoryMatches {
  const terms = searchTerms(query);
  const isSent = relayOverride && senderTest(relayOverride);
  const matches: Announced[] = [];
  const byAuthor = new Set<string>();
  for (const entry of announcements) {
    const [coordinate, event] = entry;
    if (isSent && !isSent(event)) continue;
    const matchesTerms = isPrivateCoordinate(coordinate) ? announcementMatchesTerms : descriptionMatchesTerms;
    if (!found.has(coordinate) && !matchesTerms(event, terms)) {
      if (!people.has(event.pubkey)) continue;
      byAuthor.add(coordinate);
    }
    matches.push(entry);
  }
  const isNamedSo = new Set(
    matches.filter(([, event]) => terms.every((term) => announcedName(event).includes(term))),
  );
  matches.sort((a, b) => Number(isNamedSo.has(b)) - Number(isNamedSo.has(a)) || newestFirst(a, b));
  const ordered = withCopiesLast(matches, isNamedSo, standingOf);
  return { coordinates: ordered.map(([coordinate]) => coordinate), byAuthor };
}
