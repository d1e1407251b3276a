/*
 * Toasts that point a person to their signer app while a request waits there. The caller opens a
 * prompt with showSignerNudge and takes it down through the returned dismiss, since that toast has
 * no time limit. The wording depends first on whether the signer is reachable, then on the
 * platform, then on whether the request is a repeat. On Android a link opens the signer, and the
 * component remembers that it was tapped. A separate note of eight seconds bridges an encryption
 * and the signing after it.
 */
import { LoaderCircle } from "lucide-react";
import { type ReactNode, useState } from "react";
import { isAndroid } from "@/device/device-kind";
import { buttonVariants } from "@/ui/controls/button";
import { ToastButton } from "@/ui/feedback/toast-button";
import { toast } from "@/ui/feedback/toast-store";
import { openDialogElement } from "@/ui/feedback/use-recovery-toast";

/** Reading the public key counts as "sign". */
export type SignerOperation = "sign" | "encrypt" | "decrypt";

/**
 * The words land inside "Approve ...", so each must read as a thing to approve: kind 3 gives
 * "Approve contact list update".
 */
const KIND_ACTION_LABELS: ReadonlyMap<number, string> = new Map([
  [0, "profile update"],
  [1, "post"],
  [3, "contact list update"],
  [5, "deletion"],
  [6, "repost"],
  [7, "reaction"],
  [1111, "comment"],
  [1621, "git issue"],
  [1622, "git patch"],
  [1623, "git patch status"],
  [1630, "git patch status"],
  [1631, "git patch status"],
  [1632, "git patch status"],
  [1633, "git patch status"],
  [1984, "report"],
  [10000, "mute list update"],
  [10001, "pinned notes update"],
  [10002, "relay list update"],
  [10003, "bookmarks update"],
  [10015, "interests update"],
  [10030, "emoji list update"],
  [10318, "private Git relay list update"],
  [22242, "private relay authentication"],
  [27235, "private Git authorization"],
  [30000, "user list update"],
  [30023, "article"],
  [30078, "app settings"],
  [30315, "status update"],
]);

const OPERATION_LABELS: Record<SignerOperation, string> = {
  sign: "signing",
  encrypt: "encryption",
  decrypt: "decryption",
};

/**
 * A known kind wins over the operation: kind 1 gives "post". Without a kind, as when encrypting,
 * or with one missing from the map, the operation names the request, for example "encryption".
 */
function signerRequestLabel(kind: number | undefined, opType: SignerOperation): string {
  return (kind === undefined ? undefined : KIND_ACTION_LABELS.get(kind)) ?? OPERATION_LABELS[opType];
}

interface SignerNudge {
  kind: number | undefined;
  opType: SignerOperation;
  /** Without it the signer counts as reachable. */
  isBunkerConnected: (() => boolean) | undefined;
  afterForegroundResume: boolean;
  onCancel: () => void;
}

/** Tells the person that a request waits in their signer, and lets them skip it. */
export function showSignerNudge(nudge: SignerNudge): { dismiss: () => void } {
  // Asked once, when the toast is made: a connection that comes back later changes neither its
  // words nor its buttons.
  const reachable = nudge.isBunkerConnected?.() ?? true;
  // It may name prompt before that is assigned, because it runs on a click, after toast has
  // returned.
  const cancel = () => {
    prompt.dismiss();
    nudge.onCancel();
  };
  const { title, description } = wordsOf(nudge, reachable);
  const prompt = toast({
    title,
    description,
    action: {
      controls:
        reachable && isAndroid() ? (
          <ApproveInSignerActions onCancel={cancel} />
        ) : (
          <SkipButton label="Skip" onClick={cancel} />
        ),
      isBelow: true,
    },
    duration: Number.POSITIVE_INFINITY,
    container: openDialogElement(),
  });
  return { dismiss: prompt.dismiss };
}

function wordsOf({ kind, opType, afterForegroundResume }: SignerNudge, reachable: boolean) {
  if (!reachable) {
    return { title: "Signer relay unreachable", description: "Check your connection and try again." };
  }
  const label = signerRequestLabel(kind, opType);
  if (!isAndroid()) {
    return { title: `Approve ${label}`, description: "Approve the request in your signer app." };
  }
  // Reached on Android alone, so elsewhere a repeated request keeps the ordinary words.
  if (afterForegroundResume) {
    return {
      title: `Approve ${label} — try again`,
      description: "Use the button below. Switching apps manually can interrupt the connection.",
    };
  }
  return { title: `Approve ${label}`, description: "Set to auto-approve for a smoother experience." };
}

/** Between the two approvals of an event whose content is encrypted before it is signed. */
export function showStepOneDone(kind: number): void {
  // A kind without a label still gets a full sentence: 30078 yields "now approve app settings
  // signing", an unlisted one "now approve signing".
  const label = KIND_ACTION_LABELS.get(kind);
  const next = label === undefined ? "approve signing" : `approve ${label} signing`;
  const note = toast({
    title: "Step 1 complete",
    description: `Encryption approved — now ${next} in your signer app.`,
    ...(isAndroid() && {
      action: {
        controls: <ApproveInSignerActions onCancel={() => note.dismiss()} />,
        isBelow: true,
      },
    }),
    duration: 8_000,
    container: openDialogElement(),
  });
}

function SkipButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <ToastButton className="mt-2 flex max-md:h-11" onClick={onClick}>
      {label}
    </ToastButton>
  );
}

/** On Android: a way into the signer app that keeps the connection, then a way out of waiting. */
function ApproveInSignerActions({ onCancel }: { onCancel: () => void }): ReactNode {
  // Tapping the link proves no approval; it only swaps the link for a spinner and "Skip" for
  // "Cancel". Both words call the same onCancel, which ends the request in a nudge but merely
  // closes the note in showStepOneDone.
  const [waiting, setWaiting] = useState(false);
  return (
    <span className="flex flex-wrap items-center gap-2">
      {waiting ? (
        <span className="mt-2 flex items-center gap-2">
          <LoaderCircle className="size-4 animate-spin" aria-hidden />
          Waiting for signer...
        </span>
      ) : (
        // The bare scheme: the system opens whichever app signs.
        <a
          href="nostrsigner:"
          className={buttonVariants({ className: "mt-2 h-11" })}
          onClick={() => setWaiting(true)}
        >
          Approve in signer
        </a>
      )}
      <SkipButton label={waiting ? "Cancel" : "Skip"} onClick={onCancel} />
    </span>
  );
}
