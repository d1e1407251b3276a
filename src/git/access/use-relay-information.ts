/*
 * Asks a server for its information document whenever the request object in state is replaced, and
 * reports loading, the document or an error together with the state of automatic retries. A new
 * domain and a retry both work by setting a new request; the effect then aborts the former one and
 * asks again.
 */
import { useCallback, useEffect, useState } from "react";
import { anyAbortSignal } from "@/lib/abort-signals";
import { messageOf } from "@/lib/error-message";
import { type RecoveryState, type RetryPolicy, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { fetchRelayInformation, type RelayInformation } from "./grasp-server-information";

const INFORMATION_WAIT_MS = 8000;
const AUTOMATIC: RetryPolicy = { mode: "read", requiresSigning: false, context: "connection" };

type Answer = { status: "found"; document: RelayInformation } | { status: "error"; message: string };

export type RelayInformationState = ({ status: "loading" } | Answer) & { recovery: RecoveryState };

/** What the relay or git service at this domain says about itself. */
export function useRelayInformation(domain: string | undefined): RelayInformationState | undefined {
  // An object instead of the bare domain, because a retry for the same domain must still count as
  // a change.
  const [request, setRequest] = useState({ domain });
  if (request.domain !== domain) setRequest({ domain });
  const [answered, setAnswered] = useState<{ request: typeof request; answer: Answer }>();

  useEffect(() => {
    if (request.domain === undefined) return;
    const left = new AbortController();
    void ask(request.domain, left.signal).then((answer) => {
      if (!left.signal.aborted) setAnswered({ request, answer });
    });
    return () => left.abort();
  }, [request]);

  // Compared by identity, so an error from an earlier try reads as loading once the retry has
  // begun.
  const answer = answered?.request === request ? answered.answer : undefined;
  const recovery = useAutoRetry({
    resourceKey: domain,
    failed: answer?.status === "error",
    busy: answer === undefined && domain !== undefined,
    onRetry: useCallback(() => setRequest({ domain }), [domain]),
    policy: AUTOMATIC,
  });
  return domain === undefined ? undefined : { ...(answer ?? { status: "loading" }), recovery };
}

/**
 * Failures become an answer and not a rejection, which is why the effect can do without a catch.
 */
async function ask(domain: string, left: AbortSignal): Promise<Answer> {
  const limit = AbortSignal.timeout(INFORMATION_WAIT_MS);
  try {
    return { status: "found", document: await fetchRelayInformation(domain, anyAbortSignal([left, limit])) };
  } catch (error) {
    // Leaving and the time limit abort through one combined signal; this flag tells a timeout from
    // other failures.
    if (limit.aborted) return { status: "error", message: "Server did not respond" };
    return { status: "error", message: messageOf(error, "Request failed") };
  }
}
