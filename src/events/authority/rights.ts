import type { RepositoryView } from "./repository-view";

/** What somebody may do in a repository, beyond what everybody may. Of its issues and pull requests `judgeOf` tells it. */
export interface Rights {
  /** To move its branches: whoever may merge can also say that something was merged. */
  readonly merge: boolean;
  readonly settings: boolean;
  readonly releases: boolean;
  /** To ask for workflow runs, and to see and set their secrets. */
  readonly ci: boolean;
}

/** Nobody has any in a repository that isn't known yet. */
export function rightsIn(
  repo: Pick<RepositoryView, "confirmedMaintainers" | "isPrivate"> | undefined,
  pubkey: string | undefined,
): Rights {
  const maintains = pubkey !== undefined && repo?.confirmedMaintainers.includes(pubkey) === true;
  // Private repositories have nothing that would have to be read or written outside their own relays.
  const isPublic = repo?.isPrivate === false;
  return {
    merge: maintains,
    settings: maintains && isPublic,
    releases: maintains && isPublic,
    ci: maintains && isPublic,
  };
}
