import { CircleDot, Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { newIssueDraftScope } from "@/conversation/drafts/draft-scopes";
import { useDraft } from "@/conversation/drafts/use-draft";
import { repoCoordinate } from "@/events/coordinates";
import { useIsBuzzRepo, useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "@/ui/controls/dialog";
import { Skeleton } from "@/ui/controls/skeleton";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";

const newIssueForm = new LazyPart(async () => (await import("./new-issue-form")).NewIssueForm);

/**
 * Opens the form of a new issue, which also comes back by itself with what somebody left unfinished. What they begin
 * later on in another window stays there.
 */
export function NewIssueButton() {
  const { pubkey, identifier, repo } = useRepoContext();
  const isBuzz = useIsBuzzRepo();
  const scope = newIssueDraftScope(repoCoordinate(pubkey, identifier));
  const { key, hasDraft } = useDraft(scope);
  const [openKey, setOpenKey] = useState<string>();
  const [knownKeys, setKnownKeys] = useState<readonly string[]>([]);
  if (!knownKeys.includes(key)) {
    setKnownKeys([...knownKeys, key]);
    if (hasDraft) setOpenKey(key);
  }

  const isOver = repo.coordinateStatus === "archived" || repo.coordinateStatus === "deleted";
  if (isOver || isBuzz || repo.confirmedMemberCoordinates.length === 0) return null;
  return (
    <>
      <Button
        size="sm"
        onPointerEnter={() => newIssueForm.preload()}
        onFocus={() => newIssueForm.preload()}
        onClick={() => setOpenKey(key)}
      >
        <Plus aria-hidden />
        New Issue
      </Button>
      {openKey === key && (
        <NewIssueDialog
          key={key}
          scope={scope}
          onClose={() => setOpenKey(undefined)}
          onUndoDiscard={() => setOpenKey(key)}
        />
      )}
    </>
  );
}

function NewIssueDialog({
  scope,
  onClose,
  onUndoDiscard,
}: {
  scope: string;
  onClose: () => void;
  onUndoDiscard: () => void;
}) {
  const { repo } = useRepoContext();
  const priorityPubkeys = useMemo(() => [...repo.confirmedMembers], [repo]);
  const NewIssueForm = useLazyPart(newIssueForm);
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-2xl">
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
            onClose={onClose}
            onUndoDiscard={onUndoDiscard}
          />
        ) : (
          <Skeleton className="h-112" />
        )}
      </DialogContent>
    </Dialog>
  );
}
