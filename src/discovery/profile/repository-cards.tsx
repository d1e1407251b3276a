/*
 * Draws repositories as cards, as list rows and as grey placeholders for the time they load. Card
 * and row both take one repository view and arrange the same shared link, private mark, website
 * link and facts around it. Pinning goes through one small button: the card has it when it can be
 * sorted, the row when its caller asks for it and the repository isn't private. Which repositories
 * are pinned comes in through props, so the caller's list decides what a button offers. Rows are
 * list items and belong directly in a list, while cards and placeholders are plain divs that the
 * caller has to wrap.
 */
import { FolderGit2, GripVertical, Pin, PinOff } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import {
  isPrivateRepository,
  PrivateMark,
  RepositoryCardLink,
  RepositoryFacts,
  WebsiteLink,
} from "@/repo/cards/repository-facts";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { useAction } from "@/ui/feedback/use-action";
import { LabelBadge } from "@/ui/label-badge";
import { usePinnedRepositoryActions } from "./pinned-repository-actions";

/**
 * Takes the pinned state from its caller rather than looking it up, and offers the opposite. While
 * a change is pending the button is busy, and a failure is reported through useAction under the
 * message that the click passes along.
 */
function PinToggleButton({ coordinate, pinned }: { coordinate: RepoCoordinate; pinned: boolean }) {
  const { pinRepo, unpinRepo, pending } = usePinnedRepositoryActions();
  // The argument is the state wanted, not the present one. A click on a pinned repository runs
  // with `!pinned`, which is false, and so reaches unpinRepo with the coordinate.
  const { run } = useAction((pins: boolean) => (pins ? pinRepo : unpinRepo)(coordinate), {
    unexplained: "An unexpected error occurred.",
  });
  // Serves as tooltip and accessible name, and in lower case as the end of the failure message:
  // "Failed to unpin repository".
  const label = pinned ? "Unpin repository" : "Pin repository";
  const Icon = pinned ? PinOff : Pin;
  return (
    <Button
      variant="ghost"
      size="sm"
      className="relative z-10"
      title={label}
      aria-label={label}
      busy={pending}
      onClick={() => void run(`Failed to ${label.toLowerCase()}`, !pinned)}
    >
      <Icon aria-hidden />
    </Button>
  );
}

interface PinnedRepositoryCardProps {
  repository: RepositoryView;
  /** Makes the card one that can be moved, and unpinned by the coordinate that stands on the list. */
  sorting?: { readonly pin: RepoCoordinate; readonly handle: ComponentProps<"button"> } | undefined;
  isDragged?: boolean;
}

/**
 * With `sorting` the card starts with a drag handle and ends its head with an unpin button;
 * without it there is a plain folder icon and no control. The handle's props are spread last onto
 * the drag button, so a className or aria-label among them would replace the one written here. The
 * unpin button gets `sorting.pin` and not the repository's own selected coordinate, because the
 * entry to remove is the one that stands on the list.
 */
export function PinnedRepositoryCard({ repository, sorting, isDragged = false }: PinnedRepositoryCardProps) {
  return (
    <div
      className={mergeClassNames(
        "relative flex h-full min-h-32 flex-col gap-1.5 rounded-lg border bg-surface p-3 transition-colors hover:border-line-strong hover:bg-raised/60",
        isDragged && "border-accent bg-accent-soft opacity-70",
      )}
    >
      <div className="flex min-h-7 flex-wrap items-center gap-1.5">
        {sorting ? (
          <button
            type="button"
            title="Drag to reorder"
            aria-label={`Drag to reorder ${repository.name}`}
            className="touch-target relative z-10 -ml-1 cursor-grab touch-none rounded-sm p-1 text-muted hover:text-ink"
            {...sorting.handle}
          >
            <GripVertical aria-hidden className="size-4" />
          </button>
        ) : (
          <FolderGit2 aria-hidden className="size-4 shrink-0 text-accent" />
        )}
        <span className="flex min-w-0 grow basis-28 items-center gap-1.5">
          <RepositoryCardLink repository={repository} className="text-lg" />
          <PrivateMark repository={repository} />
        </span>
        <WebsiteLink repository={repository} />
        {sorting && <PinToggleButton coordinate={sorting.pin} pinned />}
      </div>
      <p className="mb-auto line-clamp-2 text-muted">
        <bdi>{repository.description}</bdi>
      </p>
      <RepositoryFacts repository={repository} labels={3} />
    </div>
  );
}

interface ProfileRepositoryCardProps {
  repository: RepositoryView;
  pinnedCoordinates: readonly RepoCoordinate[];
  showPinControl?: boolean;
  compact?: boolean;
}

export function ProfileRepositoryCard({
  repository,
  pinnedCoordinates,
  showPinControl = false,
  compact = false,
}: ProfileRepositoryCardProps) {
  const { description, labels, selectedCoordinate: coordinate } = repository;
  // Compares whole coordinates, so a repository counts as pinned only if the list holds exactly
  // its selected coordinate.
  const isPinned = pinnedCoordinates.includes(coordinate);
  // Built once, since both layouts below end with the same controls. A private repository gets no
  // pin button even if showPinControl is set.
  const controls: ReactNode = (
    <>
      {showPinControl && !isPrivateRepository(repository) && (
        <PinToggleButton coordinate={coordinate} pinned={isPinned} />
      )}
      <WebsiteLink repository={repository} />
    </>
  );
  // The low layout cuts the description to one line and shows at most two labels, which are hidden
  // on narrow screens: of five labels, the first two remain. With neither description nor labels
  // the second line is left out altogether.
  if (compact)
    return (
      <li className="relative flex min-h-14 items-center gap-3 border-t px-4 py-2 first:border-t-0 hover:bg-raised/60">
        <FolderGit2 aria-hidden className="size-4 shrink-0 text-accent" />
        <div className="flex min-w-0 flex-1 flex-col">
          <span className="flex min-w-0 items-center gap-1.5">
            <RepositoryCardLink repository={repository} />
            <PrivateMark repository={repository} />
          </span>
          {(description || labels.length > 0) && (
            <span className="flex min-w-0 items-center gap-2 text-sm text-muted">
              <bdi className="min-w-0 truncate">{description}</bdi>
              {labels.slice(0, 2).map((label) => (
                <LabelBadge key={label} label={label} className="max-sm:hidden" />
              ))}
            </span>
          )}
        </div>
        {controls}
      </li>
    );
  return (
    <li className="relative flex min-h-24 gap-3 border-t px-4 py-3 first:border-t-0 hover:bg-raised/60">
      <FolderGit2 aria-hidden className="mt-1 size-4 shrink-0 text-accent" />
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <span className="flex min-w-0 items-center gap-2">
          <RepositoryCardLink repository={repository} className="text-lg" />
          <PrivateMark repository={repository} />
          {isPinned && <Pin aria-label="Pinned" className="size-3.5 shrink-0 text-muted" />}
        </span>
        {description && (
          <p className="line-clamp-2 text-muted">
            <bdi>{description}</bdi>
          </p>
        )}
        <RepositoryFacts repository={repository} labels={4} />
      </div>
      {controls}
    </li>
  );
}

/** Of a list that holds rows. */
export const ROWS_BOX = "overflow-clip rounded-lg border bg-surface";

/**
 * The minimum heights equal those of the pinned card (32) and the compact row (14), so that the
 * page moves less when the content arrives. The row variant drops its top border as a first child,
 * so rows have to be direct children of one box.
 */
export function RepositoryCardSkeleton({ variant = "row" }: { variant?: "pinned" | "row" }) {
  return (
    <div
      className={
        variant === "pinned"
          ? "min-h-32 space-y-3 rounded-lg border bg-surface p-4"
          : "min-h-14 space-y-2 border-t px-4 py-3 first:border-t-0"
      }
    >
      <Skeleton className="h-4 w-2/5" />
      <Skeleton className="h-3 w-4/5" />
      {variant === "pinned" && <Skeleton className="h-3 w-1/3" />}
    </div>
  );
}
