export type TransientSubkind = "connection-timeout" | "connection-error" | "publish-timeout" | "rate-limit";

/** What a relay's refusal means for trying again. */
type PublishFailureClass =
  | { kind: "permanent"; reason: string }
  | { kind: "transient"; subkind: TransientSubkind }
  /** The relay has the event from earlier. */
  | { kind: "duplicate" }
  /** The relay has a later version, so that this one is needed no more. */
  | { kind: "outdated" }
  | { kind: "unknown" };

/** These words of the protocol, with which relays begin a refusal, leave nothing to guess from what follows them. */
const PREFIXES: readonly [RegExp, PublishFailureClass][] = [
  [/^duplicate:/i, { kind: "duplicate" }],
  [/^replaced:/i, { kind: "outdated" }],
  [/^rate-limited:/i, { kind: "transient", subkind: "rate-limit" }],
  [/^auth-required:/i, { kind: "unknown" }],
];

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

const DUPLICATE_PATTERN = /duplicate|already have|already exists|already stored|event already/i;

export function classifyPublishFailure(message: string): PublishFailureClass {
  const matches = ([pattern]: readonly [RegExp, unknown]) => pattern.test(message);
  const named = PREFIXES.find(matches);
  if (named) return named[1];
  const permanent = PERMANENT_REJECTION_PATTERNS.find(matches);
  if (permanent) return { kind: "permanent", reason: permanent[1] };
  const transient = TRANSIENT_FAILURE_PATTERNS.find(matches);
  if (transient) return { kind: "transient", subkind: transient[1] };
  if (/newer (event|version)/i.test(message)) return { kind: "outdated" };
  return DUPLICATE_PATTERN.test(message) ? { kind: "duplicate" } : { kind: "unknown" };
}

/** Whether the relay has this very event now, be it from earlier. */
export function isAcceptedRelayResponse({ ok, message = "" }: { ok: boolean; message?: string }): boolean {
  return ok || classifyPublishFailure(message).kind === "duplicate";
}
