/*
 * Shows the steps of a zap in a dialog, from choosing an amount to waiting for the wallet.
 * `ZapForm` gets the recipient's limits from one hook and the course of the payment from another,
 * and draws the view that belongs to the current `state.step`. The views keep only what is typed
 * into them and report back through the methods of `ZapPayment`, which move the state on.
 * Connecting a wallet is a detour that leads back to the invoice, and a failed step offers to
 * start again. Amounts are typed and shown in sats, while the recipient's limits are in
 * thousandths of a sat.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { Copy, LoaderCircle, Wallet, Zap } from "lucide-react";
import { type ReactNode, useEffect, useId, useState } from "react";
import { PROFILE_KIND } from "@/events/event-kinds";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { useDisplayName } from "@/identity/people/use-display-name";
import type { ZapInvoice } from "@/identity/wallet/lnurl-pay";
import { setNwcConnection, walletConnection } from "@/identity/wallet/wallet-connection";
import { WalletPairingPanel } from "@/identity/wallet/wallet-pairing-panel";
import { hasWebLnProvider } from "@/identity/wallet/web-ln";
import { formatUnixTime } from "@/lib/date-text";
import { messageOf } from "@/lib/error-message";
import { formatCount } from "@/lib/number-text";
import { quickAddressLoader } from "@/nostr/loaders/address-loaders";
import { Button } from "@/ui/controls/button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "@/ui/controls/tabs";
import { Textarea } from "@/ui/controls/textarea";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { toast } from "@/ui/feedback/toast-store";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { QrCode } from "@/ui/pictures/qr-code";
import { useIsLate } from "@/ui/use-is-late";
import { type PayInfoState, useLnurlPayInfo } from "./use-lnurl-pay-info";
import { useZapPayment, type ZapPayment } from "./use-zap-payment";
import { satsOf, type WalletPayment } from "./wallet-payments";

interface ZapDialogProps {
  /**
   * The parent owns this. The dialog keeps no copy, so its buttons close it only by calling
   * `onOpenChange(false)`.
   */
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** What is honoured; its author is paid. */
  event: NostrEvent;
  /** The author's lightning address. */
  lnurl: string;
}

/** Pays somebody for what they wrote or made. */
export function ZapDialog({ open, onOpenChange, event, lnurl }: ZapDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-md">
        <ZapForm event={event} lnurl={lnurl} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}

/** A page may have been open for days, and what is sent to an address that somebody has left is lost. */
function useNewestProfile(pubkey: string): void {
  // Nothing here reads the result. The address shown and paid is the `lnurl` handed in from above,
  // so a newer one counts only once the parent passes it on.
  useEffect(() => {
    // An answer from the cache could be the very profile that has gone out of date.
    const request = quickAddressLoader({ kind: PROFILE_KIND, pubkey, cache: false }).subscribe();
    // Ends the request when the dialog goes away or another author is shown.
    return () => request.unsubscribe();
  }, [pubkey]);
}

function ZapForm({ event, lnurl, onClose }: { event: NostrEvent; lnurl: string; onClose: () => void }) {
  const { name } = useDisplayName(event.pubkey);
  useNewestProfile(event.pubkey);
  // An error may come while `info` is there. Then it is shown without the retry controls, and
  // `info` alone decides whether the amount can be sent.
  const payInfo = useLnurlPayInfo(lnurl);
  const payment = useZapPayment(event, onClose);
  // A union told apart by `step`: the invoice, the payment and the error text can be read only
  // after `step` has been compared, as each branch below does.
  const { state } = payment;
  return (
    <>
      <DialogHeader>
        <DialogTitle className="flex items-center gap-2 max-sm:justify-center">
          <Zap aria-hidden className="size-5 text-warning" />
          Zap {name}
        </DialogTitle>
        <AddressOrKey pubkey={event.pubkey} className="text-sm max-sm:justify-center" />
        <DialogDescription className="font-mono wrap-anywhere">{lnurl}</DialogDescription>
      </DialogHeader>
      {payInfo.error && (
        <div role="alert" className="space-y-2 rounded-md bg-closed-soft p-3 text-sm text-danger">
          <p>{payInfo.error}</p>
          {!payInfo.info && <RetryControls recovery={payInfo.recovery} />}
        </div>
      )}
      {state.step === "select-amount" && (
        <AmountForm payInfo={payInfo} payment={payment} onCancel={onClose} />
      )}
      {state.step === "fetching-invoice" && <Busy>Building zap request and fetching invoice…</Busy>}
      {state.step === "awaiting-payment" && <InvoiceView {...state} payment={payment} />}
      {state.step === "paying" && (
        <PaymentView key={state.payment.askedAt} payment={state.payment} onClose={onClose} />
      )}
      {state.step === "connect-nwc" && <WalletConnector onDone={payment.backToInvoice} />}
      {state.step === "error" && (
        <>
          <p role="alert" className="line-clamp-6 text-sm text-danger">
            {state.error || "Something went wrong."}
          </p>
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              Close
            </Button>
            <Button onClick={payment.startAgain}>Try again</Button>
          </DialogFooter>
        </>
      )}
    </>
  );
}

function Busy({ children }: { children: ReactNode }) {
  // As a status, the text is read out by screen readers without taking the focus.
  return (
    <p role="status" className="flex flex-col items-center gap-3 py-8 text-muted">
      <LoaderCircle aria-hidden className="size-6 animate-spin" />
      {children}
    </p>
  );
}

/** From then on people should know that silence is no refusal. */
const WALLET_ANSWERS_MS = 30_000;

function PaymentView({ payment, onClose }: { payment: WalletPayment; onClose: () => void }) {
  const { way, askedAt, expiresAt } = payment;
  // Worked out once, when the view mounts; the parent's key on `askedAt` gives another payment a
  // fresh view. The wait counts from when the wallet was asked, not from when the dialog was
  // opened: reopened after 20 s, it lasts 10 s more, and after 40 s the difference is negative and
  // becomes 0.
  const [patience] = useState(() => Math.max(askedAt + WALLET_ANSWERS_MS - Date.now(), 0));
  const isLate = useIsLate(patience);
  if (!isLate)
    return (
      <Busy>{way === "webln" ? "Confirm in your browser extension…" : "Paying with connected wallet…"}</Busy>
    );
  // `expiresAt` is in milliseconds like `askedAt`, whereas `formatUnixTime` is given seconds,
  // hence the division by 1000.
  return (
    <>
      <div role="status" className="space-y-2 rounded-md bg-warning-soft p-3 text-sm">
        <p className="font-medium">Your wallet hasn't answered yet and may still pay. Don't pay again.</p>
        <p className="text-muted">
          You can close this: we'll tell you when {formatCount(satsOf(payment))} sats have arrived. The
          invoice expires {formatUnixTime(expiresAt / 1000, "PPp")}.
        </p>
      </div>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Close
        </Button>
      </DialogFooter>
    </>
  );
}

/**
 * In sats, and the same for everybody. A preset outside the recipient's limits can still be
 * chosen, but then the form can't be sent.
 */
const ZAP_AMOUNT_PRESETS = [21, 100, 500, 1000, 5000, 10000];
/**
 * Has to be one of the presets, or no button would look chosen at first although this amount would
 * be sent.
 */
const FIRST_AMOUNT = 1000;

/** Whole sats; 0 for what is no amount. */
function amountOf(preset: number, custom: string): number {
  // Has to come before the conversion: `Number` makes 0 of a blank string, so the preset would
  // never count.
  if (custom.trim() === "") return preset;
  const typed = Number(custom);
  // "21.9" gives 21. "0.5" is above 0 but rounds down to 0, and "-5", "abc" and "1e400", which
  // overflows to infinity, give 0 as well. The form refuses all of these zeros.
  return Number.isFinite(typed) && typed > 0 ? Math.floor(typed) : 0;
}

interface AmountFormProps {
  payInfo: PayInfoState;
  payment: ZapPayment;
  onCancel: () => void;
}

function AmountForm({ payInfo: { info, error }, payment, onCancel }: AmountFormProps) {
  // Keeps the link between label and message field unique on the page.
  const id = useId();
  const account = useSignerAccount();
  const [preset, setPreset] = useState(FIRST_AMOUNT);
  // Kept as text, so that the field can be empty or half typed. Anything but blanks in it
  // outweighs the preset.
  const [custom, setCustom] = useState("");
  const [message, setMessage] = useState("");
  const sats = amountOf(preset, custom);
  // The limits are in thousandths of a sat. With a `minSendable` of 1500, 1 sat is 1000 and too
  // little, while 2 sats are 2000 and enough; the hint below therefore rounds the minimum up, to
  // 2, and the maximum down. Without `info` the result is undefined, which disables the button
  // just as false does.
  const isValid =
    info?.allowsNostr && sats > 0 && info.minSendable <= sats * 1000 && sats * 1000 <= info.maxSendable;
  return (
    <form
      className="space-y-4"
      noValidate // fractions of a sat are dropped, not refused
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // The same conditions as on the submit button; here they also narrow `account` and `info`
        // for the call. The result is dropped, because the form follows the request through
        // `payment.state`.
        if (account && info && isValid) void payment.request(account, info, sats, message);
      }}
    >
      {!info && !error && (
        <p role="status" className="text-sm text-muted">
          Loading lightning address…
        </p>
      )}
      <fieldset className="space-y-2">
        <legend className="text-sm font-medium">Amount (sats)</legend>
        <div className="grid grid-cols-3 gap-2">
          {ZAP_AMOUNT_PRESETS.map((amount) => {
            // While a custom amount is typed no preset looks chosen, not even an equal one: typing
            // 100 leaves the button for 100 unpressed.
            const isChosen = custom.trim() === "" && amount === preset;
            return (
              <Button
                key={amount}
                variant={isChosen ? "default" : "outline"}
                aria-pressed={isChosen}
                onClick={() => {
                  setPreset(amount);
                  // A custom amount left standing would outweigh the preset just chosen.
                  setCustom("");
                }}
              >
                {formatCount(amount)}
              </Button>
            );
          })}
        </div>
        <Input
          type="number"
          min={1}
          inputMode="numeric"
          aria-label="Custom amount"
          placeholder="Custom amount"
          value={custom}
          onChange={(event) => setCustom(event.target.value)}
        />
        {info && (
          <p className="text-sm text-muted">
            Min {formatCount(Math.ceil(info.minSendable / 1000))} · Max{" "}
            {formatCount(Math.floor(info.maxSendable / 1000))} sats
          </p>
        )}
      </fieldset>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-message`}>Message (optional)</Label>
        <Textarea
          id={`${id}-message`}
          rows={2}
          placeholder="Nice work!"
          value={message}
          onChange={(event) => setMessage(event.target.value)}
        />
      </div>
      <DialogFooter>
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" disabled={!isValid || !account}>
          Zap {formatCount(sats)} sats
        </Button>
      </DialogFooter>
    </form>
  );
}

interface InvoiceViewProps {
  invoice: ZapInvoice;
  /**
   * Shown between the QR code and the buttons. The invoice stays on offer, so another way to pay
   * can be tried at once.
   */
  error?: string;
  payment: ZapPayment;
}

function InvoiceView({ invoice, error, payment }: InvoiceViewProps) {
  // The link, the QR code and the copy button all hand out this same string, so whichever is used,
  // the same invoice gets paid.
  const { text } = invoice;
  // Followed rather than read once: as soon as a wallet is connected or removed, the button below
  // changes between paying and connecting.
  const wallet = use$(walletConnection);
  const copy = useCopyWithRecovery();
  // The browser extension is looked for at each render but not watched, so one that turns up later
  // gets its button only when something else renders this view again.
  return (
    <div className="flex flex-col items-center gap-3 text-center">
      <p>Pay {formatCount(satsOf(invoice))} sats to confirm your zap</p>
      <a href={`lightning:${text}`} title="Open in lightning wallet" className="rounded-md bg-white p-2">
        <QrCode value={text} size={224} />
      </a>
      {error && (
        <p role="alert" className="text-sm text-danger">
          {error}
        </p>
      )}
      <div className="flex w-full flex-col gap-2">
        {hasWebLnProvider() && (
          <Button onClick={() => payment.pay("webln")}>Pay with browser extension</Button>
        )}
        {wallet ? (
          <Button onClick={() => payment.pay("nwc")}>
            <Wallet aria-hidden />
            Pay with connected wallet
          </Button>
        ) : (
          <Button variant="outline" onClick={payment.connectWallet}>
            <Wallet aria-hidden />
            Connect a wallet (NWC)
          </Button>
        )}
        <Button variant="outline" onClick={() => copy(text, () => toast({ title: "Invoice copied" }))}>
          <Copy aria-hidden />
          Copy invoice
        </Button>
      </div>
      <p className="text-sm text-muted">
        Or scan with any lightning wallet — we'll detect the receipt automatically.
      </p>
    </div>
  );
}

/**
 * `onDone` is called after pairing, after a pasted URI was accepted and by the Back button, so it
 * means leaving this step and doesn't tell whether a wallet is connected.
 */
function WalletConnector({ onDone }: { onDone: () => void }) {
  const id = useId();
  const [text, setText] = useState("");
  const [error, setError] = useState("");
  // The second argument of `then` handles only a rejected connection. With a `catch` after it, an
  // error thrown by `onDone` would be shown as a bad connection string. Blanks around a pasted URI
  // are cut off first.
  const connect = () =>
    setNwcConnection(text.trim()).then(onDone, (failure: unknown) =>
      setError(messageOf(failure, "Invalid connection string")),
    );
  return (
    <div className="space-y-4">
      <Tabs defaultValue="scan">
        <TabsList>
          <TabsTrigger value="scan">Scan QR</TabsTrigger>
          <TabsTrigger value="paste">Paste URI</TabsTrigger>
        </TabsList>
        <TabsContent value="scan" className="pt-3">
          <WalletPairingPanel onPaired={onDone} appName="brambleport zap" qrSize={192} />
        </TabsContent>
        <TabsContent value="paste" className="space-y-3 pt-3">
          <Label htmlFor={id} className="font-normal text-muted">
            Paste a Nostr Wallet Connect URI from your wallet (e.g. Alby, Mutiny, ZBD, Coinos).
          </Label>
          <Textarea
            id={id}
            rows={3}
            className="font-mono"
            spellCheck={false}
            placeholder="nostr+walletconnect://..."
            aria-invalid={error !== ""}
            aria-describedby={`${id}-error`}
            value={text}
            onChange={(event) => {
              setText(event.target.value);
              // The message was about the text before this edit. Clearing it also takes the
              // invalid mark off the field.
              setError("");
            }}
          />
          <p id={`${id}-error`} role="status" className="text-sm text-danger empty:hidden">
            {error}
          </p>
          <Button disabled={text.trim() === ""} onClick={connect}>
            Connect
          </Button>
        </TabsContent>
      </Tabs>
      <div className="flex items-center justify-between gap-3">
        <Button variant="outline" onClick={onDone}>
          Back
        </Button>
        <p className="text-sm text-muted">Tip: save a wallet permanently in Settings → Lightning Wallet.</p>
      </div>
    </div>
  );
}
