import { invitedOrPresent } from "@/admin/membership/own-list";
import type { RepositoryView } from "@/events/authority/repository-view";
import { ROLE_TAG_NAMES } from "@/events/authority/role-record";
import { without } from "@/lib/sets";

/** Who is to be asked and who is to go, until the page is saved. */
export interface StagedRoster {
  readonly invited: readonly string[];
  readonly removed: readonly string[];
  /** What the last to sign the branches did to them goes with that person. */
  readonly restoresBranches?: boolean;
}

/** The lead, or whoever is alone and has named nobody yet. */
export function mayEditRoster(repo: RepositoryView): boolean {
  const { selectedMaintainer, confirmedMaintainers, confirmedAnnouncements, leadResolution } = repo;
  if (leadResolution.leadMaintainer === selectedMaintainer) return true;
  const own = confirmedAnnouncements.find(({ pubkey }) => pubkey === selectedMaintainer);
  return (
    leadResolution.source === "none" &&
    confirmedMaintainers.length === 1 &&
    confirmedMaintainers[0] === selectedMaintainer &&
    !repo.maintainerEdges.some(({ from }) => from === selectedMaintainer) &&
    !own?.tags.some(([name = ""]) => ROLE_TAG_NAMES.has(name))
  );
}

/** Without what an earlier save, whose end nobody saw, or another device has done since. */
export function stillToDo(chosen: StagedRoster, repo: RepositoryView): StagedRoster {
  const { invited, removed } = chosen;
  const { selectedMaintainer, maintainerEdges } = repo;
  const present = invitedOrPresent(repo, selectedMaintainer);
  const isListed = (pubkey: string) =>
    maintainerEdges.some(({ from, to }) => from === selectedMaintainer && to === pubkey);
  return {
    ...chosen,
    invited: without(invited, present),
    removed: removed.filter(isListed),
  };
}
