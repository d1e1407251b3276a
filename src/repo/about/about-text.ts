import type { NostrEvent } from "nostr-tools/pure";
import type { ProvenanceValue, RepositoryView } from "@/events/authority/repository-view";
import { formatUnixTime } from "@/lib/date-text";

const NOSTR_ID = /\b(?:npub|nsec|note|nevent|naddr|nprofile)1[a-z0-9]+/g;
const LONGEST_TEXT = 60;

/** For texts that are shown in a narrow column, such as web addresses. */
export function shortenNostrIdsInText(text: string): string {
  const shortened = text.replace(NOSTR_ID, (id) =>
    id.length <= 16 ? id : `${id.slice(0, 10)}…${id.slice(-4)}`,
  );
  return shortened.length <= LONGEST_TEXT ? shortened : `${shortened.slice(0, LONGEST_TEXT - 3)}…`;
}

/** Whose announcement brought a value in. */
export type ContributorOf = (value: string) => string | undefined;

export function contributorsOf(provenance: readonly ProvenanceValue[]): ContributorOf {
  return (value) => provenance.find((entry) => entry.value === value)?.pubkey;
}

/** What to call an announcement that isn't the selected maintainer's. */
export function announcementSourceLabel(
  { confirmedMaintainers }: Pick<RepositoryView, "confirmedMaintainers">,
  author: string | undefined,
): string {
  return author !== undefined && confirmedMaintainers.includes(author)
    ? "accepted co-maintainer"
    : "invited repository";
}

/** Nothing for a URL that the selected maintainer gives. */
export function cloneUrlSourceLabel(
  url: string,
  contributorOf: ContributorOf,
  repo: Pick<RepositoryView, "confirmedMaintainers" | "selectedMaintainer">,
): string | undefined {
  const contributor = contributorOf(url);
  return contributor === undefined || contributor === repo.selectedMaintainer
    ? undefined
    : announcementSourceLabel(repo, contributor);
}

/** The announcement of the copy that is open; none while its owner's membership is not confirmed. */
export function ownAnnouncementOf({
  confirmedAnnouncements,
  selectedMaintainer,
}: RepositoryView): NostrEvent | undefined {
  return confirmedAnnouncements.find(({ pubkey }) => pubkey === selectedMaintainer);
}

export function announcementTime({ created_at }: NostrEvent): string | null {
  return formatUnixTime(created_at, "MMM d, yyyy 'at' h:mm a");
}
