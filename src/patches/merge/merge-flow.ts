import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import type { PlacedRef } from "@/events/repository/state-event";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import type { RefUpdate } from "@/git/wire/receive-pack";
import type { ActionContext } from "@/identity/accounts/action-runner";
import { branchRef } from "@/lib/ref-name";
import type { ResolvableIssue } from "./find-issue-resolutions";

export type MergeStep =
  "building" | "publishing-state" | "pushing" | "publishing-status" | "broadcasting-state" | "done";

/** The issues that a merge closes where its commits say so. */
export interface IssuesToClose<Issue extends ResolvableIssue = ResolvableIssue> {
  issues: readonly Issue[];
  /** What the branch gained since its last signed state: nobody has looked at these commits yet. */
  earlierCommits: readonly GitCommit[];
}

interface IssueAutoResolve extends IssuesToClose {
  publishIssueStatus: (status: NostrEvent, issue: ResolvableIssue) => Promise<void>;
}

/** The branch that a merge moves. */
export interface MergeBranch {
  readonly name: string;
  /** The commit that it was at when the merge was prepared. */
  readonly head: string;
  readonly isDefault: boolean;
}

export const refNameOf = ({ name }: Pick<MergeBranch, "name">) => branchRef(name);

/** A merge of one item into one branch, with all that it takes to tell relays and git servers. */
export interface MergeFlow {
  identifier: string;
  branch: MergeBranch;
  /** What the new state is made from. */
  currentStateEvent: NostrEvent | undefined;
  /** Branches and tags that have to be named all the same, or are elsewhere: somebody who is gone had signed them. */
  refsToKeep?: readonly PlacedRef[] | undefined;
  /** Somebody gone had moved the branch on to this commit, which the page doesn't show: git servers have gone back since. */
  lostHead?: { readonly commitId: string; readonly objects: readonly PackableObject[] } | undefined;
  /** The state of an earlier attempt that came to nothing: it only has to be replaced. */
  lostState?: NostrEvent | undefined;
  account: Pick<ActionContext, "self" | "sign">;
  rootEventId: string;
  rootAuthorPubkey: string;
  rootKind: number;
  /** The copies of the repository that the item names. */
  itemCoords: readonly RepoCoordinate[];
  /** Those of all its members, whose statuses count. */
  memberCoords: readonly RepoCoordinate[];
  /** The patches of a merged series. */
  patchEventIds?: readonly { id: string; pubkey: string }[];
  issueAutoResolve: IssueAutoResolve;

  /** The latest state of each maintainer that has come to light. */
  findStates: () => readonly NostrEvent[];
  /** Done when one GRASP relay has the state: only then its git server takes the push. */
  publishStateToGrasp: (state: NostrEvent) => Promise<unknown>;
  /** Done when one GRASP server has taken the push. */
  pushObjects: (
    objects: readonly PackableObject[],
    refUpdate: RefUpdate,
    state: NostrEvent,
  ) => Promise<unknown>;
  /** Fails when somebody else has moved the branch at the same moment and theirs counts, as then nothing is merged. */
  outlastRivals: (state: NostrEvent) => Promise<void>;
  publishStatusBroadly: (status: NostrEvent) => Promise<unknown>;
  broadcastStateBroadly: (state: NostrEvent) => Promise<unknown>;
  /** Told of each event once it may be shown: of the new state when its commits can be read. */
  onEvent?: (event: NostrEvent) => void;
  onStep?: (step: MergeStep) => void;
}
