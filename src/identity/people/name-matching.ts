import type { Profile } from "@/events/profile";
import { plainLetters } from "@/lib/plain-letters";

const namesOfProfiles = new WeakMap<Profile, readonly string[]>();

/** What people may look for somebody by, in plain letters. Thousands of profiles are compared with each letter typed. */
export function namesOf(profile: Profile): readonly string[] {
  const known = namesOfProfiles.get(profile);
  if (known) return known;
  const { name, username, display_name, displayName, nip05 } = profile;
  const names = [name, username, display_name, displayName, ...partsOfAddress(nip05)]
    .map((text) => text && plainLetters(text).trim())
    .filter((text): text is string => Boolean(text));
  namesOfProfiles.set(profile, names);
  return names;
}

/** "_@tidewater.example" also stands for "tidewater". */
function partsOfAddress(nip05: string | undefined): (string | undefined)[] {
  const address = nip05?.trim().toLowerCase();
  if (!address) return [];
  const [local, domain] = address.split("@");
  return local === "_" && domain ? [address, domain, domain.split(".")[0]] : [address, local];
}

/** How well somebody's names match: 0 for the exact name or address, 1 for its beginning, 2 for a part. */
export type NameMatchTier = 0 | 1 | 2;

/** Nothing when no name matches. The query is in plain letters and without blanks around it. */
export function nameMatchTier(profile: Profile, query: string): NameMatchTier | undefined {
  let best: NameMatchTier | undefined;
  for (const name of namesOf(profile)) {
    const at = name.indexOf(query);
    if (at < 0) continue;
    const tier = at > 0 ? 2 : name === query ? 0 : 1;
    if (best === undefined || tier < best) best = tier;
  }
  return best;
}
