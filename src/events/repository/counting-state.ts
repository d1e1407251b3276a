import type { NostrEvent } from "nostr-tools/pure";
import { isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { objectIdOf } from "@/lib/ref-object";
import { without } from "@/lib/sets";
import { getStateHeadRef, getStateRefs, type PlacedRef } from "./state-event";

// A state says where all branches and tags are, and git servers drop what it doesn't name. It counts as long as its
// author maintains the repository. So whoever comes, goes or deletes their copy may change which state counts. Whatever changes
// the members asks here what that does to the branches.

/** Whoever signed the branches last goes, and what others had signed before counts again, if anything. */
export interface BranchFallBack {
  readonly kind: "fall-back";
  readonly state: NostrEvent;
  readonly older: NostrEvent | undefined;
}

/** The person who makes a change signs the branches anew first: without that, others would count. */
export interface BranchesToSign extends Pick<BranchFallBack, "state" | "older"> {
  /** The newest state that would count otherwise. */
  readonly rival: NostrEvent | undefined;
}

/** What a change of the members does to the branches when nobody signs them anew. */
type BranchesAfterChange =
  | { readonly kind: "stay" }
  | BranchFallBack
  /** They stay until whoever signed them last goes: then those count that somebody signed who comes now. */
  | { readonly kind: "exposed"; readonly state: NostrEvent; readonly to: NostrEvent }
  /** Somebody comes who has signed other ones since. */
  | { readonly kind: "replaced"; readonly state: NostrEvent | undefined; readonly by: NostrEvent };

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
  if (state?.id === next?.id) {
    const ofComing = newestStateOf(without(maintainersAfter, maintainersBefore), states);
    return state && ofComing ? { kind: "exposed", state, to: ofComing } : { kind: "stay" };
  }
  if (next && !(state && isNewerEvent(state, next))) return { kind: "replaced", state, by: next };
  if (!state || (next && saysTheSame(state, next))) return { kind: "stay" };
  return { kind: "fall-back", state, older: next };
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
}
