/*
 * Lists who maintains a repository and, below that, who has been invited. MaintainersSection
 * renders the confirmed maintainers with their badges and, on the full page, whom each of them
 * lists. It then hands over to InvitedMaintainersList, which gets its rows from openInvitations
 * and waits until the repository's state has been read. The compact flag runs through all of it:
 * it sets avatar sizes and spacing, drops the lists and decides which page the links to existing
 * copies lead to.
 */
import { Fragment, useMemo } from "react";
import { Link } from "react-router";
import { orderMaintainerEdges } from "@/events/authority/maintainer-graph";
import { groupMaintainerInvitations } from "@/events/authority/maintainer-invitations";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserLink, UserName } from "@/identity/people/user-link";
import { unique } from "@/lib/sets";
import { maintainerPagePath } from "@/links/maintainer-page-path";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { useRepoState } from "../repo-context";
import { AboutSection } from "./about-section";

interface Invitation {
  readonly recipient: string;
  /** The confirmed maintainers who ask for the recipient. */
  readonly requesters: readonly string[];
  /** Where the recipient's own copy of the repository is, if there is one. */
  readonly path: string | undefined;
}

export function openInvitations(repo: RepositoryView, pageSuffix: string): Invitation[] {
  // Flattens groups into one entry for each recipient. Requesters are the confirmed maintainers
  // with an edge to that recipient, each named once: with A and B confirmed, edges from A, B and X
  // to C give [A, B], and X is dropped. hasAnnouncement belongs to the group, so its recipients
  // either all get a path or none does.
  return groupMaintainerInvitations(repo).flatMap(({ recipientMaintainers, hasAnnouncement }) =>
    recipientMaintainers.map((recipient) => ({
      recipient,
      requesters: unique(
        repo.maintainerEdges
          .filter(({ from, to }) => to === recipient && repo.confirmedMaintainers.includes(from))
          .map(({ from }) => from),
      ),
      path: hasAnnouncement ? maintainerPagePath(repo, recipient, pageSuffix) : undefined,
    })),
  );
}

function InvitedMaintainersList({
  repo,
  pageSuffix,
  compact,
}: {
  repo: RepositoryView;
  pageSuffix: string;
  compact: boolean;
}) {
  // Stands above the early return because React needs the same hooks on each render. It is worked
  // out anew only for another repository view or suffix.
  const invitations = useMemo(() => openInvitations(repo, pageSuffix), [repo, pageSuffix]);
  const { stateReading } = useRepoState();
  // Until relays have told, whoever accepted looks like somebody who hasn't.
  if (invitations.length === 0 || stateReading === "loading") return null;
  // Who invited somebody is told only when it sets some maintainers apart. With three confirmed,
  // one or two requesters are named; all three, or none, add nothing and are left out.
  return (
    <div className="mt-3 border-t pt-3">
      <h4 className="mb-1.5 text-xs text-muted">Invited maintainer{invitations.length !== 1 && "s"}</h4>
      <ul className="space-y-2 text-sm">
        {invitations.map(({ recipient, requesters, path }) => (
          <li key={recipient} className="flex min-w-0 flex-wrap items-center gap-x-1.5">
            <UserLink pubkey={recipient} avatarSize={compact ? "xs" : "sm"} />
            {path && <ExistingCopy path={path} />}
            {requesters.length > 0 && requesters.length < repo.confirmedMaintainers.length && (
              <span className="inline-flex min-w-0 flex-wrap items-center gap-1.5 text-muted">
                invited by
                {requesters.map((pubkey) => (
                  <UserLink key={pubkey} pubkey={pubkey} avatarSize="xs" />
                ))}
              </span>
            )}
          </li>
        ))}
      </ul>
    </div>
  );
}

/** More people than that don't fit behind a name. */
export const MOST_BEHIND_NAME = 4;

/** Stands behind the name; on a phone, or where it is long, under it. */
function MaintainerListsLine({ pubkeys }: { pubkeys: readonly string[] }) {
  // The limit itself still fits: four names stay behind the maintainer's name, five move to a line
  // below. The dot goes with them, as it only separates things on one line.
  const isUnderName = pubkeys.length > MOST_BEHIND_NAME;
  return (
    <span
      className={`text-xs text-muted ${isUnderName ? "basis-full pl-9.5" : "max-sm:basis-full max-sm:pl-9.5"}`}
    >
      {!isUnderName && <span className="max-sm:hidden">· </span>}
      lists {pubkeys.length === 0 && "none"}
      {pubkeys.map((pubkey, position) => (
        <Fragment key={pubkey}>
          {position > 0 && ", "}
          <UserName pubkey={pubkey} linkToProfile />
        </Fragment>
      ))}
    </span>
  );
}

/** Who maintains the repository, and who was asked to. The page (not compact) also tells who lists whom. */
export function MaintainersSection({ repo, compact = false }: { repo: RepositoryView; compact?: boolean }) {
  const { confirmedMaintainers, maintainerEdges, selectedMaintainer, leadResolution } = repo;
  // Depends on the two arrays, not on the whole view, so a new view that holds the same arrays
  // doesn't order them again. It runs in compact mode too, where the result isn't shown, because a
  // hook can't be skipped.
  const lists = useMemo(
    () => orderMaintainerEdges(confirmedMaintainers, maintainerEdges),
    [confirmedMaintainers, maintainerEdges],
  );
  // "selected" needs at least two maintainers to tell apart, whereas "lead" shows even for a
  // single one. A maintainer without an entry in the lists gets an empty array, which reads "lists
  // none".
  return (
    <AboutSection title="Maintainers" compact={compact}>
      {confirmedMaintainers.length === 0 && <p className="text-sm text-muted">Nobody is confirmed.</p>}
      <ul className={mergeClassNames("text-sm", compact ? "space-y-1.5" : "space-y-2.5")}>
        {confirmedMaintainers.map((pubkey) => (
          <li key={pubkey} className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-0.5">
            <UserLink pubkey={pubkey} avatarSize={compact ? "sm" : "md"} nameClassName="font-medium" />
            {confirmedMaintainers.length > 1 && pubkey === selectedMaintainer && (
              <Badge variant="secondary">selected</Badge>
            )}
            {pubkey === leadResolution.leadMaintainer && <Badge>lead</Badge>}
            {!compact && <MaintainerListsLine pubkeys={lists.get(pubkey) ?? []} />}
          </li>
        ))}
      </ul>
      <InvitedMaintainersList repo={repo} pageSuffix={compact ? "" : "/about"} compact={compact} />
    </AboutSection>
  );
}

/** Who is invited may have a repository of the same name already. */
export function ExistingCopy({ path }: { path: string }) {
  // The explicit space before the link is needed, because JSX drops blanks at the end of a line
  // and the words would run together.
  return (
    <span className="text-sm text-muted">
      (has{" "}
      <Link to={path} className="text-accent hover:underline">
        existing repository
      </Link>
      )
    </span>
  );
}
