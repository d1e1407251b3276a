import { isEvent } from "applesauce-core/helpers/event";
import {
  distinct,
  filter,
  map,
  merge,
  mergeMap,
  type Observable,
  pairwise,
  take,
  takeUntil,
  timer,
} from "rxjs";
import { sharedList } from "@/device/settings";
import { tagValue } from "@/events/tag-values";
import type { ZapInvoice } from "@/identity/wallet/lnurl-pay";
import { walletConnection } from "@/identity/wallet/wallet-connection";
import { enableWebLn } from "@/identity/wallet/web-ln";
import { isRecord } from "@/lib/is-record";
import { formatCount } from "@/lib/number-text";
import { toast } from "@/ui/feedback/toast-store";
import { describeWalletError } from "./wallet-error-message";
import { watchZapReceipt } from "./watch-zap-receipt";

// What a wallet was told to pay can't be called back, and people may take long to approve it. Until the wallet answers, a
// receipt comes or the invoice expires, it may still be paid: whoever opens the dialog again, be it in another window or
// after a reload, must not pay a second time. So the device remembers these payments.

type PaymentOutcome = "paid" | "expired" | { readonly refusal: string };

export interface WalletPayment extends ZapInvoice {
  readonly way: "webln" | "nwc";
  /** In milliseconds. */
  readonly askedAt: number;
  /** None as long as it may still be paid. */
  readonly outcome?: PaymentOutcome;
}

function readOutcome(value: unknown): PaymentOutcome | undefined {
  if (value === "paid" || value === "expired") return value;
  return isRecord(value) && typeof value.refusal === "string" ? { refusal: value.refusal } : undefined;
}

function readPayments(stored: string): WalletPayment[] {
  const list: unknown = JSON.parse(stored);
  if (!Array.isArray(list)) throw new Error("The stored value is no list of payments");
  return list.flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const { text, request, expiresAt, way, askedAt } = entry;
    if (typeof text !== "string" || !isEvent(request) || (way !== "webln" && way !== "nwc")) return [];
    if (typeof expiresAt !== "number" || typeof askedAt !== "number") return [];
    const service = typeof entry.service === "string" && { service: entry.service };
    const outcome = readOutcome(entry.outcome);
    return [{ text, request, expiresAt, way, askedAt, ...service, ...(outcome && { outcome }) }];
  });
}

/** Those that may still be paid, and how the latest others ended. */
const payments = sharedList<WalletPayment>("walletPayments", [], readPayments);

const keyOf = ({ request, askedAt }: WalletPayment) => `${request.id} ${askedAt}`;
const isFor = (eventId: string) => (payment: WalletPayment) => tagValue(payment.request, "e") === eventId;

/** What a wallet may still pay for the event. */
export function watchPendingPayment(eventId: string): Observable<WalletPayment | undefined> {
  return payments.pipe(map((all) => all.filter(isFor(eventId)).find(({ outcome }) => outcome === undefined)));
}

/** Each payment for the event that ends from now on, in whichever window it was begun. */
export function watchEndedPayments(eventId: string): Observable<WalletPayment> {
  return payments.pipe(
    pairwise(),
    mergeMap(([before, now]) => {
      const pending = new Set(before.filter(({ outcome }) => outcome === undefined).map(keyOf));
      return now.filter((payment) => payment.outcome !== undefined && pending.has(keyOf(payment)));
    }),
    filter(isFor(eventId)),
  );
}

export const satsOf = ({ request }: ZapInvoice) => Number(tagValue(request, "amount")) / 1000;

export function tellPaid(invoice: ZapInvoice): void {
  toast({ title: "Zap sent!", description: `${formatCount(satsOf(invoice))} sats delivered.` });
}

export const NEVER_ANSWERED =
  "Your wallet never answered, and the invoice has expired. Look into your wallet before you zap again.";

/** Wallet and receipt may both tell: once is enough. */
function settle(payment: WalletPayment, outcome: PaymentOutcome): void {
  const key = keyOf(payment);
  if (!payments.value.some((each) => keyOf(each) === key && each.outcome === undefined)) return;
  payments.next(payments.value.map((each) => (keyOf(each) === key ? { ...each, outcome } : each)));
  if (outcome === "paid") tellPaid(payment);
  else if (outcome === "expired")
    toast({ title: "Was it paid?", description: NEVER_ANSWERED, duration: Number.POSITIVE_INFINITY });
  else
    toast({
      title: payment.way === "webln" ? "WebLN payment failed" : "Wallet payment failed",
      description: outcome.refusal,
      variant: "destructive",
    });
}

/** After a reload, relays need a moment to tell of a receipt. */
const SHORTEST_WAIT_MS = 5000;
const msUntil = (time: number) => Math.max(time - Date.now(), SHORTEST_WAIT_MS);

function listen(payment: WalletPayment): Observable<() => void> {
  const key = keyOf(payment);
  const hasEnded = payments.pipe(
    filter((all) => !all.some((each) => keyOf(each) === key && each.outcome === undefined)),
  );
  return merge(
    watchZapReceipt(payment).pipe(map(() => () => settle(payment, "paid"))),
    timer(msUntil(payment.expiresAt)).pipe(map(() => () => settle(payment, "expired"))),
  ).pipe(take(1), takeUntil(hasEnded));
}

payments
  .pipe(
    mergeMap((all) => all.filter(({ outcome }) => outcome === undefined)),
    distinct(keyOf),
    mergeMap(listen),
  )
  .subscribe((tellEnd) => tellEnd());

/** Tells a wallet to pay. How it ends comes through `watchEndedPayments`. */
export async function payWith(way: WalletPayment["way"], invoice: ZapInvoice): Promise<void> {
  const { text, request, service, expiresAt } = invoice;
  const payment = { text, request, expiresAt, way, askedAt: Date.now(), ...(service && { service }) };
  payments.next([payment, ...payments.value.filter(({ outcome }) => outcome === undefined)]);
  try {
    if (way === "webln") await (await enableWebLn()).sendPayment(text);
    else await payWithWallet(payment);
    settle(payment, "paid");
  } catch (error) {
    settle(payment, { refusal: describeWalletError(error) });
  }
}

async function payWithWallet({ text, expiresAt }: ZapInvoice): Promise<void> {
  const wallet = walletConnection.value;
  if (!wallet) throw new Error("No wallet is connected.");
  await wallet.pay(text, 2 * msUntil(expiresAt)); // by then the payment has ended as expired
}
