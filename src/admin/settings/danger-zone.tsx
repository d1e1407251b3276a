import { TriangleAlert } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { Link, useNavigate } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { getRepoRelays } from "@/events/repository/announcement";
import { actionRunner } from "@/identity/accounts/action-runner";
import { deleteRepoAnnouncementAction } from "@/identity/actions/react-and-delete-actions";
import { messageOf } from "@/lib/error-message";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { SettingsSection } from "@/ui/settings-section";
import { rememberPage } from "@/ui/still-here";

interface DangerZoneProps {
  repo: RepositoryView;
  announcement: NostrEvent;
  relayUrls: readonly string[];
  basePath: string;
  /** Another change is being published. */
  isBusy: boolean;
}

export function DangerZone({ repo, announcement, relayUrls, basePath, isBusy }: DangerZoneProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingsSection
      icon={TriangleAlert}
      title="Danger zone"
      description="What can't be undone, and what only experts need"
    >
      <div className="flex flex-wrap items-center gap-3">
        <div className="min-w-0 flex-1 basis-72">
          <h3 className="text-sm font-medium">Delete repository</h3>
          <p className="text-sm text-muted">
            Delete your repository announcement, including its previous versions. Servers that honor this
            request may permanently delete all repository events and Git data.
          </p>
        </div>
        <Button variant="destructive" disabled={isBusy} onClick={() => setIsOpen(true)}>
          Delete repository
        </Button>
      </div>
      <div className="flex flex-wrap items-center gap-3 border-t pt-4">
        <div className="min-w-0 flex-1 basis-72">
          <h3 className="text-sm font-medium">Advanced repair</h3>
          <p className="text-sm text-muted">
            Rewrite the raw <code>M</code> / <code>m</code> / <code>o</code> role records of your own
            announcement with a full signed preview — for histories the guided repairs cannot fix.
          </p>
        </div>
        <Button variant="outline" asChild>
          <Link to={`${basePath}/settings/advanced`}>Open advanced repair</Link>
        </Button>
      </div>
      <DeletionDialog
        repo={repo}
        announcement={announcement}
        relayUrls={relayUrls}
        isOpen={isOpen}
        onOpenChange={setIsOpen}
      />
    </SettingsSection>
  );
}

interface DeletionDialogProps extends Pick<DangerZoneProps, "repo" | "announcement" | "relayUrls"> {
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
}

function DeletionDialog({ repo, announcement, relayUrls, isOpen, onOpenChange }: DeletionDialogProps) {
  const [isDeleting, setIsDeleting] = useState(false);
  const [error, setError] = useState<string>();
  const navigate = useNavigate();
  const remove = async () => {
    const isStillHere = rememberPage();
    setIsDeleting(true);
    setError(undefined);
    const relays = fixedRelayGroupId([...relayUrls, ...getRepoRelays(announcement)]);
    const groups = [...repo.confirmedMaintainerCoordinates, ...(relays ? [relays] : [])];
    try {
      await actionRunner.run(deleteRepoAnnouncementAction, announcement, "repo", groups);
      if (isStillHere()) navigate("/");
    } catch (failure) {
      setError(messageOf(failure, "Could not delete repository"));
    } finally {
      setIsDeleting(false);
    }
  };
  const changeOpen = (isWanted: boolean) => {
    if (isDeleting) return;
    setError(undefined);
    onOpenChange(isWanted);
  };
  return (
    <AlertDialog open={isOpen} onOpenChange={changeOpen}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Delete repository?</AlertDialogTitle>
          <AlertDialogDescription>
            <strong>This may permanently delete all your repository data.</strong> Deleting your announcement
            for “{repo.identifier}” and its previous versions asks servers to remove the repository. GRASP
            servers that honor this request may delete all related events and Git data, including issues, pull
            requests, and commit history. Recovery is not guaranteed. Back up anything you want to keep before
            continuing.
          </AlertDialogDescription>
        </AlertDialogHeader>
        {error && (
          <div role="alert" className="flex flex-wrap items-center gap-3 text-sm text-danger">
            {error}
            <RetryButton onRetry={remove} busy={isDeleting} />
          </div>
        )}
        <AlertDialogFooter>
          <AlertDialogCancel disabled={isDeleting}>Cancel</AlertDialogCancel>
          <Button variant="destructive" busy={isDeleting} onClick={remove}>
            {isDeleting ? "Deleting…" : "Delete repository"}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
