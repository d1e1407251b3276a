import type { GitPoolState, ViewSource } from "@/git/pool/pool-state";

/**
 * What the git pages show: the refs as verified against the signed state ("default"), the signed ones ("nostr"), or
 * those of one server, named by its clone URL.
 */
export type ExplorerSource = "default" | "nostr" | (string & {});

/** What the address asks for, if anything. A server that the repository no longer names can't be shown. */
export function requestedSource(
  parameter: string | null,
  cloneUrls: readonly string[],
): ExplorerSource | undefined {
  if (!parameter) return undefined;
  return parameter === "nostr" || cloneUrls.includes(parameter) ? parameter : "default";
}

export function sourceOfView(viewSource: ViewSource): ExplorerSource {
  return viewSource === "authoritative" ? "default" : viewSource;
}

/** For links to the repository's other git pages, which keep what was chosen. */
export function sourceQuery(source: ExplorerSource): string {
  return source === "default" ? "" : `?source=${encodeURIComponent(source)}`;
}

/** Who supplied the commit that a ref shows: "nostr", or a clone URL. */
export function effectiveSource(
  { viewSource, effectiveRefs, winnerUrl }: Pick<GitPoolState, "viewSource" | "effectiveRefs" | "winnerUrl">,
  fullRefName: string | undefined,
): string {
  if (viewSource !== "authoritative") return viewSource;
  const ref = fullRefName === undefined ? undefined : effectiveRefs.get(fullRefName);
  return ref?.source === "git" ? (ref.sourceUrl ?? winnerUrl ?? "nostr") : "nostr";
}
