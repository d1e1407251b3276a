import { useCallback, useMemo, useState } from "react";
import type { GitPoolState } from "@/git/pool/pool-state";
import type { RefName } from "@/lib/ref-name";
import { useRepoState } from "@/repo/repo-context";
import { effectiveSource } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import { findDefaultBranch, findRefItem, fullRefName, listRefs, type RefListItem } from "./ref-list";
import {
  type RefVerificationStatus,
  type RefWithStatus,
  type ServerRefs,
  verifyRefs,
} from "./ref-verification";

export interface VerifiedRefs {
  /** Who supplies the commit that the page shows: "nostr", or a clone URL. */
  effectiveSource: string;
  refs: readonly RefWithStatus[];
  branches: readonly RefWithStatus[];
  tags: readonly RefWithStatus[];
  mismatchCount: number;
  /** By clone URL. */
  servers: ReadonlyMap<string, Pick<ServerRefs, "infoRefs">>;
}

type Servers = GitPoolState["urls"];

/** The servers as they were, until one of them differs in this. */
function useKeptServers(servers: Servers, aspects: readonly (keyof ServerRefs)[]): Servers {
  const [known, setKnown] = useState(servers);
  const isKnown =
    known.size === servers.size &&
    [...servers].every(([url, server]) => {
      const before = known.get(url);
      return before && aspects.every((aspect) => before[aspect] === server[aspect]);
    });
  if (isKnown) return known;
  setKnown(servers);
  return servers;
}

/** Each commit that a row reads changes the servers' times, and would have every ref verified anew. */
const WHAT_REFS_STAND_FOR = ["infoRefs", "refStatus"] as const;
/** Each tag that a row reads changes what it stands for, and would have every row drawn anew. */
const WHO_HAS_REFS = ["infoRefs"] as const;

/** Gives the same object for each ref of which nothing has changed: rows are drawn anew with every other one. */
function useKeptRefs() {
  const [known] = useState(() => new Map<string, { facts: string; ref: RefWithStatus }>());
  return useCallback(
    (refs: readonly RefWithStatus[]) =>
      refs.map((ref) => {
        const name = fullRefName(ref);
        const facts = JSON.stringify(ref);
        const before = known.get(name);
        if (before?.facts === facts) return before.ref;
        known.set(name, { facts, ref });
        return ref;
      }),
    [known],
  );
}

/** Checks refs against the signed state, by what is known now. */
function useVerifier({ poolState }: Pick<GitPage, "poolState">) {
  const { repoState, stateReading, relayStateMap } = useRepoState();
  const { viewSource, effectiveRefs, winnerUrl } = poolState;
  const servers = useKeptServers(poolState.urls, WHAT_REFS_STAND_FOR);
  const verify = useCallback(
    (refs: readonly RefListItem[]) =>
      verifyRefs(
        refs,
        { repoState, stateReading, relayStateMap },
        { viewSource, effectiveRefs, winnerUrl, servers },
      ),
    [repoState, stateReading, relayStateMap, viewSource, effectiveRefs, winnerUrl, servers],
  );
  return { verify, servers };
}

const countMismatches = (refs: readonly RefWithStatus[]) =>
  refs.filter(({ status }) => status === "mismatch").length;

function sourceOfPage(poolState: GitPoolState, currentRef: RefListItem | undefined): string {
  const mainRef = currentRef ?? findDefaultBranch(poolState);
  return effectiveSource(poolState, mainRef && fullRefName(mainRef));
}

/** The refs of a git page, each checked against the signed state. */
export function useRefVerification(
  { poolState }: Pick<GitPage, "poolState">,
  /** The ref that the page shows; the default branch when missing. */
  currentRef?: RefListItem,
): VerifiedRefs {
  const { verify } = useVerifier({ poolState });
  const servers = useKeptServers(poolState.urls, WHO_HAS_REFS);
  const refs = listRefs(poolState);
  const keep = useKeptRefs();
  const verified = useMemo(() => {
    const list = keep(verify(refs));
    return {
      refs: list,
      branches: list.filter(({ isBranch }) => isBranch),
      tags: list.filter(({ isTag }) => isTag),
      mismatchCount: countMismatches(list),
      servers,
    };
  }, [keep, verify, refs, servers]);
  return { ...verified, effectiveSource: sourceOfPage(poolState, currentRef) };
}

/** What a page tells of its refs without listing them: thousands would have to be checked before its content shows. */
export function useRefSummary(
  { poolState }: Pick<GitPage, "poolState">,
  currentRef: RefListItem | undefined,
): Pick<VerifiedRefs, "effectiveSource" | "mismatchCount"> & { status: RefVerificationStatus } {
  const { verify, servers } = useVerifier({ poolState });
  const { effectiveRefs, defaultBranch } = poolState;
  const mismatchCount = useMemo(() => {
    const names = namesOfRefsBehind(servers);
    return countMismatches(
      verify(names.flatMap((name) => findRefItem({ effectiveRefs, defaultBranch }, name) ?? [])),
    );
  }, [verify, servers, effectiveRefs, defaultBranch]);
  const [current] = currentRef ? verify([currentRef]) : [];
  return {
    effectiveSource: sourceOfPage(poolState, currentRef),
    mismatchCount,
    status: current?.status ?? "loading",
  };
}

/** Where a server has another commit than what was signed. No other ref can be a mismatch. */
function namesOfRefsBehind(servers: Servers): RefName[] {
  const names = new Set<RefName>();
  for (const { refStatus } of servers.values())
    for (const [name, status] of refStatus) if (status === "behind") names.add(name);
  return [...names];
}
