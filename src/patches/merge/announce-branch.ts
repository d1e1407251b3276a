import type { NostrEvent } from "applesauce-core/helpers/event";
import { getStateCommit, RepositoryStateFactory } from "@/events/repository/state-event";
import { BranchMovedError } from "@/git/push/push-rivals";
import { isNewerEvent, newestEventOf, replacementTime } from "@/lib/newest-first";
import { type MergeFlow, refNameOf } from "./merge-flow";

// A state says where all branches and tags are, and replaces the one before as a whole. What another maintainer signed
// while this one was being made is not in it, and servers would drop a branch or tag that is only there.

interface AnnouncedState {
  state: NostrEvent;
  /** What it was made from. */
  previous: NostrEvent | undefined;
}

/** Where another state has moved the branch; undefined when it left it alone. */
function movedTo(flow: MergeFlow, state: NostrEvent): string | undefined {
  const refName = refNameOf(flow.branch);
  const position = getStateCommit(state, refName);
  const before = [getStateCommit(flow.currentStateEvent, refName), flow.branch.head];
  return before.includes(position) ? undefined : position;
}

/** The newest state since another one, unless it says itself that the branch is at the new tip. */
function findStateSince(
  flow: MergeFlow,
  newTip: string,
  previous: NostrEvent | undefined,
): NostrEvent | undefined {
  const leadsToTip = (state: NostrEvent) => getStateCommit(state, refNameOf(flow.branch)) === newTip;
  const isOwn = (state: NostrEvent) => state.pubkey === flow.account.self && leadsToTip(state);
  const since = flow.findStates().filter((state) => !previous || isNewerEvent(state, previous));
  const newest = newestEventOf(since.filter((state) => !isOwn(state)));
  return newest && !leadsToTip(newest) ? newest : undefined;
}

/** Signs where the branch stands from now on and tells the servers, again until nobody else was as quick. */
export async function announceBranch(
  flow: MergeFlow,
  newTip: string,
  /** With an own state, its commits have been pushed. */
  start: { previous: NostrEvent | undefined; own?: NostrEvent } = { previous: flow.currentStateEvent },
): Promise<AnnouncedState> {
  const { account, identifier, branch, onStep } = flow;
  for (let { previous, own } = start; ; ) {
    // Others may have chosen another default branch since, and whoever signed meanwhile knew the same of the servers.
    const isFirst = previous === flow.currentStateEvent;
    const setHead = branch.isDefault && isFirst;
    const draft = RepositoryStateFactory.updateBranch(
      identifier,
      previous,
      newTip,
      branch.name,
      setHead,
      isFirst ? flow.refsToKeep : [],
    );
    const time = Math.max(...[previous, own, flow.lostState].map((event) => replacementTime(event)));
    const state = await account.sign(await draft.created(time));
    let since = findStateSince(flow, newTip, previous);
    if (!since) {
      onStep?.("publishing-state");
      await flow.publishStateToGrasp(state);
      own = state;
      since = findStateSince(flow, newTip, previous);
    }
    if (!since) return { state, previous };
    const rival = movedTo(flow, since);
    if (rival) throw new BranchMovedError(refNameOf(branch), rival, start.own !== undefined);
    previous = since;
  }
}

/** Announces a pushed branch once more when another state came to light that knows nothing of it. */
export async function keepBranchAnnounced(
  flow: MergeFlow,
  newTip: string,
  { state, previous }: AnnouncedState,
): Promise<NostrEvent> {
  const since = findStateSince(flow, newTip, previous);
  if (!since || movedTo(flow, since)) return state;
  const again = await announceBranch(flow, newTip, { previous: since, own: state });
  flow.onEvent?.(again.state);
  return again.state;
}
