import type { NostrEvent } from "nostr-tools/pure";
import { type AnnouncementRoleAnalysis, analyzeAnnouncementRoles } from "./announcement-roles";
import type { RolesOf } from "./lead-maintainer";

/** What is known of the people of a repository: their newest announcements of it, and which they deleted. */
export interface Roster {
  readonly identifier: string;
  /** Also those who announced nothing. */
  readonly people: ReadonlySet<string>;
  readonly announcements: ReadonlyMap<string, NostrEvent>;
  readonly deletedAt: ReadonlyMap<string, number>;
}

export function rolesIn({ announcements, deletedAt }: Roster): RolesOf {
  return (pubkey) => {
    const announcement = deletedAt.has(pubkey) ? undefined : announcements.get(pubkey);
    return announcement && analyzeAnnouncementRoles(announcement);
  };
}

export function announcementsOf({ announcements }: Roster, pubkeys: Iterable<string>): NostrEvent[] {
  return Array.from(pubkeys).flatMap((pubkey) => announcements.get(pubkey) ?? []);
}

/** The authors and, of the people who matter, those whom their announcements name. */
export function withNamed(
  roster: Roster,
  authors: Iterable<string>,
  namedIn: (analysis: AnnouncementRoleAnalysis) => readonly string[],
): string[] {
  const found = new Set(authors);
  for (const announcement of announcementsOf(roster, authors)) {
    if (found.size === roster.people.size) break;
    for (const pubkey of namedIn(analyzeAnnouncementRoles(announcement)))
      if (roster.people.has(pubkey)) found.add(pubkey);
  }
  return [...found];
}

/** Everybody whose records may tell who held a role in the past: also whom somebody had brought in who has gone since. */
export function withEverybodyNamed(roster: Roster, members: Iterable<string>): string[] {
  const named = withNamed(roster, members, ({ subjects }) => subjects);
  return withNamed(roster, named, ({ subjects }) => subjects);
}
