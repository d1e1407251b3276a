import { useLocation } from "react-router";
import { repositoriesOf } from "@/events/items/item-events";
import { unique } from "@/lib/sets";
import { repositoryPageSuffix } from "@/links/repository-path";
import type { AttributionItem } from "@/repo/attribution/addressed-maintainers";
import { RepoMismatchBanner } from "@/repo/attribution/attribution-warnings";
import type { ItemDetail } from "@/repo/items/item-detail";
import { useRepoContext } from "@/repo/repo-context";
import { useIsLate } from "@/ui/use-is-late";

/** Long enough to find out, in most cases, that it was sent to a copy of the repository that is open. */
const REPOSITORY_WAIT_MS = 3000;

/** Leads to where an item belongs that was opened under the address of another repository. */
export function ForeignItemBanner({ item, itemLabel }: { item: ItemDetail; itemLabel: AttributionItem }) {
  const { repo } = useRepoContext();
  const { pathname } = useLocation();
  const isLate = useIsLate(REPOSITORY_WAIT_MS);
  const { event, repository } = item;
  if (!repository && !isLate) return null;
  return (
    <RepoMismatchBanner
      repo={repo}
      repoCoords={unique([...(repository ? [repository.selectedCoordinate] : []), ...repositoriesOf(event)])}
      itemLabel={itemLabel}
      pageSuffix={repositoryPageSuffix(pathname)}
    />
  );
}
