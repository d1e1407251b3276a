/*
 * Shows what an event has earned in zaps and lets the visitor add one. `ZapSummary` sorts the
 * receipts into confirmed and other ones, counts only the confirmed and lists both when expanded.
 * `ZapButton` asks `useZapRecipient` whether and where the author can be paid; it then either
 * explains the refusal in a tooltip or opens the dialog. The dialog's code is loaded on demand
 * through one shared `LazyPart`, which pointing at the button already starts to load.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { ChevronUp, Zap } from "lucide-react";
import { type ReactNode, useState } from "react";
import { getZapEntry } from "@/events/discussion/zap-events";
import { ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";
import { walletServicesRead$, type ZapStanding, zapStanding } from "@/identity/wallet/zap-standing";
import { formatCompactNumber, formatCount } from "@/lib/number-text";
import { useEventsAbout } from "@/repo/items/use-events-about";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";
import { useZapRecipient } from "./use-zap-recipient";
import type { ZapRefusal } from "./zap-recipient";

/**
 * Only the import inside the function keeps the dialog out of this module's own code; a static
 * import of it would undo that. If the code can't be loaded, `MissingDialog` takes its place.
 */
const zapDialog = new LazyPart(
  async () => (await import("./zap-dialog")).ZapDialog,
  (recovery, { onOpenChange }) => <MissingDialog recovery={recovery} onClose={() => onOpenChange(false)} />,
);

/**
 * Typed as a full record, so a new kind of refusal doesn't compile until it has its words here.
 */
const REFUSALS: Record<ZapRefusal, string> = {
  private: "Zaps are read-only for private repositories",
  "signed-out": "Sign in to zap",
  own: "You can't zap yourself",
  "no-address": "Recipient has no lightning address",
  "unread-profile": "The recipient's profile can't be read right now",
};

/** A button that opens the way to pay an event's author, or says why there is none. */
export function ZapButton({
  event,
  variant = "ghost",
  className = "text-muted",
  children,
}: {
  event: NostrEvent;
  variant?: "ghost" | "outline";
  className?: string;
  children: ReactNode;
}) {
  const [isOpen, setIsOpen] = useState(false);
  // Undefined outside a repository, which `useZapRecipient` takes as not private.
  const isPrivate = useOptionalRepoContext()?.repo.isPrivate;
  const { address, refusal } = useZapRecipient(event.pubkey, isPrivate);
  // A refusal may turn up after the click, say when the search finds no address. Without this
  // reset the dialog would spring open by itself if the refusal went away later. React allows a
  // component to set its own state while rendering, and the condition is false on the next pass,
  // so it doesn't loop.
  if (isOpen && refusal) setIsOpen(false);
  // The button is only marked as disabled and still gets its events, so both handlers have to
  // check for a refusal themselves.
  const button = (
    <Button
      variant={variant}
      size="sm"
      busy={isOpen && !address} // it opens once the address is found
      aria-disabled={refusal !== undefined}
      // A refusing button can still be pointed at and focused, to tell why.
      className={mergeClassNames(
        className,
        refusal && "cursor-not-allowed aria-disabled:pointer-events-auto",
      )}
      onPointerEnter={() => !refusal && zapDialog.preload()}
      onClick={() => !refusal && setIsOpen(true)}
    >
      {children}
    </Button>
  );
  return (
    <>
      {refusal ? (
        <Tooltip delayDuration={150}>
          <TooltipTrigger asChild>{button}</TooltipTrigger>
          <TooltipContent>{REFUSALS[refusal]}</TooltipContent>
        </Tooltip>
      ) : (
        button
      )}
      {isOpen && address && <OpenZapDialog event={event} lnurl={address} onClose={() => setIsOpen(false)} />}
    </>
  );
}

interface OpenZapDialogProps {
  event: NostrEvent;
  lnurl: string;
  onClose: () => void;
}

/** The dialog, whose code is fetched when somebody first opens it. */
export function OpenZapDialog({ event, lnurl, onClose }: OpenZapDialogProps) {
  const Dialog = useLazyPart(zapDialog);
  // Nothing is drawn until the code is there. The dialog is mounted open, so a change can only
  // mean closing, and `onClose` does without the value it is called with.
  return Dialog && <Dialog open onOpenChange={onClose} event={event} lnurl={lnurl} />;
}

const UNCONFIRMED: Record<Exclude<ZapStanding, "confirmed">, string> = {
  unread: "not confirmed yet",
  unproven: "not confirmed by the recipient's wallet",
};

/** What the author was given for an event, by whom, and a way to give something oneself. */
export function ZapSummary({ event }: { event: NostrEvent }) {
  const receipts = useEventsAbout(event.id, ZAP_RECEIPT_KIND);
  // The value isn't needed. Subscribing renders the summary again when it changes, so that
  // `zapStanding` is asked anew.
  use$(walletServicesRead$);
  // Receipts that yield no entry and amounts below 1 sat are left out. `sort` changes its array in
  // place, which is fine on the new one that `filter` returns; `receipts` keeps its order.
  const zaps = receipts
    .flatMap((receipt) => getZapEntry(receipt) ?? [])
    .filter(({ amountSats }) => amountSats >= 1)
    .sort((a, b) => b.amountSats - a.amountSats)
    .map((zap) => ({ ...zap, standing: zapStanding(zap.event, event) }));
  const confirmed = zaps.filter(({ standing }) => standing === "confirmed");
  const others = zaps.filter(({ standing }) => standing !== "confirmed");
  const [isExpanded, setExpanded] = useState(false);
  const visitor = useActivePubkey();
  const mayZap = visitor !== undefined && visitor !== event.pubkey;
  // Unconfirmed zaps never count: 100 and 21 confirmed beside 5000 unproven make 121. The button
  // that opens the list needs a total above 0, so unconfirmed zaps alone don't bring it up.
  const total = confirmed.reduce((sum, { amountSats }) => sum + amountSats, 0);
  // Has to stay below all the hooks, which React needs to run in the same order on every render.
  if (total === 0 && !mayZap) return null;
  return (
    // Its parts stand in the row of the reactions, and the list below all of them.
    <div className="contents text-sm">
      {total > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-label={
            isExpanded ? "Collapse zap details" : `${formatCount(total)} sats in zaps — click to expand`
          }
          onClick={() => setExpanded(!isExpanded)}
          className="touch-target inline-flex h-6 items-center gap-1 rounded-full border border-warning/30 bg-warning-soft px-2 text-xs font-medium text-warning tabular-nums"
        >
          <Zap aria-hidden className="size-3.5" />
          {formatCompactNumber(total)}
          {isExpanded && <ChevronUp aria-hidden className="size-3.5" />}
        </button>
      )}
      {mayZap && (
        <ZapButton event={event}>
          <Zap aria-hidden />
          {isExpanded ? "Zap" : <span className="sr-only">Send zap</span>}
        </ZapButton>
      )}
      {isExpanded && (
        <ul className="basis-full space-y-1">
          {[...confirmed, ...others].map(({ event: receipt, sender, amountSats, message, standing }) => (
            <li key={receipt.id} className="flex min-w-0 flex-wrap items-center gap-x-2">
              <span
                className={mergeClassNames(
                  "inline-flex items-center gap-1 tabular-nums",
                  standing === "confirmed" ? "font-medium text-warning" : "text-muted",
                )}
              >
                <Zap aria-hidden className="size-3.5" />
                {formatCount(amountSats)}
              </span>
              <UserLink pubkey={sender} avatarSize="xs" />
              {standing !== "confirmed" && <span className="text-muted italic">{UNCONFIRMED[standing]}</span>}
              {message && <span className="min-w-0 text-muted wrap-anywhere">{message}</span>}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
