/*
 * Gives a component the relay URLs observed for a group, observing anew when the group changes.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { type LiveRelayGroup, observeRelayGroupUrls } from "./repository-relay-group";

/**
 * One shared array, so that its identity stays the same between renders.
 */
const NO_RELAYS: readonly string[] = [];

export function useRelayGroupUrls(group: LiveRelayGroup | undefined): readonly string[] {
  return use$(() => observeRelayGroupUrls(group), [group]) ?? NO_RELAYS;
}
