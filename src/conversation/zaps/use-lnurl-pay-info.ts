/*
 * Fetches the payment details of a lightning address and reports them as info, error and a way to
 * retry. Each question is an object of its own, and an answer counts only while the question it
 * belongs to is still the current one.
 */
import { useCallback, useEffect, useState } from "react";
import { fetchLnurlPayInfo, type LnurlPayInfo } from "@/identity/wallet/lnurl-pay";
import { messageOf } from "@/lib/error-message";
import { type RecoveryState, useAutoRetry } from "@/ui/feedback/use-auto-retry";

export interface PayInfoState {
  readonly info: LnurlPayInfo | undefined;
  readonly error: string | undefined;
  readonly recovery: RecoveryState;
}

type Answer = { readonly info: LnurlPayInfo } | { readonly error: string };

/** How somebody can be paid at this address. Another address is another question. */
export function useLnurlPayInfo(address: string): PayInfoState {
  const [request, setRequest] = useState({ address });
  // Set during render, so React renders again before showing the old address's result; the
  // condition keeps this from looping.
  if (request.address !== address) setRequest({ address });
  const [answered, setAnswered] = useState<{ request: object; answer: Answer }>();
  useEffect(() => {
    const controller = new AbortController();
    const settle = (answer: Answer) => {
      if (!controller.signal.aborted) setAnswered({ request, answer });
    };
    fetchLnurlPayInfo(request.address, controller.signal).then(
      (info) => settle({ info }),
      (error: unknown) => settle({ error: messageOf(error, "Failed to load lightning address") }),
    );
    return () => controller.abort();
  }, [request]);
  // Compared by identity, so a retry for the same address also discards the earlier answer and
  // counts as busy until the new one arrives.
  const answer = answered?.request === request ? answered.answer : undefined;
  const info = answer && "info" in answer ? answer.info : undefined;
  const failure = answer && "error" in answer ? answer.error : undefined;
  const recovery = useAutoRetry({
    resourceKey: address,
    failed: failure !== undefined,
    busy: answer === undefined,
    onRetry: useCallback(() => setRequest({ address }), [address]),
    policy: { mode: "manual" },
  });
  // Here `info` stays set beside the error, and `recovery` doesn't see a failure.
  const error =
    info && !info.allowsNostr ? "This recipient's lightning address does not support Nostr zaps." : failure;
  return { info, error, recovery };
}
