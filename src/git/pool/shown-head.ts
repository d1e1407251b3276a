import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import type { StateWarning } from "./pool-state";

/** A commit that HEAD stands for, with the server that says so; the signed one may come from the device. */
export interface HeadOffer {
  commit: GitCommit;
  url?: string | undefined;
}

export interface ShownHead {
  offer: HeadOffer | undefined;
  warning: StateWarning | undefined;
}

/** What was signed for the default branch, and when, in Unix seconds. */
export interface SignedHead {
  commitId: string;
  createdAt: number;
}

/**
 * Chooses the commit to show among those that the servers' HEADs and the signed state stand for: the newest; of
 * equals, the one that was offered first. Commits that are known not to descend from the signed one only count
 * when there is nothing else to show.
 */
export function chooseShownHead(
  offers: readonly HeadOffer[],
  signed: SignedHead | undefined,
  isUnrelated: (commitId: string) => boolean,
  isOnMostServers: (commitId: string) => boolean,
): ShownHead {
  const isSigned = ({ commit }: HeadOffer) => commit.hash === signed?.commitId;
  const hasSigned = offers.some(isSigned);
  const related = offers.filter((offer) => isSigned(offer) || !isUnrelated(offer.commit.hash));
  let shown: HeadOffer | undefined;
  for (const offer of related.length > 0 ? related : offers) {
    if (!shown || commitTimestamp(offer.commit) > commitTimestamp(shown.commit)) shown = offer;
  }
  return { offer: shown, warning: shown && signed && !isSigned(shown) ? warn(shown, signed) : undefined };

  function warn({ url, commit }: HeadOffer, head: SignedHead): StateWarning | undefined {
    const stateCommitId = head.commitId;
    if (!hasSigned) {
      // Nothing proves what any server has in its place, and one alone must not decide what is shown.
      const substituteCommitId = offers.find((offer) => isOnMostServers(offer.commit.hash))?.commit.hash;
      return { kind: "state-commit-unavailable", stateCommitId, substituteCommitId };
    }
    if (url === undefined) return undefined;
    return {
      kind: "state-behind-git",
      stateCommitId,
      gitCommitId: commit.hash,
      gitServerUrl: url,
      stateCreatedAt: head.createdAt,
      gitCommitterDate: commitTimestamp(commit),
    };
  }
}
