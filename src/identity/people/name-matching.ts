import type { Profile } from "@/events/profile";
import { plainLetters } from "@/lib/plain-letters";
import { confirmedAddress } from "../names/confirmed-address";

const namesOfProfiles = new WeakMap<Profile, readonly string[]>();

/** In plain letters. Thousands of profiles are compared with each letter typed. */
function givenNames(profile: Profile): readonly string[] {
  const known = namesOfProfiles.get(profile);
  if (known) return known;
  const { name, username, display_name, displayName } = profile;
  const names = [name, username, display_name, displayName]
    // Anybody can call themselves by somebody's address: nobody is found by it for that.
    .map(
      (text) =>
        text &&
        plainLetters(text)
          .trim()
          .replace(/(.)@.*/, "$1"),
    )
    .filter((text): text is string => Boolean(text));
  namesOfProfiles.set(profile, names);
  return names;
}

/** "_@tidewater.example" also stands for "tidewater". */
function partsOfAddress(address: string): string[] {
  const [local = "", domain = ""] = address.split("@");
  return local === "_" ? [address, domain, domain.split(".")[0] ?? ""] : [address, local];
}

/** What people may look for somebody by, in plain letters: of addresses only one whose domain names that very key. */
export function namesOf(pubkey: string, profile: Profile): readonly string[] {
  const address = confirmedAddress(pubkey, profile);
  return address ? [...givenNames(profile), ...partsOfAddress(address)] : givenNames(profile);
}

/** How well somebody's names match: 0 for the exact name or address, 1 for its beginning, 2 for a part. */
export type NameMatchTier = 0 | 1 | 2;

/** Nothing when no name matches. The query is in plain letters and without blanks around it. */
export function nameMatchTier(pubkey: string, profile: Profile, query: string): NameMatchTier | undefined {
  let best: NameMatchTier | undefined;
  for (const name of namesOf(pubkey, profile)) {
    const at = name.indexOf(query);
    if (at < 0) continue;
    const tier = at > 0 ? 2 : name === query ? 0 : 1;
    if (best === undefined || tier < best) best = tier;
  }
  return best;
}
