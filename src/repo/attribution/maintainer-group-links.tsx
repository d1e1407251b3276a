/*
 * Turns groups of maintainers into repository chips joined as a list within a sentence, where each
 * member leads to the same page in their own copy.
 */
import { Fragment } from "react";
import type { MaintainerInvitationGroup } from "@/events/authority/maintainer-invitations";
import type { RepositoryView } from "@/events/authority/repository-view";
import { listSeparator } from "@/identity/people/people-list";
import { maintainerPagePath } from "@/links/maintainer-page-path";
import { MultiMaintainerRepoChip } from "../chips/maintainer-repository-chip";

interface MaintainerGroupLinksProps {
  repo: RepositoryView;
  groups: readonly MaintainerInvitationGroup[];
  /** The page to open in the other copies: empty, or beginning with a slash. */
  pageSuffix: string;
}

/** Other maintainers' copies of the page, in a sentence. */
export function MaintainerGroupLinks({ repo, groups, pageSuffix }: MaintainerGroupLinksProps) {
  // Sorting makes the key independent of the order of members, and toSorted leaves the given
  // arrays unchanged. When a group's make-up does change, the new key mounts a fresh chip, which
  // chooses its starting maintainer again.
  return groups.map(({ members, leadMaintainer, referencedMaintainers }, position) => (
    <Fragment key={JSON.stringify([members.toSorted(), leadMaintainer, referencedMaintainers.toSorted()])}>
      {listSeparator(position, groups.length)}
      <MultiMaintainerRepoChip
        maintainers={members.map((pubkey) => ({ pubkey, to: maintainerPagePath(repo, pubkey, pageSuffix) }))}
        repoName={repo.identifier}
        leadMaintainer={leadMaintainer}
        initialMaintainer={referencedMaintainers[0]}
      />
    </Fragment>
  ));
}

/**
 * Adds its own lead-in and full stop, so it stands as a sentence by itself.
 */
export function SwitchMaintainerHint(props: MaintainerGroupLinksProps) {
  return (
    <span>
      Consider switching: <MaintainerGroupLinks {...props} />.
    </span>
  );
}
