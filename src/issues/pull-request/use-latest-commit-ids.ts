import { useMemo } from "react";
import { tagValue } from "@/events/tag-values";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import type { PrCode } from "./use-pr-code";
import { usePrCommits } from "./use-pr-commits";

/**
 * The commits that the newest version has, and what it stands on. Where some have landed already, it begins above them,
 * but still has them. Undefined until they are known, and for a pull request that has only one version.
 */
export function useLatestCommitIds(
  { event, itemType, revisions, timelineNodes }: PrItem,
  { newest: { range }, commits }: PrCode,
): ReadonlySet<string> | undefined {
  const { pool } = useRepoContext().git;
  const hasUpdates = itemType === "pr" && revisions.length > 0;
  const firstBase = tagValue(event, "merge-base");
  const wasMerged = timelineNodes.some(
    (node) => node.type === "status" && node.authorised && node.status === "resolved",
  );
  const isWider = hasUpdates && wasMerged && firstBase !== undefined;
  const wider = usePrCommits(pool, isWider && range ? { ...range, bases: [firstBase] } : undefined);
  const { state } = isWider && wider.state.status !== "failed" ? wider : commits;
  const latest = hasUpdates && state.status === "read" ? state.value : undefined;
  const bases = range?.bases;
  return useMemo(
    () => latest && new Set([...(bases ?? []), ...latest.map(({ hash }) => hash)]),
    [latest, bases],
  );
}
