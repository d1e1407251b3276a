import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Profile, readProfile } from "@/events/profile";
import { plainLetters } from "@/lib/plain-letters";

/** Somebody who may be meant. */
export interface ProfileCandidate {
  readonly pubkey: string;
  readonly profile: Profile;
  /** When they wrote it, in unix seconds. */
  readonly createdAt: number;
}

/** How well a profile matches: 0 for the exact name or address, 1 for its beginning, 2 for a part, 3 for the text below. */
export type ProfileMatchTier = 0 | 1 | 2 | 3;

const namesOfProfiles = new WeakMap<Profile, readonly string[]>();

/** Thousands of profiles are compared with each letter that somebody types. */
function namesOf(profile: Profile): readonly string[] {
  const known = namesOfProfiles.get(profile);
  if (known) return known;
  const { name, username, display_name, displayName, nip05 } = profile;
  const names = [name, username, display_name, displayName, ...partsOfAddress(nip05)]
    .map((text) => text?.trim().toLowerCase())
    .filter((text): text is string => Boolean(text));
  namesOfProfiles.set(profile, names);
  return names;
}

export function namesInProfile(event: NostrEvent): readonly string[] {
  const profile = readProfile(event);
  return profile ? namesOf(profile) : [];
}

/** "_@tidewater.example" also stands for "tidewater". */
function partsOfAddress(nip05: string | undefined): (string | undefined)[] {
  const address = nip05?.trim().toLowerCase();
  if (!address) return [];
  const [local, domain] = address.split("@");
  return local === "_" && domain ? [address, domain, domain.split(".")[0]] : [address, local];
}

/** Nothing when the profile doesn't match. The query is in lower case and without blanks around it. */
export function profileMatchTier(profile: Profile, query: string): ProfileMatchTier | undefined {
  let best: ProfileMatchTier | undefined;
  for (const name of namesOf(profile)) {
    const at = name.indexOf(query);
    if (at < 0) continue;
    const tier = at > 0 ? 2 : name === query ? 0 : 1;
    if (best === undefined || tier < best) best = tier;
  }
  return best ?? (profile.about?.toLowerCase().includes(query) ? 3 : undefined);
}

/** The people who may be meant: those whom the searcher follows first, then whose name fits best. */
export function rankProfileMatches(
  candidates: Iterable<ProfileCandidate>,
  query: string,
  gitAuthors: ReadonlySet<string>,
  contacts: ReadonlySet<string>,
): ProfileCandidate[] {
  const wanted = query.trim().toLowerCase();
  if (wanted === "") return [];
  const matches = Array.from(candidates).flatMap((candidate) => {
    const tier = profileMatchTier(candidate.profile, wanted);
    if (tier === undefined) return [];
    const trust = gitAuthors.has(candidate.pubkey) ? 0 : contacts.has(candidate.pubkey) ? 1 : 2;
    return { candidate, tier, trust };
  });
  matches.sort(
    (a, b) =>
      a.trust - b.trust ||
      a.tier - b.tier ||
      b.candidate.createdAt - a.candidate.createdAt ||
      a.candidate.pubkey.localeCompare(b.candidate.pubkey),
  );
  return matches.map(({ candidate }) => candidate);
}

export function searchTerms(query: string): string[] {
  return plainLetters(query).split(/\s+/).filter(Boolean);
}

/** Texts in which terms are looked for, made once for each event: thousands are searched with each letter. */
function textCache(partsOf: (event: NostrEvent) => readonly string[]): (event: NostrEvent) => string {
  const texts = new WeakMap<NostrEvent, string>();
  return (event) => {
    const known = texts.get(event);
    if (known !== undefined) return known;
    const text = plainLetters(partsOf(event).join("\n"));
    texts.set(event, text);
    return text;
  };
}

const wholeText = textCache((event) => [
  event.pubkey,
  event.content,
  ...event.tags.flatMap(([, ...values]) => values),
]);

/** Whether every term stands somewhere in the announcement: its author's key, its text or the values of its tags. */
export function announcementMatchesTerms(event: NostrEvent, terms: readonly string[]): boolean {
  const text = wholeText(event);
  return terms.every((term) => text.includes(term));
}

const DESCRIBING_TAGS: ReadonlySet<string | undefined> = new Set(["d", "name", "description", "t"]);

/** What says what the repository is: hundreds share a server, and nobody looks for its name. */
export const describingText = textCache((event) => [
  event.pubkey,
  ...event.tags.flatMap(([name, ...values]) => (DESCRIBING_TAGS.has(name) ? values : [])),
]);

/** The same for what describes the repository. */
export function descriptionMatchesTerms(event: NostrEvent, terms: readonly string[]): boolean {
  const text = describingText(event);
  return terms.every((term) => text.includes(term));
}

/** How much of a word has to be found: relays know other forms of it. */
const beginningOf = (term: string) => term.slice(0, Math.max(3, Math.ceil(term.length * 0.6)));

/** Many relays can't search, and send whatever is newest. What has nothing of the query in it was not searched for. */
export function isLikelyAnswer(event: NostrEvent, terms: readonly string[]): boolean {
  const text = wholeText(event);
  return terms.length === 0 || terms.some((term) => text.includes(beginningOf(term)));
}
