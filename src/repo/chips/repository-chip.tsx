import { use$ } from "applesauce-react/hooks/use-$";
import type { MouseEvent } from "react";
import { Link } from "react-router";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoName } from "@/events/repository/announcement";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { deletionEvidenceStream, eventStore } from "@/nostr/event-store";
import { repositoryLink } from "@/nostr/repository-link";
import { useStoredEventByAddress } from "@/nostr/use-event";
import { mergeClassNames } from "@/ui/class-names";
import { RepositoryModel } from "../finding/repository-model";

const PILL =
  "inline-flex max-w-full min-w-0 items-center gap-1 rounded-full border border-line bg-raised px-2 align-middle text-xs leading-5 text-ink";

/**
 * What the maintainers call the repository that somebody's copy belongs to; until that is known, what its owner does, or
 * else what it is called in links.
 */
function useRepositoryName(pubkey: string, identifier: string, explicitName?: string): string {
  const announcement = useStoredEventByAddress({ kind: REPO_ANNOUNCEMENT_KIND, pubkey, identifier });
  const isAtHand = explicitName === undefined && announcement !== undefined;
  const repository = use$(
    () =>
      isAtHand ? eventStore.model(RepositoryModel, pubkey, identifier, deletionEvidenceStream) : undefined,
    [isAtHand, pubkey, identifier],
  );
  return explicitName ?? (repository?.name || (announcement && getRepoName(announcement)) || identifier);
}

interface RepoChipLook {
  repoName?: string;
  /** Leaves the owner out. */
  repoNameOnly?: boolean;
  /** Within something that is a link itself. */
  asSpan?: boolean;
  /** Leads there instead of to the repository. */
  to?: string;
  className?: string;
}

/** A repository within running text. */
export function RepoChip({
  pubkey,
  identifier,
  repoName,
  repoNameOnly = false,
  asSpan = false,
  to,
  className,
}: RepoChipLook & { pubkey: string; identifier: string }) {
  const name = useRepositoryName(pubkey, identifier, repoName);
  const content = (
    <>
      {!repoNameOnly && (
        <>
          <UserAvatar pubkey={pubkey} size="xs" className="size-3.5" noHoverCard={asSpan} />
          <UserName pubkey={pubkey} className="max-w-28 shrink-[99999] truncate text-muted" />
          <span className="text-muted">/</span>
        </>
      )}
      <span className="truncate font-medium">{name}</span>
    </>
  );
  if (asSpan) return <span className={mergeClassNames(PILL, className)}>{content}</span>;
  return (
    <Link
      to={to ?? repositoryLink(pubkey, identifier)}
      className={mergeClassNames(PILL, "hover:border-line-strong hover:bg-pressed", className)}
      onClick={(event: MouseEvent) => event.stopPropagation()}
    >
      {content}
    </Link>
  );
}

/** The same for a repository named by its coordinate. */
export function RepoCoordinateChip({ coord, ...look }: RepoChipLook & { coord: RepoCoordinate }) {
  const repository = decodeRepoCoordinate(coord);
  return repository && <RepoChip {...repository} {...look} />;
}
