import { FolderGit2 } from "lucide-react";
import { memo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { PrivateMark, RepositoryCardLink, RepositoryFacts, WebsiteLink } from "@/repo/cards/repository-facts";
import { Skeleton } from "@/ui/controls/skeleton";
import { ExplainedBadge } from "@/ui/explained-badge";

const ROW = "@container relative flex min-h-24 gap-3 border-t px-4 py-3 first:border-t-0";

interface RepositoryDirectoryCardProps {
  repository: RepositoryView;
  /** Others may have that name, or one that looks the same: who keeps it tells them apart. */
  tellsWhose: boolean;
  /** Somebody who maintains it was searched for. */
  isUserMatch: boolean;
}

export const RepositoryDirectoryCard = memo(function RepositoryDirectoryCard({
  repository,
  tellsWhose,
  isUserMatch,
}: RepositoryDirectoryCardProps) {
  const { description, confirmedMaintainers } = repository;
  usePrefetchNip05Identities(confirmedMaintainers);
  return (
    <li className={`${ROW} hover:bg-raised/60`}>
      <FolderGit2 aria-hidden className="mt-0.5 size-4 shrink-0 text-accent @max-[14rem]:hidden" />
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <div className="flex flex-wrap items-center gap-2">
          <div className="flex min-w-0 grow basis-36 flex-wrap items-center gap-x-2 gap-y-1">
            <RepositoryCardLink
              repository={repository}
              className="line-clamp-2 text-lg wrap-anywhere whitespace-normal"
            />
            {tellsWhose && <AddressOrKey pubkey={repository.selectedMaintainer} className="text-sm" />}
            <PrivateMark repository={repository} inWords />
            {isUserMatch && (
              <ExplainedBadge words="Maintainer matched your search">user match</ExplainedBadge>
            )}
          </div>
          <WebsiteLink repository={repository} />
        </div>
        {description && (
          <p className="line-clamp-2 text-muted">
            <bdi>{description}</bdi>
          </p>
        )}
        <RepositoryFacts repository={repository} labels={3} noLinks />
      </div>
    </li>
  );
});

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
