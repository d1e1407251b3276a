/*
 * Draws a repository as one link that can lead to the copy of any of its maintainers.
 * MultiMaintainerRepoChip holds the chosen maintainer as state, and the MaintainerChips inside it
 * change that choice when pointed at, which changes where the surrounding link goes.
 * RepositoryMaintainersChip fills it from a repository view.
 */
import { useState } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { maintainerPagePath } from "@/links/maintainer-page-path";
import { mergeClassNames } from "@/ui/class-names";

interface MaintainerChipProps {
  maintainer: { pubkey: string };
  selected?: boolean;
  lead?: boolean;
  onSelect?: (pubkey: string) => void;
  className?: string;
}

function MaintainerChip({
  maintainer: { pubkey },
  selected = false,
  lead = false,
  onSelect,
  className,
}: MaintainerChipProps) {
  // Without onSelect, as for a lead, pointing at the chip changes nothing. Pressing selects too,
  // so the target is already set when the click follows, even if no hovering came before.
  const select = () => onSelect?.(pubkey);
  return (
    // Pointing only chooses where the link around the chip leads; by keyboard that link is one stop.
    <span
      title={lead ? "Lead maintainer" : "Open through this maintainer"}
      onPointerEnter={select}
      onPointerDown={select}
      className={mergeClassNames(
        "inline-flex min-w-0 items-center gap-1 rounded-full px-1.5",
        selected && "bg-pressed",
        className,
      )}
    >
      <UserAvatar pubkey={pubkey} size="xs" className="size-3.5" noHoverCard />
      <UserName pubkey={pubkey} noHoverCard className="max-w-28 truncate max-sm:sr-only" />
    </span>
  );
}

/** One maintainer, and the path of the page in their copy of the repository. */
interface MaintainerEntry {
  readonly pubkey: string;
  readonly to: string;
}

interface MultiMaintainerRepoChipProps {
  maintainers: readonly MaintainerEntry[];
  repoName: string;
  leadMaintainer?: string | undefined;
  initialMaintainer?: string | undefined;
  className?: string;
}

/** A repository that several people announce: it opens through the lead's copy, or else through the one pointed at. */
export function MultiMaintainerRepoChip({
  maintainers,
  repoName,
  leadMaintainer,
  initialMaintainer,
  className,
}: MultiMaintainerRepoChipProps) {
  // The props only give the starting choice; after that, it changes by pointing.
  const [selected, setSelected] = useState(leadMaintainer ?? initialMaintainer);
  // If the chosen key isn't among the maintainers, the first of them is used, so only an empty
  // list renders nothing.
  const current = maintainers.find(({ pubkey }) => pubkey === selected) ?? maintainers[0];
  if (!current) return null;
  // A lead who isn't in the list counts as no lead here, and then all maintainers are shown to
  // choose from.
  const lead = maintainers.find(({ pubkey }) => pubkey === leadMaintainer);
  // With a lead and three maintainers, the lead's chip is followed by "+2". Without a lead, a
  // single maintainer isn't highlighted, as there is nothing to choose between.
  const others = maintainers.length - 1;
  // Stopping the click here keeps handlers around the chip, such as that of a row, from acting on
  // it as well.
  return (
    <Link
      to={current.to}
      title="Open this repository"
      onClick={(event) => event.stopPropagation()}
      className={mergeClassNames(
        "inline-flex max-w-full min-w-0 items-center rounded-full border bg-raised pr-2 align-middle text-xs leading-5 hover:border-line-strong",
        className,
      )}
    >
      {lead ? (
        <>
          <MaintainerChip maintainer={lead} lead />
          {others > 0 && (
            <span title={countedText(others, "other maintainer")} className="text-muted">
              +{others}
            </span>
          )}
        </>
      ) : (
        <span className="inline-flex min-w-0 divide-x">
          {maintainers.map((maintainer) => (
            <MaintainerChip
              key={maintainer.pubkey}
              maintainer={maintainer}
              selected={others > 0 && maintainer === current}
              onSelect={setSelected}
            />
          ))}
        </span>
      )}
      <span className="mx-1 text-muted">/</span>
      <span className="max-w-40 truncate font-medium">{repoName}</span>
    </Link>
  );
}

/** The repository with all its maintainers, each leading to the same page in their copy. */
export function RepositoryMaintainersChip({
  repo,
  pageSuffix,
}: {
  repo: RepositoryView;
  pageSuffix: string;
}) {
  // When no lead is resolved, the chip starts at the maintainer through whom the repository is
  // being viewed, so it leads to that same copy until another is pointed at.
  return (
    <MultiMaintainerRepoChip
      maintainers={repo.confirmedMaintainers.map((pubkey) => ({
        pubkey,
        to: maintainerPagePath(repo, pubkey, pageSuffix),
      }))}
      repoName={repo.identifier}
      leadMaintainer={repo.leadResolution.leadMaintainer}
      initialMaintainer={repo.selectedMaintainer}
    />
  );
}
