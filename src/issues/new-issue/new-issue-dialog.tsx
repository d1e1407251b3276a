import { CircleDot, Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { newIssueDraftScope } from "@/conversation/drafts/draft-scopes";
import { useDraft } from "@/conversation/drafts/use-draft";
import { repoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useIsBuzzRepo, useRepoContext } from "@/repo/repo-context";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "@/ui/controls/dialog";
import { NewIssueForm } from "./new-issue-form";

/** Opens the form of a new issue, which also comes back by itself with what somebody left unfinished. */
export function NewIssueButton() {
  const { pubkey, repoId, repo } = useRepoContext();
  const isBuzz = useIsBuzzRepo();
  const visitor = useActivePubkey();
  const scope = newIssueDraftScope(repoCoordinate(pubkey, repoId));
  const { key, hasDraft } = useDraft(scope);
  const [openKey, setOpenKey] = useState<string>();
  const [closedKey, setClosedKey] = useState<string>();
  const priorityPubkeys = useMemo(() => [...repo.confirmedMembers], [repo]);
  if (hasDraft && key !== openKey && key !== closedKey) setOpenKey(key);

  const isOver = repo.coordinateStatus === "archived" || repo.coordinateStatus === "deleted";
  if (isOver || isBuzz || repo.confirmedMemberCoordinates.length === 0) return null;
  const close = () => {
    setClosedKey(key);
    setOpenKey(undefined);
  };
  return (
    <>
      {visitor !== undefined && (
        <Button size="sm" onClick={() => setOpenKey(key)}>
          <Plus aria-hidden />
          New Issue
        </Button>
      )}
      <Dialog open={openKey === key} onOpenChange={(isOpen) => !isOpen && close()}>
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
          <NewIssueForm
            key={key}
            repoCoords={repo.confirmedMemberCoordinates}
            draftScope={scope}
            priorityPubkeys={priorityPubkeys}
            onClose={close}
          />
        </DialogContent>
      </Dialog>
    </>
  );
}
