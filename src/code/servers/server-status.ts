import { type CloneUrlState, commitOn, hasFailed, type ServerRefStatus } from "@/git/pool/clone-url-tracker";
import type { GitPoolState } from "@/git/pool/pool-state";
import type { RefName } from "@/lib/ref-name";

type ServerTone = "success" | "warning" | "error" | "connected" | "loading";

const TONES: Partial<Record<ServerRefStatus, ServerTone>> = {
  match: "success",
  behind: "warning",
  error: "error",
  connected: "connected",
};

function serverStatusTone(status: ServerRefStatus): ServerTone {
  return TONES[status] ?? "loading";
}

export const SERVER_TONE_FILLS: Readonly<Record<ServerTone, string>> = {
  success: "fill-open",
  warning: "fill-warning",
  error: "fill-muted/50",
  connected: "fill-muted/30",
  loading: "fill-muted/50",
};

export type ProvenRefs = Pick<GitPoolState, "authoritativeRefs" | "authoritativeHead">;

/**
 * Whether a server's commit is proven to follow what was signed for the ref. What differs otherwise may be anybody's,
 * whatever its date.
 */
export function isProvenAhead(
  { authoritativeRefs }: Pick<ProvenRefs, "authoritativeRefs">,
  refName: RefName,
  commitId: string | undefined,
): boolean {
  if (commitId === undefined) return false;
  return authoritativeRefs.get(refName)?.ahead?.includes(commitId) ?? false;
}

/** How a server stands on all its refs together. */
export function overallServerStatus(state: CloneUrlState | undefined): ServerRefStatus {
  if (hasFailed(state)) return "error";
  if (!state?.infoRefs) return "unknown";
  const verdicts = new Set(state.refStatus.values());
  if (verdicts.has("behind")) return "behind";
  return verdicts.has("match") && !verdicts.has("unknown") ? "match" : "connected";
}

/** How one server stands on the ref that is shown; where none is, on all of its refs together. */
export interface ServerRefReport {
  url: string;
  status: ServerRefStatus;
  serverCommit?: string | undefined;
  usesProxy: boolean;
  errorKind?: CloneUrlState["lastErrorKind"];
  /** The server told its refs, and no default branch among them. */
  missingHead?: boolean;
  /** The server told its refs, and the shown one isn't among them. */
  missingRef?: boolean;
}

export function buildServerRefStatuses(
  refName: RefName | undefined,
  urls: ReadonlyMap<string, CloneUrlState>,
  cloneUrls: readonly string[],
): ServerRefReport[] {
  return cloneUrls.map((url) => {
    const state = urls.get(url);
    const usesProxy = state?.usesProxy ?? false;
    if (!state || state.status === "untested") return { url, usesProxy, status: "unknown" };
    if (hasFailed(state)) return { url, usesProxy, status: "error", errorKind: state.lastErrorKind };
    const missingHead = state.infoRefs !== undefined && state.headRef === undefined;
    if (!refName) return { url, usesProxy, status: overallServerStatus(state), missingHead };
    return {
      url,
      usesProxy,
      status: state.refStatus.get(refName) ?? "connected",
      serverCommit: commitOn(state, refName),
      missingHead,
      missingRef: state.infoRefs !== undefined && !state.infoRefs.refs.has(refName),
    };
  });
}

const TONE_ORDER: readonly ServerTone[] = ["success", "warning", "connected", "error", "loading"];
const HEALTH_LIGHTS = 3;

/** The three lights that stand for any number of servers: what needs attention is kept longest. */
export function healthTones(statuses: readonly ServerRefStatus[]): ServerTone[] {
  const tones = statuses.map(serverStatusTone).sort((a, b) => TONE_ORDER.indexOf(a) - TONE_ORDER.indexOf(b));
  const isRepeated = (tone: ServerTone) => tones.indexOf(tone) !== tones.lastIndexOf(tone);
  while (tones.length > HEALTH_LIGHTS) {
    const spare = isRepeated("error") ? "error" : isRepeated("warning") ? "warning" : "success";
    const position = tones.lastIndexOf(spare);
    tones.splice(position < 0 ? -1 : position, 1);
  }
  return tones;
}
