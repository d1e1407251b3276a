/*
 * Turns search text into the state of a Namecoin look-up. The text is classified on each render,
 * an effect asks the resolver, and the answer is kept with the text it belongs to, so that a
 * render can tell a current answer from a stale one. When the resolver is unavailable, the retry
 * hook gets a callback that bumps a counter, and the counter runs the effect again.
 */
import { useEffect, useReducer, useState } from "react";
import { type RecoveryState, type RetryPolicy, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { isNamecoinIdentifier, type NamecoinLookupResult } from "./namecoin-identifier";
import { resolveNamecoinLazily } from "./namecoin-look-up";

export interface NamecoinQueryState {
  isNamecoinQuery: boolean;
  status: "idle" | "resolving" | NamecoinLookupResult["status"];
  pubkey?: string;
  relays?: string[];
  recovery: RecoveryState;
}

const RETRY_POLICY: RetryPolicy = { mode: "read", requiresSigning: false, context: "connection" };

/** Looks up the text of a search while it is a Namecoin name. */
export function useNamecoinQuery(text: string): NamecoinQueryState {
  const isNamecoinQuery = isNamecoinIdentifier(text);
  const [answer, setAnswer] = useState<{ text: string; result: NamecoinLookupResult }>();
  const [attempt, retry] = useReducer((attempts: number) => attempts + 1, 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew
  useEffect(() => {
    setAnswer(undefined);
    if (!isNamecoinQuery) return;
    let wanted = true;
    void resolveNamecoinLazily(text).then((result) => {
      if (wanted) setAnswer({ text, result });
    });
    return () => {
      wanted = false;
    };
  }, [text, isNamecoinQuery, attempt]);

  // The effect clears the old answer only after the first render with a new text. Comparing the
  // texts makes that render "resolving" instead of showing the former name's key.
  const result = answer?.text === text ? answer.result : undefined;
  const status = isNamecoinQuery ? (result?.status ?? "resolving") : "idle";
  const recovery = useAutoRetry({
    resourceKey: text,
    failed: status === "unavailable",
    busy: status === "resolving",
    onRetry: retry,
    policy: RETRY_POLICY,
  });
  return { isNamecoinQuery, status, ...(result?.status === "resolved" ? result.result : {}), recovery };
}
