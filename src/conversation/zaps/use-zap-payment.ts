import type { NostrEvent } from "applesauce-core/helpers/event";
import { useCallback, useEffect, useRef, useState } from "react";
import type { Subscription } from "rxjs";
import { extraRelaysSetting } from "@/device/settings";
import { ZapRequestFactory } from "@/events/discussion/zap-events";
import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { fetchZapInvoice, type LnurlPayInfo } from "@/identity/wallet/lnurl-pay";
import { walletConnection } from "@/identity/wallet/wallet-connection";
import { enableWebLn } from "@/identity/wallet/web-ln";
import { raceWithAbort, throwIfAborted } from "@/lib/abort-signals";
import { messageOf } from "@/lib/error-message";
import { formatCount } from "@/lib/number-text";
import { outboxRelaysOf, waitForMailboxes } from "@/nostr/loaders/find-mailboxes";
import { useRepoRelays } from "@/repo/repo-context";
import { toast } from "@/ui/feedback/toast-store";
import { describeWalletError } from "./wallet-error-message";
import { watchZapReceipt } from "./watch-zap-receipt";
import { chooseZapRelays } from "./zap-relays";

interface Invoice {
  readonly text: string;
  readonly sats: number;
}

export type ZapStep =
  | { readonly step: "select-amount" | "fetching-invoice" }
  | { readonly step: "error"; readonly error: string }
  | {
      readonly step: "awaiting-payment" | "paying-webln" | "paying-nwc" | "connect-nwc";
      readonly invoice: Invoice;
      /** Why the last attempt to pay it failed. */
      readonly error?: string;
    };

export interface ZapPayment {
  readonly state: ZapStep;
  readonly request: (
    account: SignerAccount,
    info: LnurlPayInfo,
    sats: number,
    message: string,
  ) => Promise<void>;
  readonly pay: (way: "webln" | "nwc") => Promise<void>;
  readonly connectWallet: () => void;
  readonly backToInvoice: () => void;
  readonly startAgain: () => void;
}

const START: ZapStep = { step: "select-amount" };

/** The way of a zap from an amount to a receipt. What is under way ends with the dialog; `onDone` closes it. */
export function useZapPayment(target: NostrEvent, onDone: () => void): ZapPayment {
  const repository = useRepoRelays();
  const [state, setState] = useState<ZapStep>(START);
  const running = useRef<AbortController>(undefined);
  const receipts = useRef<Subscription>(undefined);
  const isPaid = useRef(false);
  const stop = useCallback(() => {
    running.current?.abort();
    receipts.current?.unsubscribe();
  }, []);
  useEffect(() => stop, [stop]);

  /** Wallet and receipt may both tell: once is enough. */
  const finish = (sats: number) => {
    if (isPaid.current) return;
    isPaid.current = true;
    receipts.current?.unsubscribe();
    toast({ title: "Zap sent!", description: `${formatCount(sats)} sats delivered.` });
    if (!running.current?.signal.aborted) onDone();
  };

  const request: ZapPayment["request"] = async (account, info, sats, message) => {
    stop();
    isPaid.current = false;
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    setState({ step: "fetching-invoice" });
    try {
      const mailboxes = await waitForMailboxes(target.pubkey);
      const relays = chooseZapRelays({
        recipientInboxes: mailboxes?.inboxes ?? [],
        senderOutboxes: outboxRelaysOf(account.pubkey),
        repository,
        fallback: extraRelaysSetting.value,
      });
      const millisats = sats * 1000;
      const template = await ZapRequestFactory.event(target, millisats, relays, { message: message.trim() });
      const zapRequest = await account.signer.signEvent(template);
      throwIfAborted(signal);
      const text = await fetchZapInvoice(info.callback, zapRequest, millisats, signal);
      throwIfAborted(signal);
      setState({ step: "awaiting-payment", invoice: { text, sats } });
      receipts.current = watchZapReceipt(zapRequest, target, relays, info.nostrPubkey).subscribe({
        next: () => finish(sats),
        error: (error: unknown) => console.warn("Zap receipt subscription error:", error),
      });
    } catch (error) {
      if (signal.aborted) return;
      setState({
        step: "error",
        error: messageOf(error, "Could not fetch invoice."),
      });
    }
  };

  // A payment that was begun can't be recalled: how it ended is told even when the dialog is gone.
  const pay: ZapPayment["pay"] = async (way) => {
    if (!("invoice" in state)) return;
    const { invoice } = state;
    const closed = running.current?.signal;
    setState({ step: way === "webln" ? "paying-webln" : "paying-nwc", invoice });
    try {
      await (way === "webln" ? payWithExtension(invoice.text) : payWithWallet(invoice.text, closed));
      finish(invoice.sats);
    } catch (failure) {
      if (isPaid.current || failure === closed?.reason) return;
      const error = describeWalletError(failure);
      setState({ step: "awaiting-payment", invoice, error });
      const title = way === "webln" ? "WebLN payment failed" : "Wallet payment failed";
      toast({ title, description: error, variant: "destructive" });
    }
  };
  const show = (step: "connect-nwc" | "awaiting-payment") =>
    setState((current) => ("invoice" in current ? { step, invoice: current.invoice } : current));
  return {
    state,
    request,
    pay,
    connectWallet: () => show("connect-nwc"),
    backToInvoice: () => show("awaiting-payment"),
    startAgain: () => setState(START),
  };
}

async function payWithExtension(invoice: string): Promise<void> {
  const provider = await enableWebLn();
  await provider.sendPayment(invoice);
}

async function payWithWallet(invoice: string, closed: AbortSignal | undefined): Promise<void> {
  const wallet = walletConnection.value;
  if (!wallet) throw new Error("No wallet is connected.");
  if (!wallet.service) await raceWithAbort(wallet.waitForService(closed), closed);
  throwIfAborted(closed);
  await wallet.payInvoice(invoice);
}
