import type { NostrEvent } from "applesauce-core/helpers/event";
import { getStateRefs } from "@/events/repository/state-event";
import type { ServerRefsNow } from "@/git/push/push-ref-update";
import { PEELED } from "@/git/wire/ref-advertisement";
import { newestEventOf } from "@/lib/newest-first";
import type { UnpushedState } from "./use-merge-run";

export interface StateToBuildOn {
  state: NostrEvent | undefined;
  /** Newer ones whose commits no git server took, the newest first: they only have to be replaced. */
  lostStates: readonly NostrEvent[];
}

/**
 * The latest state, unless it was lost. A lost one may know nothing of what others signed and pushed meanwhile: servers
 * would drop that with the next merge.
 */
export function findStateToBuildOn(
  latest: NostrEvent | undefined,
  /** The latest of each maintainer. */
  states: readonly NostrEvent[],
  /** What this page has tried in vain. */
  unpushed: UnpushedState | undefined,
  /** What servers have now, when none has the latest state's commit. */
  serversWithoutLatest: readonly ServerRefsNow[],
): StateToBuildOn {
  if (!latest) return { state: undefined, lostStates: [] };
  const newestWithout = (lostStates: readonly NostrEvent[], ...more: NostrEvent[]) =>
    newestEventOf([...states, ...more].filter(({ id }) => lostStates.every((lost) => lost.id !== id)));
  if (latest.id === unpushed?.stateId) {
    const lostStates = [latest, ...unpushed.lostStates];
    return {
      state: newestWithout(lostStates, ...(unpushed.previous ? [unpushed.previous] : [])),
      lostStates,
    };
  }
  const before = newestWithout([latest]);
  return before && isInForce(before, latest, serversWithoutLatest)
    ? { state: before, lostStates: [latest] }
    : { state: latest, lostStates: [] };
}

const isBranchOrTag = (name: string) => /^refs\/(heads|tags)\//.test(name) && !name.endsWith(PEELED);

/**
 * Whether a state is what the servers go by. Most have exactly its branches and tags, and none has one that only the
 * newer state names: that would have been signed in between, and building on the older one would take it away.
 */
function isInForce(state: NostrEvent, newer: NostrEvent, servers: readonly ServerRefsNow[]): boolean {
  const refsOf = (event: NostrEvent) =>
    new Map(
      getStateRefs(event)
        .filter(({ name }) => isBranchOrTag(name))
        .map(({ name, commitId, tagId = commitId }) => [name, tagId]),
    );
  const signed = refsOf(state);
  const onlyInNewer = [...refsOf(newer)].filter(([name, id]) => signed.get(name) !== id);
  const following = servers.filter(
    (refs) =>
      refs &&
      [...refs.keys()].filter(isBranchOrTag).length === signed.size &&
      [...signed].every(([name, id]) => refs.get(name) === id),
  );
  return (
    following.length * 2 > servers.length &&
    !servers.some((refs) => onlyInNewer.some(([name, id]) => refs?.get(name) === id))
  );
}
