import type { GitCommit } from "../objects/commit-objects";
import { commitTimestamp } from "../objects/commit-text";
import type { StateWarning } from "./pool-state";

/** A commit that HEAD stands for, with the server that says so; the signed one may come from the device. */
export interface HeadOffer {
  commit: GitCommit;
  url?: string | undefined;
}

interface ShownHead {
  offer: HeadOffer | undefined;
  warning: StateWarning | undefined;
}

/** What was signed for the default branch. */
export interface SignedHead {
  commitId: string;
  /** What the branch stands for: the signed commit, or one that is proven to follow it. */
  currentId: string | "pending";
  /** Every server says that it lacks the signed commit; those that are gone for good don't count. */
  isMissing: boolean;
  /** When it was signed, in Unix seconds. */
  createdAt: number;
}

/** The one with the newest commit; of equals, the first. */
function newestOf(offers: readonly HeadOffer[]): HeadOffer | undefined {
  let newest: HeadOffer | undefined;
  for (const offer of offers)
    if (!newest || (commitTimestamp(offer.commit) ?? 0) > (commitTimestamp(newest.commit) ?? 0))
      newest = offer;
  return newest;
}

/** Chooses the commit to show among those that the servers' HEADs and the signed state stand for. */
export function chooseShownHead(offers: readonly HeadOffer[], signed: SignedHead | undefined): ShownHead {
  const offerOf = (id: string) => offers.find(({ commit }) => commit.hash === id);
  if (!signed) return { offer: newestOf(offers), warning: undefined };
  const { commitId: stateCommitId, currentId, isMissing, createdAt } = signed;
  const signedOffer = offerOf(stateCommitId);
  // A server that failed to send it may have it: then nothing takes its place.
  if (!signedOffer && !isMissing) return { offer: undefined, warning: undefined };
  if (!signedOffer) {
    const warning = { kind: "state-commit-unavailable", stateCommitId } as const;
    return { offer: newestOf(offers), warning: offers.length > 0 ? warning : undefined };
  }
  const offer = offerOf(currentId) ?? signedOffer;
  const { url, commit } = offer;
  if (offer === signedOffer || url === undefined) return { offer, warning: undefined };
  return {
    offer,
    warning: {
      kind: "state-behind-git",
      stateCommitId,
      gitCommitId: commit.hash,
      gitServerUrl: url,
      stateCreatedAt: createdAt,
      gitCommitterDate: commitTimestamp(commit) ?? 0,
    },
  };
}
