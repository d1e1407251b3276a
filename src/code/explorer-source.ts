import type { ExplorerSource, GitPoolState } from "@/git/pool/pool-state";
import type { RefName } from "@/lib/ref-name";
import { urlHostname } from "@/lib/url-text";
import { serverAddress } from "./servers/server-labels";

/** What the address asks for, if anything. A server that the repository no longer names can't be shown. */
export function requestedSource(
  parameter: string | null,
  cloneUrls: readonly string[],
): ExplorerSource | undefined {
  if (!parameter) return undefined;
  return parameter === "nostr" || cloneUrls.includes(parameter) ? parameter : "default";
}

/** Whether somebody chose a single server. */
export function isManualSource(source: ExplorerSource): boolean {
  return source !== "default" && source !== "nostr";
}

/** For links to the repository's other git pages, which keep what was chosen. */
export function sourceQuery(source: ExplorerSource): string {
  return source === "default" ? "" : `?source=${encodeURIComponent(source)}`;
}

/** Who supplied the commit that a ref shows: "nostr", or a clone URL. */
export function effectiveSource(
  { viewSource, effectiveRefs, winnerUrl }: Pick<GitPoolState, "viewSource" | "effectiveRefs" | "winnerUrl">,
  refName: RefName | undefined,
): string {
  if (viewSource !== "default") return viewSource;
  const ref = refName && effectiveRefs.get(refName);
  return ref?.source === "git" ? (ref.sourceUrl ?? winnerUrl ?? "nostr") : "nostr";
}

/** What to call the source whose commits are shown. */
export function sourceLabel(selected: ExplorerSource, effective: string): string {
  if (effective === "nostr") return "nostr";
  return selected === "default" ? `default (${urlHostname(effective)})` : serverAddress(effective);
}
