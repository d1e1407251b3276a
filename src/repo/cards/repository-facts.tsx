import { ExternalLink, LockKeyhole } from "lucide-react";
import { Link } from "react-router";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import type { RepositoryView } from "@/events/authority/repository-view";
import { useRepositoryPathOf } from "@/identity/names/use-repository-path";
import { UserLink } from "@/identity/people/user-link";
import { isHttpUrl } from "@/lib/safe-url";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { ExplainedBadge } from "@/ui/explained-badge";
import { LabelBadge } from "@/ui/label-badge";
import { RelativeTime } from "@/ui/ticking-time";

// What cards and rows tell of a repository. Each puts these parts where it has room.

/** The link covers the whole card, and what else can be pressed has to stand above it. */
const ABOVE_LINK = "relative z-10";

interface FactProps {
  repository: RepositoryView;
}

export function RepositoryCardLink({ repository, className }: FactProps & { className?: string }) {
  return (
    <Link
      to={useRepositoryPathOf(repository)}
      draggable={false}
      translate="no"
      className={mergeClassNames(
        "min-w-0 truncate font-semibold after:absolute after:inset-0 hover:text-accent",
        className,
      )}
    >
      {repository.name}
    </Link>
  );
}

export function isPrivateRepository({ isPrivate, selectedCoordinate }: RepositoryView): boolean {
  return isPrivate || isPrivateCoordinate(selectedCoordinate);
}

/** A lock; with its word where there is room to say how the repository came to be here. */
export function PrivateMark({ repository, inWords = false }: FactProps & { inWords?: boolean }) {
  if (!isPrivateRepository(repository)) return null;
  if (!inWords)
    return (
      <LockKeyhole role="img" aria-label="Private repository" className="size-3.5 shrink-0 text-muted" />
    );
  return (
    <ExplainedBadge words="Discovered through your private Git services">
      <LockKeyhole aria-hidden />
      private
    </ExplainedBadge>
  );
}

export function WebsiteLink({ repository }: FactProps) {
  const address = repository.webUrls.find(isHttpUrl);
  if (!address) return null;
  return (
    <Button variant="ghost" size="sm" asChild className={`${ABOVE_LINK} -my-1`}>
      <a href={address} target="_blank" rel="noreferrer" aria-label={`Website of ${repository.name}`}>
        <ExternalLink aria-hidden />
      </a>
    </Button>
  );
}

interface MaintainersProps extends FactProps {
  /** Of several, only so many show. */
  most?: number;
  /** A press on them opens the repository. */
  noLinks?: boolean;
}

export function Maintainers({ repository, most, noLinks = false }: MaintainersProps) {
  return repository.confirmedMaintainers
    .slice(0, most)
    .map((pubkey) => (
      <UserLink
        key={pubkey}
        pubkey={pubkey}
        avatarSize="xs"
        noLink={noLinks}
        className={noLinks ? undefined : ABOVE_LINK}
      />
    ));
}

interface RepositoryFactsProps extends Omit<MaintainersProps, "most"> {
  /** How many labels there is room for. */
  labels: number;
}

/** Who maintains the repository, when it last changed, and what it is about. */
export function RepositoryFacts({ repository, noLinks, labels: most }: RepositoryFactsProps) {
  const { updatedAt, labels } = repository;
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-sm">
      <Maintainers repository={repository} noLinks={noLinks} />
      <RelativeTime unixSeconds={updatedAt} />
      {labels.slice(0, most).map((label) => (
        <LabelBadge key={label} label={label} />
      ))}
      {labels.length > most && <span className="text-xs text-muted">+{labels.length - most}</span>}
    </div>
  );
}
