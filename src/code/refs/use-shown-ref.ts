import { useEffect } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type GitPoolState, isConcluded } from "@/git/pool/pool-state";
import { findDefaultBranch, findRefItem, fullRefName, listRefs, type RefListItem } from "./ref-list";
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

/** What a page shows of the refs. */
export type ShownRef =
  { status: "loading" | "not-found"; place?: undefined } | { status: "found"; place: ShownPlace };

/** Without a ref in the address, the default branch; without a HEAD, the first branch. */
function findDefaultPlace(state: GitPoolState): ShownPlace | undefined {
  const ref =
    findDefaultBranch(state) ??
    (isConcluded(state) ? listRefs(state).find(({ isBranch }) => isBranch) : undefined);
  if (!ref) return undefined;
  // What was signed shows at once, and moves on when a server turns out to be ahead.
  return { ref, linkName: ref.linkName, commitId: ref.hash, path: "", isPending: false };
}

function findPlace(state: GitPoolState, refAndPath: string): ShownPlace | undefined {
  const found = resolveRefAndPath(refAndPath, state.effectiveRefs);
  if (!found) return undefined;
  const { fullName, commitId, isPending } = found;
  const path = found.path.split("/").filter(Boolean).join("/");
  const ref = fullName === undefined ? undefined : findRefItem(state, fullName);
  return { ref, linkName: ref?.linkName ?? fullName ?? commitId, commitId, path, isPending };
}

/**
 * The one answer to which commit an address means, for every page: `refAndPath` is what follows "tree/" or "commits/"
 * in it.
 */
export function useShownRef(
  pool: GitServerPool | undefined,
  state: GitPoolState,
  refAndPath?: string,
): ShownRef {
  const place = refAndPath ? findPlace(state, refAndPath) : findDefaultPlace(state);

  // Servers may have something newer, or tell of a tag what only the tag itself can prove.
  const fullName = place?.ref && fullRefName(place.ref);
  useEffect(() => {
    if (fullName !== undefined) pool?.resolveRef(fullName);
  }, [pool, fullName]);

  if (place) return { status: "found", place };
  return { status: isConcluded(state) ? "not-found" : "loading" };
}
