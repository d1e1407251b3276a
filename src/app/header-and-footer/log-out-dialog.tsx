import { Check, Copy, Download } from "lucide-react";
import { accounts } from "@/identity/accounts/accounts";
import { useDisplayName } from "@/identity/people/use-display-name";
import { useKeyCopies, type WrittenKey } from "@/identity/sign-in/key-copies";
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
import type { LogOutLosses } from "./log-out-losses";

export interface LogOutDialogProps {
  losses: LogOutLosses;
  onClose: () => void;
}

/** Asks before the only copy of something is deleted. */
export function LogOutDialog({ losses: { account, key, texts }, onClose }: LogOutDialogProps) {
  const { name } = useDisplayName(account.pubkey);
  return (
    <AlertDialog open onOpenChange={(open) => !open && onClose()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Log out {name}?</AlertDialogTitle>
          <AlertDialogDescription>
            {key
              ? "This device may have the only copy of your secret key, and logging out deletes it. Without the key, nobody can bring back your account or its repositories."
              : "Logging out deletes what you haven't sent to private repositories yet."}
          </AlertDialogDescription>
        </AlertDialogHeader>
        {key && <KeyCopies writtenKey={key} />}
        {texts.length > 0 && (
          <section className="space-y-1.5 text-sm">
            <h3>Unsent texts for private repositories, which are deleted as well:</h3>
            <ul className="max-h-40 list-disc space-y-1 overflow-y-auto pl-5">
              {texts.map((text, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two texts may begin alike
                <li key={index}>{text || "A release that isn't published"}</li>
              ))}
            </ul>
          </section>
        )}
        <AlertDialogFooter>
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <Button variant="destructive" onClick={() => accounts.removeAccount(account)}>
            Log out
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

function KeyCopies({ writtenKey }: { writtenKey: WrittenKey }) {
  const { copied, copyKey, downloadKey } = useKeyCopies(writtenKey);
  return (
    <div className="flex gap-2 *:flex-1">
      <Button variant="outline" onClick={copyKey}>
        {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
        Copy key
      </Button>
      <Button variant="outline" onClick={downloadKey}>
        <Download aria-hidden />
        Download
      </Button>
    </div>
  );
}
