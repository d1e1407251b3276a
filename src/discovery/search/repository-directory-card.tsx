import { ExternalLink, FolderGit2 } from "lucide-react";
import { memo } from "react";
import { Link } from "react-router";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import type { RepositoryView } from "@/events/authority/repository-view";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { useRepositoryPathOf } from "@/identity/names/use-repository-path";
import { UserLink } from "@/identity/people/user-link";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { LabelBadge } from "@/ui/label-badge";
import { RelativeTime } from "@/ui/ticking-time";

const ROW = "relative flex min-h-24 gap-3 border-t px-4 py-3 first:border-t-0";
const LABELS_SHOWN = 3;

interface RepositoryDirectoryCardProps {
  repository: RepositoryView;
  /** Somebody who maintains it was searched for. */
  isUserMatch: boolean;
}

export const RepositoryDirectoryCard = memo(function RepositoryDirectoryCard({
  repository,
  isUserMatch,
}: RepositoryDirectoryCardProps) {
  const { name, description, confirmedMaintainers, updatedAt, labels, webUrls } = repository;
  const isPrivate = repository.isPrivate || isPrivateCoordinate(repository.selectedCoordinate);
  const path = useRepositoryPathOf(repository);
  usePrefetchNip05Identities(confirmedMaintainers);
  return (
    <li className={`${ROW} hover:bg-raised/60`}>
      <FolderGit2 aria-hidden className="mt-0.5 size-4 shrink-0 text-accent" />
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <Link
            to={path}
            className="min-w-0 truncate text-lg font-semibold after:absolute after:inset-0 hover:text-accent"
          >
            {name}
          </Link>
          {isPrivate && (
            <ExplainedBadge text="private" words="Discovered through your private Git services" />
          )}
          {isUserMatch && <ExplainedBadge text="user match" words="Maintainer matched your search" />}
          {webUrls.length > 0 && (
            <ExternalLink aria-hidden className="ml-auto size-3.5 shrink-0 text-muted" />
          )}
        </div>
        {description && <p className="line-clamp-2 text-muted">{description}</p>}
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-sm">
          {confirmedMaintainers.map((pubkey) => (
            <UserLink key={pubkey} pubkey={pubkey} avatarSize="xs" noLink />
          ))}
          <RelativeTime unixSeconds={updatedAt} />
          {labels.slice(0, LABELS_SHOWN).map((label) => (
            <LabelBadge key={label} label={label} />
          ))}
          {labels.length > LABELS_SHOWN && (
            <span className="text-xs text-muted">+{labels.length - LABELS_SHOWN}</span>
          )}
        </div>
      </div>
    </li>
  );
});

function ExplainedBadge({ text, words }: { text: string; words: string }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge className="relative">{text}</Badge>
      </TooltipTrigger>
      <TooltipContent>{words}</TooltipContent>
    </Tooltip>
  );
}

export function RepositoryDirectoryCardSkeleton() {
  return (
    <li className={ROW}>
      <Skeleton className="mt-0.5 size-4 shrink-0" />
      <div className="flex-1 space-y-2">
        <Skeleton className="h-5 w-2/5" />
        <Skeleton className="h-4 w-4/5" />
        <Skeleton className="h-4 w-1/3" />
      </div>
    </li>
  );
}
