/*
 * Shows the pinned repositories as a grid of cards and lets the owner of the profile drag them
 * into another order. Pins are matched to repositories first, and those without a match are hidden
 * but keep their place in the order. A move is translated from the visible places to the full
 * order, shown at once and then published; when that ends, the order from the props applies again.
 */
import { LoaderCircle } from "lucide-react";
import { useId, useState } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { useAction } from "@/ui/feedback/use-action";
import { movedTo, useSortable } from "@/ui/use-sortable";
import { usePinnedRepositoryActions } from "./pinned-repository-actions";
import { PinnedRepositoryCard } from "./repository-cards";

interface PinnedRepositoriesSortableListProps {
  repositories: readonly RepositoryView[];
  /** All pins in their order, also those whose repositories aren't known. */
  coordinates: readonly RepoCoordinate[];
  isOwnProfile: boolean;
}

/** Repositories by the pins that stand for them: a pin may name any member's copy. */
function byPin(repositories: readonly RepositoryView[], coordinates: readonly RepoCoordinate[]) {
  // The keys are pins, not selected coordinates, because order and moves are expressed in pins. If
  // the list names a member's copy m while the view has selected s, the view is found under m.
  // Where a list names both, the earlier pin gets the card.
  const found = new Map<RepoCoordinate, RepositoryView>();
  for (const repository of repositories) {
    const pin = coordinates.find(
      (coordinate) =>
        coordinate === repository.selectedCoordinate ||
        repository.confirmedMemberCoordinates.includes(coordinate),
    );
    if (pin !== undefined) found.set(pin, repository);
  }
  return found;
}

/** What somebody shows first; on their own profile they can put it into another order. */
export function PinnedRepositoriesSortableList({
  repositories,
  coordinates,
  isOwnProfile,
}: PinnedRepositoriesSortableListProps) {
  const { reorderPinnedRepos, pending } = usePinnedRepositoryActions();
  /** Shows while it is being published. */
  const [chosenOrder, setChosenOrder] = useState<readonly RepoCoordinate[]>();
  // An order chosen here hides the one from the props until its publishing has ended.
  const order = chosenOrder ?? coordinates;
  const cards = byPin(repositories, coordinates);
  const shown = order.filter((coordinate) => cards.has(coordinate));
  const heading = useId();

  const moveTo = async (coordinate: RepoCoordinate, target: RepoCoordinate) => {
    // The target is looked up in the full order, since hidden pins shift the places. With order a,
    // x, b and x unknown, dropping a on the second card means target b, whose index is 2, not 1.
    const next = movedTo(order, coordinate, order.indexOf(target));
    setChosenOrder(next);
    try {
      // The coordinates from the props go along as the list that was seen, which lets the merge
      // tell new pins from those already there.
      await reorderPinnedRepos(next, coordinates);
    } finally {
      // Runs after a failure too, so the cards then return to the order from the props.
      setChosenOrder((chosen) => (chosen === next ? undefined : chosen)); // or a later one is on its way
    }
  };
  const { run } = useAction(moveTo, { unexplained: "An unexpected error occurred." });
  const move = (coordinate: RepoCoordinate, place: number) => {
    // Places count the visible cards only. One outside the list has no target, and nothing is
    // published.
    const target = shown[place];
    if (target !== undefined) void run("Failed to reorder pinned repositories", coordinate, target);
  };
  const { itemOf, handleOf, liftedId, announcement } = useSortable(shown, move);
  // The status paragraph is rendered even while it is empty, because screen readers announce
  // changes reliably only in a live region that already exists. Cards get a drag handle only on
  // one's own profile.
  return (
    <section aria-labelledby={heading} className="space-y-3">
      <h2 id={heading} className="flex items-center gap-1.5 font-semibold">
        Pinned
        {isOwnProfile && shown.length > 0 && (
          <span className="text-sm font-normal text-muted">· drag to reorder</span>
        )}
        {pending && <LoaderCircle aria-hidden className="size-4 animate-spin text-muted" />}
      </h2>
      {shown.length > 0 ? (
        <ul className="grid gap-3 md:grid-cols-2">
          {shown.map((coordinate) => {
            // Found for each pin shown, as others were filtered out above; the check below
            // satisfies the type.
            const repository = cards.get(coordinate);
            return (
              repository && (
                <li key={coordinate} {...itemOf(coordinate)} className="min-w-0">
                  <PinnedRepositoryCard
                    repository={repository}
                    sorting={isOwnProfile ? { pin: coordinate, handle: handleOf(coordinate) } : undefined}
                    isDragged={liftedId === coordinate}
                  />
                </li>
              )
            );
          })}
        </ul>
      ) : (
        isOwnProfile && (
          <div className="rounded-lg border border-dashed px-4 py-8 text-center">
            <p className="font-medium">No pinned repositories yet.</p>
            <p className="text-sm text-muted">Pin repos from the list below to showcase them here.</p>
          </div>
        )
      )}
      <p role="status" className="sr-only">
        {announcement}
      </p>
    </section>
  );
}
