import type { Profile } from "@/events/profile";
import { compareNames } from "@/lib/name-order";
import { plainLetters } from "@/lib/plain-letters";
import { unique } from "@/lib/sets";
import { nameMatchTier } from "../people/name-matching";
import { displayNameOf } from "../people/use-display-name";
import type { Standing } from "../people/use-standing";

/** So many people are offered while somebody types a name, as after "@". */
export const MOST_USERS_SHOWN = 8;
/** Kept for people who are called just what was typed: more letters don't bring them nearer. */
const PLACES_FOR_NAMESAKES = 3;

export interface UserSearchResult {
  pubkey: string;
  isGitFollow: boolean;
  isSocialFollow: boolean;
}

/** The people who may be meant: nearer ones come first, wherever else they turn up. */
interface KnownPeople {
  /** Whom the address that was typed names, as its domain says. */
  addressee: string | undefined;
  /** Those whom the screen is about. */
  priority: Iterable<string>;
  gitFollows: ReadonlySet<string>;
  socialFollows: ReadonlySet<string>;
  /** What the search relay found. */
  found: Iterable<string>;
  /** Everybody else whose profile is at hand. */
  others: Iterable<string>;
}

/** While the first letter of a second word is typed, relays are asked for the first word alone. */
export function normalizeSearchQuery(text: string): string {
  return text.trim().replace(/\s+\S$/u, "");
}

/**
 * Without a query, these are the people one is likely to mean; with one, those whose name or address holds it. Of those
 * whom one doesn't know, people with a confirmed address come first: the others may have copied their profile. They
 * don't crowd out a colleague of just that name who has no address.
 */
export function rankUsers(
  query: string,
  people: KnownPeople,
  profileOf: (pubkey: string) => Profile | undefined,
  standingOf: (pubkey: string) => Standing,
): UserSearchResult[] {
  const wanted = plainLetters(query).trim();
  const { addressee, priority, gitFollows, socialFollows, found, others } = people;
  const matchOf = (pubkey: string) => {
    const profile = profileOf(pubkey);
    return profile && nameMatchTier(pubkey, profile, wanted);
  };
  const meantAmong = (pubkeys: Iterable<string>) =>
    Array.from(pubkeys).filter((pubkey) => wanted === "" || matchOf(pubkey) !== undefined);
  const tiers = [priority, gitFollows, socialFollows].map(meantAmong);
  const strangers = wanted === "" ? [] : [found, others].map(meantAmong);
  const isConfirmed = (pubkey: string) => standingOf(pubkey) < 2;
  const confirmed = strangers.flat().filter(isConfirmed);
  const namesakes = unique(strangers.flat()).filter(
    (pubkey) => !isConfirmed(pubkey) && matchOf(pubkey) === 0,
  );
  if (addressee) tiers.unshift([addressee]);
  tiers.push(confirmed, namesakes, ...strangers);
  const seen = new Set<string>();
  const results: UserSearchResult[] = [];
  for (const tier of tiers) {
    const matches: NamedUser[] = [];
    for (const pubkey of tier) {
      if (seen.has(pubkey)) continue;
      seen.add(pubkey);
      const name = displayNameOf(pubkey, profileOf(pubkey)).name.toLowerCase();
      matches.push({ pubkey, name, standing: standingOf(pubkey) });
    }
    const kept = tier === confirmed ? Math.min(namesakes.length, PLACES_FOR_NAMESAKES) : 0;
    for (const { pubkey } of firstByName(matches, Math.max(0, MOST_USERS_SHOWN - results.length - kept))) {
      results.push({
        pubkey,
        isGitFollow: gitFollows.has(pubkey),
        isSocialFollow: socialFollows.has(pubkey),
      });
    }
    if (results.length === MOST_USERS_SHOWN) break;
  }
  return results;
}

interface NamedUser {
  pubkey: string;
  name: string;
  standing: Standing;
}

const inOrder = (a: NamedUser, b: NamedUser) => compareNames(a.name, b.name) || a.standing - b.standing;

/** Thousands may match, and sorting them all would hold up whoever types. */
function firstByName(users: readonly NamedUser[], count: number): NamedUser[] {
  const first: NamedUser[] = [];
  for (const user of users) {
    const last = first[count - 1];
    if (last && inOrder(user, last) >= 0) continue;
    const place = first.findIndex((other) => inOrder(user, other) < 0);
    first.splice(place === -1 ? first.length : place, 0, user);
    first.splice(count);
  }
  return first;
}
