import { commitIdsMatch } from "../objects/commit-ids";
import { type InfoRefs, PEELED } from "../wire/ref-advertisement";
import type { GitPoolState } from "./pool-state";
import type { KnownState } from "./repository-state-tracker";

/** What all servers have together; where they differ, the preferred one is right, then the later ones. */
function mergeInfoRefs({
  urls,
  winnerUrl,
}: Pick<GitPoolState, "urls" | "winnerUrl">): (InfoRefs & { refs: Map<string, string> }) | undefined {
  const others: InfoRefs[] = [];
  for (const { url, infoRefs } of urls.values()) if (infoRefs && url !== winnerUrl) others.push(infoRefs);
  const base = (winnerUrl && urls.get(winnerUrl)?.infoRefs) || others[0];
  if (!base) return undefined;
  const refs = new Map(base.refs);
  for (const other of others.reverse()) {
    for (const [name, id] of other.refs) if (!refs.has(name)) refs.set(name, id);
  }
  return { ...base, refs };
}

/**
 * The servers' refs as they are shown: with the commits, the refs and the HEAD of the chosen source. Until a
 * server has answered, what was signed: the device may hold all that a page needs.
 */
export function deriveEffectiveInfoRefs(
  state: Pick<GitPoolState, "urls" | "winnerUrl" | "effectiveRefs" | "viewSource">,
  signed: KnownState,
): InfoRefs | undefined {
  const merged =
    mergeInfoRefs(state) ?? (signed && { refs: new Map(), symrefs: new Map(), capabilities: [] });
  if (!merged) return undefined;
  const { refs } = merged;
  const signedCommits = new Map(signed?.refs.map(({ name, commitId }) => [name, commitId]));
  for (const [name, { commitId, source }] of state.effectiveRefs) {
    if (refs.get(name) === commitId) continue;
    const isAnnotatedTag = refs.has(name + PEELED);
    refs.set(isAnnotatedTag ? name + PEELED : name, commitId);
    const signedCommit = signedCommits.get(name);
    // The state may name the tag itself.
    if (isAnnotatedTag && source === "state" && signedCommit && !commitIdsMatch(signedCommit, commitId)) {
      refs.set(name, signedCommit);
    }
  }
  const symrefs = new Map(state.urls.get(state.viewSource)?.infoRefs?.symrefs ?? merged.symrefs);
  if (!state.urls.has(state.viewSource) && signed?.headRef) symrefs.set("HEAD", signed.headRef);
  return { ...merged, refs, symrefs };
}
