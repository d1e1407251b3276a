import { useEffect, useRef } from "react";
import { Button } from "./controls/button";
import type { RecoveryState } from "./feedback/use-auto-retry";
import { MissingPart } from "./lazy-part";

/** In the place of a dialog that couldn't be fetched. It is the browser's own, since ours may have to be fetched, too. */
export function MissingDialog({ recovery, onClose }: { recovery: RecoveryState; onClose: () => void }) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => dialog.current?.showModal(), []);
  return (
    <dialog
      ref={dialog}
      aria-label="Couldn't be fetched"
      onClose={onClose}
      className="m-auto max-w-sm rounded-lg border bg-surface p-2 text-ink shadow-float backdrop:bg-black/60"
    >
      <MissingPart recovery={recovery} />
      <Button variant="ghost" size="sm" className="ml-2" onClick={() => dialog.current?.close()}>
        Close
      </Button>
    </dialog>
  );
}
