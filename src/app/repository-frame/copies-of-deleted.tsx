import { use$ } from "applesauce-react/hooks/use-$";
import { Link } from "react-router";
import { ignoreElements, merge } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import { analyzeAnnouncementRoles } from "@/events/authority/announcement-roles";
import { leadsItself } from "@/events/authority/succession";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoRelays } from "@/events/repository/announcement";
import { UserLink, UserName } from "@/identity/people/user-link";
import { buildRepositoryPath } from "@/links/repository-path";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";

interface CopiesOfDeletedProps {
  /** Who deleted the repository. */
  pubkey: string;
  identifier: string;
}

const MOST_SHOWN = 5;

/** Where a repository may live on that its lead deleted. Nobody vouches any more for those who say that they were part of it. */
export function CopiesOfDeleted({ pubkey, identifier }: CopiesOfDeletedProps) {
  const announcements = use$(() => {
    const ofCopies = { kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] };
    const filters = [
      { ...ofCopies, "#M": [pubkey] },
      { ...ofCopies, "#m": [pubkey] },
    ];
    const reading = readFromRelays(relayPool, gitIndexRelaysSetting.value, filters, eventStore);
    return merge(reading.pipe(ignoreElements()), eventStore.timeline(filters));
  }, [pubkey, identifier]);
  const copies = (announcements ?? [])
    .map(analyzeAnnouncementRoles)
    .filter(({ event, listedMembers }) => event.pubkey !== pubkey && listedMembers.includes(event.pubkey))
    .sort((a, b) => Number(leadsItself(b)) - Number(leadsItself(a)))
    .slice(0, MOST_SHOWN);
  if (copies.length === 0) return null;
  return (
    <section aria-labelledby="copies" className="mx-auto max-w-2xl space-y-2 px-4 pb-10">
      <h2 id="copies" className="font-medium">
        Others have copies
      </h2>
      <p className="text-sm text-muted">
        They say that they worked on it with <UserName pubkey={pubkey} />, which nobody can confirm any more.
        Trust only people whom you know.
      </p>
      <ul className="divide-y rounded-md border">
        {copies.map(({ event }) => (
          <li key={event.pubkey} className="flex min-h-11 flex-wrap items-center gap-x-3 px-3 py-1 text-sm">
            <UserLink pubkey={event.pubkey} />
            <Link
              to={buildRepositoryPath(event.pubkey, identifier, getRepoRelays(event))}
              className="touch-target ml-auto text-accent hover:underline"
            >
              Open copy
            </Link>
          </li>
        ))}
      </ul>
    </section>
  );
}
