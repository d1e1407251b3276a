/*
 * Shows the repositories of one person on the dashboard, ordered by how they were opened before,
 * with a button to create another. The panel hands RepositoryPanel a reading of the list and a
 * comparator; a click on a row goes back into the selections, whose scores then feed the
 * comparator again. The creation dialog is loaded apart from this module, when the pointer reaches
 * the button or at the first click.
 */
import { Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { Link } from "react-router";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { repoSelectionComparator } from "@/notifications/repository-ordering/selection-scores";
import {
  type RepositorySelections,
  useRepositorySelections,
} from "@/notifications/repository-ordering/use-repository-selections";
import { useRepositoriesByAuthor } from "@/repo/lists/use-repository-lists";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";
import { usePinnedRepositoryCoordinates } from "../profile/pinned-and-followed";
import { RepositoryPanel } from "./repository-panel";

/** What somebody works on, those first that they open most. */
export function MyRepositoriesPanel({ pubkey }: { pubkey: string }) {
  const repositories = useRepositoriesByAuthor(pubkey);
  const pinned = usePinnedRepositoryCoordinates(pubkey);
  const selections = useRepositorySelections();
  const { scores, recordSelection } = selections;
  // RepositoryPanel sorts again whenever this function changes, so it is kept until the scores or
  // pins do. The time is read inside for the same reason: the scores are weighed as of that
  // moment, not anew on each render.
  const compare = useMemo(
    () => repoSelectionComparator(scores, Date.now(), knownItems(pinned)),
    [scores, pinned],
  );
  return (
    <RepositoryPanel
      heading={
        <Link to={`${useUserPath(pubkey)}?tab=repositories`} className="hover:text-accent">
          My repositories
        </Link>
      }
      action={<NewButton />}
      note={<OrderingNote {...selections} />}
      repositories={repositories}
      compare={compare}
      many="repositories"
      placeholders={5}
      hideAuthor
      onSelect={({ selectedCoordinate }) => recordSelection(selectedCoordinate)}
      empty={
        <div className="mt-3 flex flex-col items-start gap-3 text-muted">
          <p>No repositories yet</p>
          <Button variant="outline" asChild>
            <a href={DOCUMENTATION_LINKS.install}>Publish with tavrel</a>
          </Button>
        </div>
      }
    />
  );
}

/** Whether the order is the same on the person's other devices, where there is something to do about it. */
function OrderingNote({ sync, retrySync, enableSync }: RepositorySelections) {
  // Only here is there something to retry, so this case comes with a button and is announced as a
  // status.
  if (sync.status === "paused") {
    return (
      <div role="status" className="mt-1 flex flex-col items-start gap-1.5 text-sm text-muted">
        <p>{sync.message}</p>
        <RetryButton onRetry={retrySync} />
      </div>
    );
  }
  // Every status other than "paused" and "local" leaves the note out.
  if (sync.status !== "local") return null;
  return (
    <p className="text-sm text-muted">
      {sync.message}{" "}
      <Button
        variant="link"
        className="h-auto p-0 max-md:h-auto max-md:p-0 max-md:text-sm"
        onClick={enableSync}
      >
        Sync across devices
      </Button>
    </p>
  );
}

/**
 * The import sits inside the function, so the dialog's code is not fetched along with the
 * dashboard. The substitute gets the same props as the dialog and draws nothing while closed.
 */
const creationDialog = new LazyPart(
  async () => (await import("@/admin/create-repository/create-repository-dialog")).CreateRepositoryDialog,
  (recovery, { isOpen, onClose }) => isOpen && <MissingDialog recovery={recovery} onClose={onClose} />,
);

function NewButton() {
  const [isOpen, setIsOpen] = useState(false);
  // Set by the first click and never reset. Closing therefore only turns isOpen false and the
  // dialog stays mounted, instead of being torn down and built again each time.
  const [isNeeded, setIsNeeded] = useState(false);
  return (
    <>
      <Button
        variant="outline"
        size="sm"
        onPointerEnter={() => creationDialog.preload()}
        onClick={() => {
          // Both are set in one handler, so React renders once and the dialog mounts already open.
          setIsNeeded(true);
          setIsOpen(true);
        }}
      >
        <Plus aria-hidden />
        New
      </Button>
      {isNeeded && <CreationDialog isOpen={isOpen} onClose={() => setIsOpen(false)} />}
    </>
  );
}

/**
 * A component of its own because a hook may not be called conditionally: NewButton mounts it only
 * once it is needed, and the hook runs from then on. Until there is a component to show, it draws
 * nothing.
 */
function CreationDialog(props: { isOpen: boolean; onClose: () => void }) {
  const Dialog = useLazyPart(creationDialog);
  return Dialog && <Dialog {...props} />;
}
