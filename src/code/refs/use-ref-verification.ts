import { useMemo } from "react";
import { useRepoContext } from "@/repo/repo-context";
import { effectiveSource } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import type { RefListItem } from "./ref-list";
import { fullRefName, type RefWithStatus, verifyRefs } from "./ref-verification";

export interface VerifiedRefs {
  /** Who supplies the commit that the page shows: "nostr", or a clone URL. */
  effectiveSource: string;
  refs: readonly RefWithStatus[];
  branches: readonly RefWithStatus[];
  tags: readonly RefWithStatus[];
  mismatchCount: number;
}

/** The refs of a git page, each checked against the signed state. */
export function useRefVerification(
  refs: readonly RefListItem[],
  { poolState, stateBehindGit }: Pick<GitPage, "poolState" | "stateBehindGit">,
  /** The ref that the page shows; the default branch when missing. */
  currentRef?: RefListItem,
): VerifiedRefs {
  const { repoState, repoRelayEose, relayStateMap } = useRepoContext();
  const { viewSource, effectiveRefs, winnerUrl, urls } = poolState;
  const verified = useMemo(() => {
    const shown = { viewSource, effectiveRefs, winnerUrl, urls };
    const list = verifyRefs(refs, { repoState, repoRelayEose, relayStateMap }, shown, stateBehindGit);
    return {
      refs: list,
      branches: list.filter(({ isBranch }) => isBranch),
      tags: list.filter(({ isTag }) => isTag),
      mismatchCount: list.filter(({ status }) => status === "mismatch").length,
    };
  }, [
    refs,
    repoState,
    repoRelayEose,
    relayStateMap,
    viewSource,
    effectiveRefs,
    winnerUrl,
    urls,
    stateBehindGit,
  ]);

  const mainRef = currentRef ?? refs.find(({ isDefault, isBranch }) => isDefault && isBranch);
  return { ...verified, effectiveSource: effectiveSource(poolState, mainRef && fullRefName(mainRef)) };
}
