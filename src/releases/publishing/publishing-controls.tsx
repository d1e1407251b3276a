/*
 * Holds the buttons and dialogs with which releases are published and applications added, linked
 * or edited. The dialogs are lazy parts at module level: buttons stay busy or disabled until
 * theirs is there, and the components that hold a dialog show nothing before that. Buttons only
 * report clicks. Whether a dialog is open is up to the parent, which says so with open, way or
 * application.
 */
import { Plus } from "lucide-react";
import { releaseDraftScope } from "@/conversation/drafts/draft-scopes";
import { draftKey } from "@/conversation/drafts/draft-store";
import { repoCoordinate } from "@/events/coordinates";
import type { SoftwareApplication } from "@/events/software/software-records";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { formatCount } from "@/lib/number-text";
import { useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Button, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";
import type { ReleaseGitTag } from "../release-versions";
import type { RepositoryReleases } from "../use-repository-releases";
import type { SoftwarePublishing } from "./use-software-publishing";

/**
 * Given to all three lazy parts. It shows something only while the dialog is meant to be open, and
 * reports closing through the same onOpenChange, so the parent's state stays right whichever of
 * the two is shown.
 */
const missingDialog = (
  recovery: RecoveryState,
  { open, onOpenChange }: { open: boolean; onOpenChange: (open: boolean) => void },
) => open && <MissingDialog recovery={recovery} onClose={() => onOpenChange(false)} />;

// Most people who come here only read.
const publishDialog = new LazyPart(
  async () => (await import("./release-publish-dialog")).ReleasePublishDialog,
  missingDialog,
);
/**
 * Shared by AddApplication, which passes no application, and EditApplication, which passes the one
 * to edit.
 */
const editorDialog = new LazyPart(
  async () => (await import("../applications/application-editor-dialog")).ApplicationEditorDialog,
  missingDialog,
);
const linkDialog = new LazyPart(
  async () => (await import("../applications/link-application-dialog")).LinkApplicationDialog,
  missingDialog,
);

interface PublishingProps {
  publishing: SoftwarePublishing;
  /** What the repository has so far. */
  software: RepositoryReleases;
}

/** Where it stands may go while the release is written: the dialog that it opens has its own place. */
export function NewReleaseButton({ onOpen, label = "New release" }: { onOpen: () => void; label?: string }) {
  const isLoaded = useLazyPart(publishDialog) !== undefined;
  return (
    <Button busy={!isLoaded} onClick={onOpen}>
      <Plus aria-hidden />
      {label}
    </Button>
  );
}

/**
 * Tags that aren't known go to the dialog as a word: "reading" while the pool is loading or its
 * health is "ok" or "degraded", and "unread" otherwise. An empty list is a known answer and is
 * passed on as it is. What is left in the dialog props, open and onOpenChange, goes through
 * unchanged.
 */
export function NewRelease({
  publishing: { pubkey: publisher, account, target },
  software,
  gitTags,
  ...dialog
}: PublishingProps & {
  /** Undefined as long as nobody has told them. */
  gitTags: readonly ReleaseGitTag[] | undefined;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}) {
  // This pubkey belongs to the repository's coordinate. The one who publishes may be somebody
  // else, hence the name publisher for the other.
  const { pubkey, identifier, git } = useRepoContext();
  // Once servers have answered, it may still be read what their tags stand for.
  const isReading = usePoolStatePart(
    git,
    ({ loading, health }) => loading || health === "ok" || health === "degraded",
  );
  // Names the draft by publisher and repository. As it is the React key too, a change of either
  // mounts a new dialog instead of carrying one draft's state into another.
  const keptAs = draftKey(publisher, releaseDraftScope(repoCoordinate(pubkey, identifier)));
  const Dialog = useLazyPart(publishDialog);
  return (
    Dialog && (
      <Dialog
        key={keptAs}
        keptAs={keptAs}
        {...target}
        {...dialog}
        gitTags={gitTags ?? (isReading ? "reading" : "unread")}
        applications={software.applications}
        accountApplications={account.applications}
        accountApplicationsSettled={account.settled}
        existingReleases={software.releases}
      />
    )
  );
}

/** New ones are described; those that the person publishes elsewhere are linked. */
export type WayToAddApplication = "editor" | "link";

export function AddApplicationButtons({
  publishing: { account },
  onChoose,
}: {
  publishing: SoftwarePublishing;
  onChoose: (way: WayToAddApplication) => void;
}) {
  // Each button waits for its own part, so one can be used while the other is still loading. The
  // number of applications shows only once the account has settled, since it could still grow
  // before that.
  const mayDescribe = useLazyPart(editorDialog) !== undefined;
  const mayLink = useLazyPart(linkDialog) !== undefined;
  return (
    <>
      <Button
        variant="outline"
        className={LONG_LABEL_CLASSES}
        disabled={!mayLink}
        onClick={() => onChoose("link")}
      >
        All your applications
        {account.settled && <Badge variant="secondary">{formatCount(account.applications.length)}</Badge>}
      </Button>
      <Button disabled={!mayDescribe} onClick={() => onChoose("editor")}>
        <Plus aria-hidden />
        New application
      </Button>
    </>
  );
}

/** Adds applications to the repository, in the way that was chosen. */
export function AddApplication({
  publishing: { account, target },
  software,
  way,
  onClose,
}: PublishingProps & { way: WayToAddApplication | undefined; onClose: () => void }) {
  // Both dialogs are mounted as soon as they are loaded, and way opens at most one of them;
  // undefined leaves both closed. Since onClose takes no argument, it runs on whatever change of
  // openness they report, so opening is left to the parent.
  const Editor = useLazyPart(editorDialog);
  const LinkDialog = useLazyPart(linkDialog);
  return (
    <>
      {Editor && (
        <Editor
          {...target}
          open={way === "editor"}
          onOpenChange={onClose}
          existingApplications={software.applications}
        />
      )}
      {LinkDialog && (
        <LinkDialog
          {...target}
          open={way === "link"}
          onOpenChange={onClose}
          applications={account.applications}
          settled={account.settled}
        />
      )}
    </>
  );
}

/** Lets the publisher of an application describe it anew, for as long as there is one to edit. */
export function EditApplication({
  publishing: { target },
  software,
  application,
  onClose,
  onPublished,
}: PublishingProps & {
  /**
   * Also says whether the editor is open: undefined closes it, and there is no separate flag to
   * keep in step.
   */
  application: SoftwareApplication | undefined;
  onClose: () => void;
  /**
   * When absent, it is left out of the editor's props altogether and not passed as undefined.
   */
  onPublished?: (application: SoftwareApplication) => void;
}) {
  const Editor = useLazyPart(editorDialog);
  return (
    Editor && (
      <Editor
        {...target}
        open={application !== undefined}
        onOpenChange={onClose}
        existingApplications={software.applications}
        application={application}
        {...(onPublished && { onPublished })}
      />
    )
  );
}
