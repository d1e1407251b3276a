/*
 * Offers deletion of the repository and a link to the advanced repair page. The delete button
 * publishes nothing itself: it opens a dialog that receives the repository and its announcement.
 * The one piece of state here is whether that dialog is open.
 */
import { TriangleAlert } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { DeleteRepositoryDialog } from "@/repo/about/delete-repository-dialog";
import { Button, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import { SettingsSection } from "@/ui/settings-section";

interface DangerZoneProps {
  repo: RepositoryView;
  announcement: NostrEvent;
  /**
   * Must not end in a slash, because "/settings/advanced" is appended: "/a/b" leads to
   * "/a/b/settings/advanced".
   */
  basePath: string;
  /** Another change is being published. */
  isBusy: boolean;
}

/**
 * `isBusy` disables just the button that opens the dialog. The link to the repair page stays
 * usable, and a dialog that is already open isn't closed by it.
 */
export function DangerZone({ repo, announcement, basePath, isBusy }: DangerZoneProps) {
  // The dialog is controlled from here: the button sets this to true, and the dialog reports
  // through `onOpenChange` when it wants to close. Without that setter it would stay open.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingsSection
      icon={TriangleAlert}
      title="Danger zone"
      description="What can't be undone, and what only experts need"
    >
      <div className="flex flex-wrap items-center gap-3">
        <div className="min-w-0 flex-1 basis-72">
          <h3 className="text-sm font-semibold">Delete repository</h3>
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
          <h3 className="text-sm font-semibold">Advanced repair</h3>
          <p className="text-sm text-muted">
            Rewrite the raw <code>M</code> / <code>m</code> / <code>o</code> role records of your own
            announcement with a full signed preview — for histories the guided repairs cannot fix.
          </p>
        </div>
        <Button variant="outline" className={LONG_LABEL_CLASSES} asChild>
          <Link to={`${basePath}/settings/advanced`}>Open advanced repair</Link>
        </Button>
      </div>
      <DeleteRepositoryDialog
        repo={repo}
        announcement={announcement}
        open={isOpen}
        onOpenChange={setIsOpen}
      />
    </SettingsSection>
  );
}
