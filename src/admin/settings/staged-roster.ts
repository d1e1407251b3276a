import { invitedOrPresent } from "@/admin/membership/own-list";
import type { RepositoryView } from "@/events/authority/repository-view";
import { without } from "@/lib/sets";

/** Who is to be asked and who is to go, until the page is saved. */
export interface StagedRoster {
  readonly invited: readonly string[];
  readonly removed: readonly string[];
  /** What the last to sign the branches did to them goes with that person. */
  readonly restoresBranches?: boolean;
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
