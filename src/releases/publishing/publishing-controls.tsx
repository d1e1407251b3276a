import { Plus } from "lucide-react";
import { useState } from "react";
import type { SoftwareApplication } from "@/events/software/software-records";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { formatCount } from "@/lib/number-text";
import { useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import type { ReleaseGitTag } from "../release-versions";
import type { RepositoryReleases } from "../use-repository-releases";
import type { SoftwarePublishing } from "./use-software-publishing";

// Most people who come here only read.
const publishDialog = new LazyPart(
  async () => (await import("./release-publish-dialog")).ReleasePublishDialog,
);
const editorDialog = new LazyPart(
  async () => (await import("../applications/application-editor-dialog")).ApplicationEditorDialog,
);
const linkDialog = new LazyPart(
  async () => (await import("../applications/link-application-dialog")).LinkApplicationDialog,
);

interface PublishingProps {
  publishing: SoftwarePublishing;
  /** What the repository has so far. */
  software: RepositoryReleases;
}

export function NewReleaseButton({
  publishing: { account, target },
  software,
  gitTags,
  label = "New release",
}: PublishingProps & { gitTags: readonly ReleaseGitTag[]; label?: string }) {
  const { git } = useRepoContext();
  const isReadingTags = usePoolStatePart(git, ({ loading }) => loading);
  const [open, setOpen] = useState(false);
  const Dialog = useLazyPart(publishDialog);
  const isReady = open || (Dialog !== undefined && account.settled && !isReadingTags);
  return (
    <>
      <Button busy={!isReady} onClick={() => setOpen(true)}>
        <Plus aria-hidden />
        {label}
      </Button>
      {Dialog && (
        <Dialog
          {...target}
          open={open}
          onOpenChange={setOpen}
          applications={software.applications}
          accountApplications={account.applications}
          accountApplicationsSettled={account.settled}
          existingReleases={software.releases}
          gitTags={gitTags}
        />
      )}
    </>
  );
}

/** Adds applications to the repository: new ones, and those that the person publishes elsewhere. */
export function AddApplicationButtons({ publishing: { account, target }, software }: PublishingProps) {
  const [opened, setOpened] = useState<"editor" | "link">();
  const Editor = useLazyPart(editorDialog);
  const LinkDialog = useLazyPart(linkDialog);
  const close = () => setOpened(undefined);
  return (
    <>
      <Button variant="outline" disabled={!LinkDialog} onClick={() => setOpened("link")}>
        All your applications
        {account.settled && <Badge variant="secondary">{formatCount(account.applications.length)}</Badge>}
      </Button>
      <Button disabled={!Editor} onClick={() => setOpened("editor")}>
        <Plus aria-hidden />
        New application
      </Button>
      {Editor && (
        <Editor
          {...target}
          open={opened === "editor"}
          onOpenChange={close}
          existingApplications={software.applications}
        />
      )}
      {LinkDialog && (
        <LinkDialog
          {...target}
          open={opened === "link"}
          onOpenChange={close}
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
  application: SoftwareApplication | undefined;
  onClose: () => void;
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
