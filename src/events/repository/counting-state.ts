import type { NostrEvent } from "nostr-tools/pure";
import { isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { objectIdOf } from "@/lib/ref-object";
import { getStateHeadRef, getStateRefs, type PlacedRef } from "./state-event";

// A state says where all branches and tags are, and git servers drop what it doesn't name. It counts as long as its
// author maintains the repository. So whoever comes, goes or deletes their copy may change which state counts. Whatever changes
// the members asks here what that does to the branches.

/** What a change of the members does to the branches when nobody signs them anew. */
export interface BranchesAfterChange {
  /**
   * "fall-back": whoever signed them last goes, and what others had signed before counts again, if anything. "replaced":
   * somebody comes who has signed other ones since.
   */
  readonly kind: "stay" | "fall-back" | "replaced";
  /** What counted before. */
  readonly state: NostrEvent | undefined;
  /** What counts then. */
  readonly next: NostrEvent | undefined;
}

/** What counts among these people: whoever signed last says where the branches are. */
export function newestStateOf(
  people: readonly string[],
  states: readonly NostrEvent[],
): NostrEvent | undefined {
  return newestEventOf(states.filter(({ pubkey }) => people.includes(pubkey)));
}

export function branchesAfterChange(
  states: readonly NostrEvent[],
  maintainersBefore: readonly string[],
  maintainersAfter: readonly string[],
): BranchesAfterChange {
  const state = newestStateOf(maintainersBefore, states);
  const next = newestStateOf(maintainersAfter, states);
  if (next && next.id !== state?.id && !(state && isNewerEvent(state, next)))
    return { kind: "replaced", state, next };
  const areSame = !state || (next && (next.id === state.id || saysTheSame(state, next)));
  return { kind: areSame ? "stay" : "fall-back", state, next };
}

/** Full names of what differs between two states. */
export interface RefChanges {
  readonly added: readonly string[];
  readonly removed: readonly string[];
  readonly moved: readonly string[];
}

export function compareStates(before: NostrEvent, after: NostrEvent): RefChanges {
  const [old, next] = [before, after].map(
    (state) => new Map(getStateRefs(state).map((ref) => [ref.name, objectIdOf(ref)])),
  );
  const names = [...(old?.keys() ?? [])];
  return {
    added: [...(next?.keys() ?? [])].filter((name) => !old?.has(name)),
    removed: names.filter((name) => !next?.has(name)),
    moved: names.filter((name) => next?.has(name) && next.get(name) !== old?.get(name)),
  };
}

function saysTheSame(one: NostrEvent, other: NostrEvent): boolean {
  const changes = Object.values<readonly string[]>({ ...compareStates(one, other) });
  return changes.every(({ length }) => length === 0) && getStateHeadRef(one) === getStateHeadRef(other);
}

/** The branches as somebody signs them in place of whoever goes. */
export interface StandingBranches {
  /** What was signed last. */
  readonly state: NostrEvent | undefined;
  /** What is elsewhere, or isn't named there. */
  readonly elsewhere: readonly PlacedRef[];
  /** The default branch by the word of git servers: what had said it may be gone. */
  readonly servedHeadRef?: string | undefined;
  /** The newest state that would count otherwise. */
  readonly rival: NostrEvent | undefined;
  /** What others had signed before, where the branches would go back to that. */
  readonly older?: NostrEvent | undefined;
}
