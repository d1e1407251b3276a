export type TransientSubkind = "connection-timeout" | "connection-error" | "publish-timeout" | "rate-limit";

/** What a relay's refusal means for trying again. */
export type PublishFailureClass =
  | { kind: "permanent"; reason: string }
  | { kind: "transient"; subkind: TransientSubkind }
  | { kind: "duplicate" }
  /** The relay has a later version, so that this one is needed no more. */
  | { kind: "outdated" }
  | { kind: "unknown" };

// In both tables the first match wins.
const PERMANENT_REJECTION_PATTERNS: readonly [RegExp, string][] = [
  [/\bpay\b|paid|subscription|member/i, "paid relay"],
  [/proof.of.work|pow/i, "proof of work required"],
  [/white.?list|allowlist/i, "not on whitelist"],
  [/black.?list|banned|blocked/i, "blocked"],
  [/restricted/i, "restricted relay"],
  [/not allowed/i, "not allowed"],
  [/invite.only/i, "invite only"],
];

const TRANSIENT_FAILURE_PATTERNS: readonly [RegExp, TransientSubkind][] = [
  [
    /ERR_ADDRESS_UNREACHABLE|ERR_NAME_NOT_RESOLVED|ERR_CONNECTION_REFUSED|ERR_INTERNET_DISCONNECTED|ERR_NETWORK_CHANGED|ECONNREFUSED|ENOTFOUND|ENETUNREACH|EHOSTUNREACH/i,
    "connection-timeout",
  ],
  [/websocket|connect|refused|network|socket/i, "connection-error"],
  [/timed?\s*out/i, "publish-timeout"],
  [/rate.?limit|too many|slow.?down|try.?again/i, "rate-limit"],
];

export function classifyPublishFailure(message: string): PublishFailureClass {
  const matches = ([pattern]: readonly [RegExp, string]) => pattern.test(message);
  const permanent = PERMANENT_REJECTION_PATTERNS.find(matches);
  if (permanent) return { kind: "permanent", reason: permanent[1] };
  const transient = TRANSIENT_FAILURE_PATTERNS.find(matches);
  if (transient) return { kind: "transient", subkind: transient[1] };
  if (/duplicate/i.test(message)) return { kind: "duplicate" };
  return /^replaced:|newer event/i.test(message) ? { kind: "outdated" } : { kind: "unknown" };
}
