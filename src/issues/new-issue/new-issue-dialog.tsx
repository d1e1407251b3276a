import { CircleDot, Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { newIssueDraftScope } from "@/conversation/drafts/draft-scopes";
import { draftKey } from "@/conversation/drafts/draft-store";
import { useDraft } from "@/conversation/drafts/use-draft";
import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import { useIsBuzzRepo, useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "@/ui/controls/dialog";
import { Skeleton } from "@/ui/controls/skeleton";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";

const newIssueForm = new LazyPart(async () => (await import("./new-issue-form")).NewIssueForm);

/** Whoever had begun to write one for a repository that is over finds the text on its page. */
export function takesIssues({ coordinateStatus }: RepositoryView): boolean {
  return coordinateStatus !== "archived" && coordinateStatus !== "deleted";
}

/**
 * Opens the form of a new issue, which also comes back by itself with what somebody left unfinished. What they begin
 * later on in another window stays there.
 */
export function NewIssueButton() {
  const { pubkey, identifier, repo } = useRepoContext();
  const isBuzz = useIsBuzzRepo();
  const scope = newIssueDraftScope(repoCoordinate(pubkey, identifier));
  const { key, hasDraft } = useDraft(scope);
  /** Whether the form of each writer is open, by the key of their draft. */
  const [forms, setForms] = useState<Readonly<Record<string, boolean | undefined>>>({});
  const setOpen = (writerKey: string, isOpen: boolean) =>
    setForms((others) => ({ ...others, [writerKey]: isOpen }));
  const anonymousKey = draftKey(undefined, scope);
  // Who signs in to send goes on in the same form, though they may have closed one of their own before.
  const isSignedInSince = key !== anonymousKey && forms[anonymousKey] === true;
  if (isSignedInSince || forms[key] === undefined)
    setForms({ ...forms, [anonymousKey]: undefined, [key]: hasDraft });

  if (!takesIssues(repo) || isBuzz || repo.confirmedMemberCoordinates.length === 0) return null;
  return (
    <>
      <Button
        size="sm"
        onPointerEnter={() => newIssueForm.preload()}
        onFocus={() => newIssueForm.preload()}
        onClick={() => setOpen(key, true)}
      >
        <Plus aria-hidden />
        New Issue
      </Button>
      {forms[key] && <NewIssueDialog key={key} draftKey={key} scope={scope} setOpen={setOpen} />}
    </>
  );
}

interface NewIssueDialogProps {
  draftKey: string;
  scope: string;
  setOpen: (writerKey: string, isOpen: boolean) => void;
}

function NewIssueDialog({ draftKey: key, scope, setOpen }: NewIssueDialogProps) {
  const { repo } = useRepoContext();
  const priorityPubkeys = useMemo(() => [...repo.confirmedMembers], [repo]);
  const NewIssueForm = useLazyPart(newIssueForm);
  return (
    <Dialog open onOpenChange={(isOpen) => setOpen(key, isOpen)}>
      <DialogContent
        className="max-w-2xl"
        onOpenAutoFocus={(event) => {
          if (NewIssueForm || !(event.currentTarget instanceof HTMLElement)) return;
          event.preventDefault(); // until the fields are there, a blank that is typed would press "Close"
          event.currentTarget.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2 max-sm:justify-center">
            <CircleDot aria-hidden className="size-5 text-open" />
            New Issue
          </DialogTitle>
          <DialogDescription>
            Submit a bug report, feature request, or question for {repo.name}.
          </DialogDescription>
        </DialogHeader>
        {NewIssueForm ? (
          <NewIssueForm
            repoCoords={repo.confirmedMemberCoordinates}
            draftScope={scope}
            priorityPubkeys={priorityPubkeys}
            setOpen={setOpen}
          />
        ) : (
          <Skeleton className="h-112" />
        )}
      </DialogContent>
    </Dialog>
  );
}
