import type { Profile } from "@/events/profile";
import { compareNames } from "@/lib/name-order";
import { plainLetters } from "@/lib/plain-letters";
import { nameMatchTier } from "../people/name-matching";

/** So many people are offered while somebody types a name, as after "@". */
export const MOST_USERS_SHOWN = 8;

export interface UserSearchResult {
  pubkey: string;
  profile: Profile | undefined;
  isGitFollow: boolean;
  isSocialFollow: boolean;
}

/** The people who may be meant: nearer ones come first, wherever else they turn up. */
interface KnownPeople {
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

/** Without a query, these are the people one is likely to mean; with one, those whose name or address holds it. */
export function rankUsers(
  query: string,
  people: KnownPeople,
  profileOf: (pubkey: string) => Profile | undefined,
): UserSearchResult[] {
  const wanted = plainLetters(query).trim();
  const { priority, gitFollows, socialFollows, found, others } = people;
  const tiers = [priority, gitFollows, socialFollows, ...(wanted === "" ? [] : [found, others])];
  const seen = new Set<string>();
  const results: UserSearchResult[] = [];
  for (const tier of tiers) {
    const matches: NamedUser[] = [];
    for (const pubkey of tier) {
      if (seen.has(pubkey)) continue;
      seen.add(pubkey);
      const profile = profileOf(pubkey);
      if (wanted !== "" && !(profile && nameMatchTier(profile, wanted) !== undefined)) continue;
      const name = profile?.display_name ?? profile?.displayName ?? profile?.name ?? pubkey;
      matches.push({ pubkey, profile, name: name.toLowerCase() });
    }
    for (const { pubkey, profile } of firstByName(matches, MOST_USERS_SHOWN - results.length)) {
      results.push({
        pubkey,
        profile,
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
  profile: Profile | undefined;
  name: string;
}

/** Thousands may match, and sorting them all would hold up whoever types. */
function firstByName(users: readonly NamedUser[], count: number): NamedUser[] {
  const first: NamedUser[] = [];
  for (const user of users) {
    const last = first[count - 1];
    if (last && compareNames(user.name, last.name) >= 0) continue;
    const place = first.findIndex(({ name }) => compareNames(user.name, name) < 0);
    first.splice(place === -1 ? first.length : place, 0, user);
    first.splice(count);
  }
  return first;
}
