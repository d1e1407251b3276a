import { useEffect, useMemo } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type GitPoolState, isConcluded } from "@/git/pool/pool-state";
import { fullRefName, listRefs, type RefListItem } from "./ref-list";
import { resolveRefAndPath } from "./ref-resolution";

/** Where an address leads. */
export interface ShownPlace {
  /** The branch or tag, if it is one. */
  ref?: RefListItem;
  /** How other addresses name the same: a ref as its `linkName`, or a commit id. */
  linkName: string;
  commitId: string;
  /** In the repository's files; empty for the root. */
  path: string;
  /** The servers are being asked for what proves the commit. It may yet change, so nothing should be read for it. */
  isPending: boolean;
}

/**
 * What stays the same while a branch moves on. What was signed never takes the place of what was not, nor the other way
 * round.
 */
export function subjectOfPlace(
  pool: GitServerPool | undefined,
  { viewSource }: GitPoolState,
  refAndPath: string | undefined,
  place: ShownPlace | undefined,
): readonly unknown[] {
  return [pool, viewSource, refAndPath, place?.ref?.signed !== undefined];
}

/** What people read as the name of the place. */
export function placeLabel({ ref, linkName }: ShownPlace): string {
  return ref?.name ?? linkName;
}

/** The refs of a page, and which of them it shows. */
export type ShownRefs = {
  /** The branches and tags of the chosen source, the default branch first. */
  refs: readonly RefListItem[];
} & ({ status: "loading" | "not-found"; place?: undefined } | { status: "found"; place: ShownPlace });

/**
 * Without a ref in the address, the default branch; without a HEAD, the first branch. The default branch may be signed
 * ahead of what the servers have, with a push on its way: until it arrives, the commit that most of them have is shown.
 */
function findDefaultPlace(state: GitPoolState, refs: readonly RefListItem[]): ShownPlace | undefined {
  const ref = refs.find(({ isDefault, isBranch }) => isDefault || (isBranch && isConcluded(state)));
  if (!ref) return undefined;
  // What was signed shows at once, and moves on when a server turns out to be ahead.
  return { ref, linkName: ref.linkName, commitId: availableCommit(state, ref), path: "", isPending: false };
}

function availableCommit({ warning }: GitPoolState, { isDefault, hash }: RefListItem): string {
  const isMissing = warning?.kind === "state-commit-unavailable" && warning.stateCommitId === hash;
  return (isDefault && isMissing && warning.substituteCommitId) || hash;
}

function findPlace(
  state: GitPoolState,
  refs: readonly RefListItem[],
  refAndPath: string,
): ShownPlace | undefined {
  const found = resolveRefAndPath(refAndPath, state.effectiveRefs);
  if (!found) return undefined;
  const { fullName, commitId, isPending } = found;
  const path = found.path.split("/").filter(Boolean).join("/");
  const ref = fullName === undefined ? undefined : refs.find((item) => fullRefName(item) === fullName);
  if (!ref) return { linkName: fullName ?? commitId, commitId, path, isPending };
  return { ref, linkName: ref.linkName, commitId: availableCommit(state, ref), path, isPending };
}

/**
 * The one answer to which commit an address means, for every page: `refAndPath` is what follows "tree/" or "commits/"
 * in it.
 */
export function useShownRefs(
  pool: GitServerPool | undefined,
  state: GitPoolState,
  refAndPath?: string,
): ShownRefs {
  const { effectiveRefs, defaultBranch } = state;
  const refs = useMemo(() => listRefs({ effectiveRefs, defaultBranch }), [effectiveRefs, defaultBranch]);
  const place = refAndPath ? findPlace(state, refs, refAndPath) : findDefaultPlace(state, refs);

  // Servers may have something newer, or tell of a tag what only the tag itself can prove.
  const fullName = place?.ref && fullRefName(place.ref);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other refs are a reason to ask again
  useEffect(() => {
    if (fullName !== undefined) pool?.resolveRef(fullName);
  }, [pool, fullName, effectiveRefs]);

  if (place) return { refs, status: "found", place };
  return { refs, status: isConcluded(state) ? "not-found" : "loading" };
}
