import { useMemo, useState } from "react";
import type { GitPoolState } from "@/git/pool/pool-state";
import { useRepoState } from "@/repo/repo-context";
import { effectiveSource } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import { fullRefName, type RefListItem } from "./ref-list";
import { type RefWithStatus, type ServerRefs, verifyRefs } from "./ref-verification";

export interface VerifiedRefs {
  /** Who supplies the commit that the page shows: "nostr", or a clone URL. */
  effectiveSource: string;
  refs: readonly RefWithStatus[];
  branches: readonly RefWithStatus[];
  tags: readonly RefWithStatus[];
  mismatchCount: number;
  /** By clone URL. */
  servers: ReadonlyMap<string, ServerRefs>;
}

/**
 * What the servers tell of their refs: the same object until one tells something else. Each commit that a row reads
 * changes the servers' times, and would have every ref verified and drawn anew.
 */
function useServerRefs({ urls }: Pick<GitPoolState, "urls">): VerifiedRefs["servers"] {
  const [known, setKnown] = useState<VerifiedRefs["servers"]>(urls);
  const isKnown =
    known.size === urls.size &&
    [...urls].every(([url, { infoRefs, refStatus }]) => {
      const server = known.get(url);
      return server && server.infoRefs === infoRefs && server.refStatus === refStatus;
    });
  if (isKnown) return known;
  setKnown(urls);
  return urls;
}

/** The refs of a git page, each checked against the signed state. */
export function useRefVerification(
  refs: readonly RefListItem[],
  { poolState }: Pick<GitPage, "poolState">,
  /** The ref that the page shows; the default branch when missing. */
  currentRef?: RefListItem,
): VerifiedRefs {
  const { repoState, repoRelayEose, relayStateMap } = useRepoState();
  const { viewSource, effectiveRefs, winnerUrl } = poolState;
  const servers = useServerRefs(poolState);
  const verified = useMemo(() => {
    const shown = { viewSource, effectiveRefs, winnerUrl, servers };
    const list = verifyRefs(refs, { repoState, repoRelayEose, relayStateMap }, shown);
    return {
      refs: list,
      branches: list.filter(({ isBranch }) => isBranch),
      tags: list.filter(({ isTag }) => isTag),
      mismatchCount: list.filter(({ status }) => status === "mismatch").length,
      servers,
    };
  }, [refs, repoState, repoRelayEose, relayStateMap, viewSource, effectiveRefs, winnerUrl, servers]);

  const mainRef = currentRef ?? refs.find(({ isDefault, isBranch }) => isDefault && isBranch);
  return { ...verified, effectiveSource: effectiveSource(poolState, mainRef && fullRefName(mainRef)) };
}
