import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Profile } from "@/events/profile";
import { getRepoName } from "@/events/repository/announcement";
import { type NameMatchTier, nameMatchTier } from "@/identity/people/name-matching";
import { asItLooks, plainLetters } from "@/lib/plain-letters";

/** Somebody who may be meant. */
export interface ProfileCandidate {
  readonly pubkey: string;
  readonly profile: Profile;
  /** When they wrote it, in unix seconds. */
  readonly createdAt: number;
}

/** How well a profile matches: as well as its names do, or 3 for the text below them. */
type ProfileMatchTier = NameMatchTier | 3;

/** Nothing when the profile doesn't match. The query is in plain letters and without blanks around it. */
export function profileMatchTier(
  { pubkey, profile }: Omit<ProfileCandidate, "createdAt">,
  query: string,
): ProfileMatchTier | undefined {
  const tier = nameMatchTier(pubkey, profile, query);
  return tier ?? (plainLetters(profile.about ?? "").includes(query) ? 3 : undefined);
}

/** The people who may be meant: those whom the searcher follows first, then whose name fits best. */
export function rankProfileMatches(
  candidates: Iterable<ProfileCandidate>,
  query: string,
  gitAuthors: ReadonlySet<string>,
  contacts: ReadonlySet<string>,
): ProfileCandidate[] {
  const wanted = plainLetters(query).trim();
  if (wanted === "") return [];
  const matches = Array.from(candidates).flatMap((candidate) => {
    const tier = profileMatchTier(candidate, wanted);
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
function textCache(
  partsOf: (event: NostrEvent) => readonly string[],
  formOf = plainLetters,
): (event: NostrEvent) => string {
  const texts = new WeakMap<NostrEvent, string>();
  return (event) => {
    const known = texts.get(event);
    if (known !== undefined) return known;
    const text = formOf(partsOf(event).join("\n"));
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

/** What cards call the repository. */
export const announcedName = textCache((event) => [getRepoName(event)]);

/** What tells that two have one name to those who look at their cards, as copies do. */
export const lookOfName = textCache((event) => [getRepoName(event)], asItLooks);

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
