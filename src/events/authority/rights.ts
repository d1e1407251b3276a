import { unixNow } from "@/lib/newest-first";
import { isAuthorisedAt } from "./authority-at-time";
import type { RepositoryView } from "./repository-view";

/** What somebody may do in a repository, beyond what everybody may. */
export interface Rights {
  /** To move its branches: whoever may merge can also say that something was merged. */
  readonly merge: boolean;
  readonly settings: boolean;
  readonly releases: boolean;
  /** To ask for workflow runs, and to see and set their secrets. */
  readonly ci: boolean;
  /** Of issues and pull requests, whoever opened them. */
  readonly status: boolean;
  /** Their labels, titles and cover notes. */
  readonly labels: boolean;
}

/** Nobody has any in a repository that isn't known yet. */
export function rightsIn(
  repo: Pick<RepositoryView, "confirmedMaintainers" | "roleHistory" | "isPrivate"> | undefined,
  pubkey: string | undefined,
): Rights {
  const maintains = pubkey !== undefined && repo?.confirmedMaintainers.includes(pubkey) === true;
  // Whom the lead removed maintains the code as long as a colleague lists them, but has no say about issues.
  const isHeard = pubkey !== undefined && isAuthorisedAt(repo?.roleHistory, pubkey, unixNow());
  // Private repositories have nothing that would have to be read or written outside their own relays.
  const isPublic = repo?.isPrivate === false;
  return {
    merge: maintains,
    settings: maintains && isPublic,
    releases: maintains && isPublic,
    ci: maintains && isPublic,
    status: isHeard,
    labels: isHeard && isPublic,
  };
}
