/*
 * Drives a zap through its steps, from choosing an amount to being paid. `request` has a zap
 * request signed, trades it for an invoice and keeps that in the state; `pay` hands the invoice to
 * the wallet payments. While one of those is pending for this target, it covers the local state as
 * the step "paying". Its end comes back through a subscription: paid closes the dialog, a refusal
 * brings the invoice back with its reason, and anything else becomes an error.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { extraRelaysSetting } from "@/device/settings";
import { ZapRequestFactory } from "@/events/discussion/zap-events";
import { getEventRelayHint } from "@/events/relay-hints";
import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { fetchZapInvoice, type LnurlPayInfo, type ZapInvoice } from "@/identity/wallet/lnurl-pay";
import { throwIfAborted } from "@/lib/abort-signals";
import { messageOf } from "@/lib/error-message";
import { outboxRelaysOf } from "@/nostr/loaders/find-mailboxes";
import { resolveRelayGroup } from "@/nostr/outbox/resolve-relay-group";
import { useRepoRelays } from "@/repo/repo-context";
import {
  NEVER_ANSWERED,
  payWith,
  tellPaid,
  type WalletPayment,
  watchEndedPayments,
  watchPendingPayment,
} from "./wallet-payments";
import { watchZapReceipt } from "./watch-zap-receipt";
import { chooseZapRelays } from "./zap-relays";

type ZapStep =
  | { readonly step: "select-amount" | "fetching-invoice" }
  | { readonly step: "error"; readonly error: string }
  | {
      /**
       * Both steps carry the invoice, so going to connect a wallet and back doesn't need a new
       * one.
       */
      readonly step: "awaiting-payment" | "connect-nwc";
      readonly invoice: ZapInvoice;
      /** Why the last attempt to pay it failed. */
      readonly error?: string;
    }
  | { readonly step: "paying"; readonly payment: WalletPayment };

export interface ZapPayment {
  readonly state: ZapStep;
  readonly request: (
    account: SignerAccount,
    info: LnurlPayInfo,
    sats: number,
    message: string,
  ) => Promise<void>;
  readonly pay: (way: WalletPayment["way"]) => void;
  readonly connectWallet: () => void;
  readonly backToInvoice: () => void;
  readonly startAgain: () => void;
}

const START: ZapStep = { step: "select-amount" };

/**
 * The way of a zap from an amount to a receipt. A payment that was begun goes on without the dialog, and is found again
 * when it is next opened; all else ends with it. `onDone` closes it.
 */
export function useZapPayment(target: NostrEvent, onDone: () => void): ZapPayment {
  const repository = useRepoRelays();
  const [state, setState] = useState<ZapStep>(START);
  const pending = use$(() => watchPendingPayment(target.id), [target.id]);
  // Belongs to the latest `request` alone. Aborting it on unmount stops the fetching of an
  // invoice, not a pending payment.
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);

  // Lets the subscriptions call the latest `onDone` without starting anew whenever the parent
  // passes another function.
  const close = useEffectEvent(onDone);
  useEffect(() => {
    const ends = watchEndedPayments(target.id).subscribe(({ outcome, ...invoice }) => {
      if (outcome === "paid") close();
      else if (typeof outcome === "object")
        setState({ step: "awaiting-payment", invoice, error: outcome.refusal });
      else setState({ step: "error", error: NEVER_ANSWERED });
    });
    return () => ends.unsubscribe();
  }, [target.id]);

  // Undefined while a payment is pending, which ends the watch for a receipt below and turns `pay`
  // into a no-op, so the same invoice isn't sent off twice from here.
  const shown = !pending && "invoice" in state ? state.invoice : undefined;
  useEffect(() => {
    if (!shown) return;
    const receipt = watchZapReceipt(shown).subscribe(() => {
      tellPaid(shown);
      close();
    });
    return () => receipt.unsubscribe();
  }, [shown]);

  const request: ZapPayment["request"] = async (account, info, sats, message) => {
    running.current?.abort();
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    setState({ step: "fetching-invoice" });
    try {
      const relays = chooseZapRelays({
        recipientInboxes: await resolveRelayGroup(`inbox:${target.pubkey}`),
        senderOutboxes: outboxRelaysOf(account.pubkey),
        repository,
        fallback: extraRelaysSetting.value,
      });
      // 21 sats become 21000 millisats; the signed request and the invoice must be for the same
      // amount.
      const millisats = sats * 1000;
      const relayHint = getEventRelayHint(target.id);
      const about = { message: message.trim(), ...(relayHint && { relayHint }) };
      const template = await ZapRequestFactory.event(target, millisats, relays, about);
      const zapRequest = await account.signer.signEvent(template);
      // Signing is given no signal, so an abort during it shows up here, before an invoice is
      // asked for.
      throwIfAborted(signal);
      const invoice = await fetchZapInvoice(info, zapRequest, millisats, signal);
      throwIfAborted(signal);
      setState({ step: "awaiting-payment", invoice });
    } catch (error) {
      // Whoever aborted has moved on, to a newer request or away from the dialog, so this one must
      // not overwrite the state.
      if (signal.aborted) return;
      setState({ step: "error", error: messageOf(error, "Could not fetch invoice.") });
    }
  };

  // Copies the step and invoice but not the error, so an earlier refusal disappears. A state
  // without an invoice is left as it is.
  const show = (step: "connect-nwc" | "awaiting-payment") =>
    setState((current) => ("invoice" in current ? { step, invoice: current.invoice } : current));
  return {
    state: pending ? { step: "paying", payment: pending } : state,
    request,
    pay: (way) => void (shown && payWith(way, shown)),
    connectWallet: () => show("connect-nwc"),
    backToInvoice: () => show("awaiting-payment"),
    startAgain: () => setState(START),
  };
}
