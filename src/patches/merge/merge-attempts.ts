import type { NostrEvent } from "applesauce-core/helpers/event";
import { getStateCommit, getStateRefs } from "@/events/repository/state-event";
import type { ServerRefsNow } from "@/git/push/push-ref-update";
import { newestEventOf } from "@/lib/newest-first";
import { isBranchOrTag, type RefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { type MergeBranch, refNameOf } from "./merge-flow";

// Git servers take a push only for a state that was signed and announced before. When none takes it, relays may go on
// announcing commits that are nowhere: such a state is lost. It says nothing of where the branch is, and the next one is
// made from what counted before. The page remembers its own attempt; others tell a lost state by what the servers have.

/** What a new state is made from. */
export interface StateToBuildOn {
  readonly state: NostrEvent | undefined;
  /** Newer ones whose commits no git server took, the newest first: they only have to be replaced. */
  readonly lostStates: readonly NostrEvent[];
}

/** Where a branch is while its signed state says otherwise. */
export interface UnmovedBranch {
  readonly head: string;
  /** What was signed for it before; undefined when nothing was. */
  readonly signedHead: string | undefined;
}

/** A merge of this page whose state was announced. */
export interface MergeAttempt {
  readonly announced: NostrEvent;
  readonly base: StateToBuildOn;
  /** Where the branch is unless a server took the push. */
  readonly branch: UnmovedBranch;
  /** A git server has the merge. */
  readonly isPushed: boolean;
}

export function announcedAttempt(
  announced: NostrEvent,
  base: StateToBuildOn,
  branch: MergeBranch,
): MergeAttempt {
  const { head } = branch;
  const signedHead = getStateCommit(base.state, refNameOf(branch));
  return { announced, base, branch: { head, signedHead }, isPushed: false };
}

/** The attempt after somebody else has moved the branch at the same moment, and theirs counts. */
export function afterRival(
  attempt: MergeAttempt,
  refName: RefName,
  head: string,
  states: readonly NostrEvent[],
): MergeAttempt {
  const isSigned = states.some((state) => getStateCommit(state, refName) === head);
  const branch = { head, signedHead: isSigned ? head : attempt.branch.signedHead };
  return { ...attempt, branch, isPushed: false };
}

/** Where the branch is as long as the attempt's state shows although its push came to nothing. */
export function findUnmovedBranch(
  attempt: MergeAttempt | undefined,
  shownState: NostrEvent | undefined,
  /** A server has the commit after all: it may have taken the push and died before it could say so. */
  hasArrived: boolean,
): UnmovedBranch | undefined {
  const isLost = attempt && !attempt.isPushed && !hasArrived && attempt.announced.id === shownState?.id;
  return isLost ? attempt.branch : undefined;
}

export function withoutLost(
  states: readonly NostrEvent[],
  lostStates: readonly NostrEvent[],
): readonly NostrEvent[] {
  return states.filter(({ id }) => lostStates.every((lost) => lost.id !== id));
}

/**
 * The latest state, unless it was lost. A lost one may know nothing of what others signed and pushed meanwhile: servers
 * would drop that with the next merge.
 */
export function findStateToBuildOn(
  latest: NostrEvent | undefined,
  /** The latest of each maintainer. */
  states: readonly NostrEvent[],
  attempt: MergeAttempt | undefined,
  /** What servers have now, when none has the latest state's commit. */
  serversWithoutLatest: readonly ServerRefsNow[],
): StateToBuildOn {
  if (!latest) return { state: undefined, lostStates: [] };
  if (latest.id === attempt?.announced.id && !attempt.isPushed) {
    const { state: previous, lostStates: lostBefore } = attempt.base;
    const lostStates = [latest, ...lostBefore];
    const known = previous ? [...states, previous] : states;
    return { state: newestEventOf(withoutLost(known, lostStates)), lostStates };
  }
  const before = newestEventOf(withoutLost(states, [latest]));
  return before && isInForce(before, latest, serversWithoutLatest)
    ? { state: before, lostStates: [latest] }
    : { state: latest, lostStates: [] };
}

/**
 * Whether a state is what the servers go by. Most have exactly its branches and tags, and none has one that only the
 * newer state names: that would have been signed in between, and building on the older one would take it away.
 */
function isInForce(state: NostrEvent, newer: NostrEvent, servers: readonly ServerRefsNow[]): boolean {
  const refsOf = (event: NostrEvent) =>
    new Map(
      getStateRefs(event)
        .filter(({ name }) => isBranchOrTag(name))
        .map((ref) => [ref.name, objectIdOf(ref)]),
    );
  const signed = refsOf(state);
  const onlyInNewer = [...refsOf(newer)].filter(([name, id]) => signed.get(name) !== id);
  const following = servers.filter(
    (refs) =>
      refs &&
      [...refs.keys()].filter(isBranchOrTag).length === signed.size &&
      [...signed].every(([name, id]) => objectIdOf(refs.get(name)) === id),
  );
  return (
    following.length * 2 > servers.length &&
    !servers.some((refs) => onlyInNewer.some(([name, id]) => objectIdOf(refs?.get(name)) === id))
  );
}
