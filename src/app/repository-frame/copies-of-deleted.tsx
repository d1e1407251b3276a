import { use$ } from "applesauce-react/hooks/use-$";
import { useState } from "react";
import { Link } from "react-router";
import { ignoreElements, merge } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import {
  type AnnouncementRoleAnalysis,
  analyzeAnnouncementRoles,
} from "@/events/authority/announcement-roles";
import { spansOf } from "@/events/authority/role-spans";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoRelays } from "@/events/repository/announcement";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useStanding } from "@/identity/people/use-standing";
import { UserLink, UserName } from "@/identity/people/user-link";
import { buildRepositoryPath } from "@/links/repository-path";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { Button } from "@/ui/controls/button";

interface CopiesOfDeletedProps {
  /** Who deleted the repository. */
  pubkey: string;
  identifier: string;
}

const SHOWN_AT_FIRST = 5;

/** Since when somebody says that they worked on the repository. Whoever claims all time has done so since they announced it. */
function claimsSince({ event, roleRecords }: AnnouncementRoleAnalysis): number {
  const [first] = spansOf(roleRecords.filter(({ subject }) => subject === event.pubkey));
  return first?.[0] || event.created_at;
}

/** Where a repository may live on that its lead deleted. Nobody vouches any more for those who say that they were part of it. */
export function CopiesOfDeleted({ pubkey, identifier }: CopiesOfDeletedProps) {
  const [showsAll, setShowsAll] = useState(false);
  const announcements = use$(() => {
    const ofCopies = { kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] };
    const filters = [
      { ...ofCopies, "#M": [pubkey] },
      { ...ofCopies, "#m": [pubkey] },
    ];
    const reading = readFromRelays(relayPool, gitIndexRelaysSetting.value, filters, eventStore);
    return merge(reading.pipe(ignoreElements()), eventStore.timeline(filters));
  }, [pubkey, identifier]);
  const visitor = useActivePubkey();
  const standingOf = useStanding();
  const isOfOthers = ({ event }: AnnouncementRoleAnalysis) => Number(event.pubkey !== visitor);
  const copies = (announcements ?? [])
    .map(analyzeAnnouncementRoles)
    .filter(({ event, listedMembers }) => event.pubkey !== pubkey && listedMembers.includes(event.pubkey))
    .sort(
      (a, b) =>
        isOfOthers(a) - isOfOthers(b) ||
        standingOf(a.event.pubkey) - standingOf(b.event.pubkey) ||
        claimsSince(a) - claimsSince(b),
    );
  if (copies.length === 0) return null;
  const others = copies.filter(isOfOthers);
  const hasOwn = others.length < copies.length;
  return (
    <section aria-labelledby="copies" className="mx-auto max-w-2xl space-y-2 px-4 pb-10">
      <h2 id="copies" className="font-semibold">
        {!hasOwn
          ? "Others have copies"
          : others.length > 0
            ? "You and others have copies"
            : "You have a copy"}
      </h2>
      {others.length > 0 && (
        <p className="text-sm text-muted">
          {hasOwn ? "The others" : "They"} say that they worked on it with <UserName pubkey={pubkey} />, which
          nobody can confirm any more. Trust only people whom you know.
        </p>
      )}
      <ul className="divide-y rounded-md border">
        {copies.slice(0, showsAll ? undefined : SHOWN_AT_FIRST).map(({ event }) => (
          <li key={event.pubkey} className="flex min-h-11 flex-wrap items-center gap-x-3 px-3 py-1 text-sm">
            <span className="flex min-w-0 flex-1 basis-28 flex-wrap items-center gap-x-3">
              <UserLink pubkey={event.pubkey} withAddress />
            </span>
            <Link
              to={buildRepositoryPath(event.pubkey, identifier, getRepoRelays(event))}
              className="touch-target ml-auto text-accent hover:underline"
            >
              Open copy
            </Link>
          </li>
        ))}
      </ul>
      {copies.length > SHOWN_AT_FIRST && (
        <Button variant="ghost" size="sm" aria-expanded={showsAll} onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? "Show less" : `Show all ${copies.length} copies`}
        </Button>
      )}
    </section>
  );
}
