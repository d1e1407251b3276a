/*
 * Turns whatever a wallet payment threw into one line for the visitor, with fixed words for some
 * known error codes.
 */
import { WalletBaseError } from "applesauce-wallet-connect/helpers/error";
import { messageOf } from "@/lib/error-message";

const MESSAGES: ReadonlyMap<string, string> = new Map([
  ["INSUFFICIENT_BALANCE", "Wallet has insufficient balance for this zap."],
  ["QUOTA_EXCEEDED", "Wallet quota exceeded. Try a smaller amount."],
  ["UNAUTHORIZED", "Wallet not authorized. Reconnect it in Settings."],
  ["RATE_LIMITED", "Rate limited — wait a moment."],
]);

/** Why a payment failed, in words that help. */
export function describeWalletError(error: unknown): string {
  if (error instanceof WalletBaseError) {
    const { code, message } = error;
    // With `||` an empty message falls through too: to fixed words for PAYMENT_FAILED, else to the
    // bare code.
    return (
      MESSAGES.get(code) ?? (message || (code === "PAYMENT_FAILED" ? "Payment failed. Try again." : code))
    );
  }
  return messageOf(error, "Payment failed.");
}
