import { Plus } from "lucide-react";
import { useState } from "react";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";

const creationDialog = new LazyPart(
  async () => (await import("@/admin/create-repository/create-repository-dialog")).CreateRepositoryDialog,
  (recovery, { isOpen, onClose }) => isOpen && <MissingDialog recovery={recovery} onClose={onClose} />,
);

export function NewRepositoryButton() {
  const [isOpen, setIsOpen] = useState(false);
  const [isNeeded, setIsNeeded] = useState(false);
  return (
    <>
      <Tooltip>
        <TooltipTrigger asChild>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Create repository"
            onPointerEnter={() => creationDialog.preload()}
            onClick={() => {
              setIsNeeded(true);
              setIsOpen(true);
            }}
          >
            <Plus aria-hidden />
          </Button>
        </TooltipTrigger>
        <TooltipContent>New repository</TooltipContent>
      </Tooltip>
      {isNeeded && <CreationDialog isOpen={isOpen} onClose={() => setIsOpen(false)} />}
    </>
  );
}

function CreationDialog(props: { isOpen: boolean; onClose: () => void }) {
  const Dialog = useLazyPart(creationDialog);
  return Dialog && <Dialog {...props} />;
}
