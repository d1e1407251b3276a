import type { Filter } from "applesauce-core/helpers/filter";
import {
  isPrivateCoordinate,
  isPrivateEvent,
  isPrivateEventId,
  isPrivateRelay,
  privateRepositoryOwners,
} from "@/device/private-repository-registry";
import { parseCoordinate, repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { eventStore } from "./event-store";

/**
 * What may be asked of this relay. Asking a public relay for a private repository or its events would tell the relay
 * of them, so their names are taken out; a filter that asked for nothing else is left out whole.
 */
export function withoutPrivateFilters(relayUrl: string, filters: Filter[]): Filter[] {
  return isPrivateRelay(relayUrl) ? filters : filters.flatMap((filter) => publicPartOf(filter) ?? []);
}

function publicPartOf(filter: Filter): Filter | undefined {
  const tests: [keyof Filter, (value: string) => boolean][] = [
    ["ids", isPrivateEventId],
    ["#e", isPrivateEventId],
    ["#E", isPrivateEventId],
    ["#q", isPrivateEventId],
    ["#a", namesPrivateRepository],
    ["#A", namesPrivateRepository],
    ["#d", (identifier) => isPrivateName(identifier, filter)],
  ];
  let allowed = filter;
  for (const [field, isPrivate] of tests) {
    const values = filter[field];
    if (!Array.isArray(values)) continue;
    const open = values.filter((value) => typeof value === "string" && !isPrivate(value));
    if (open.length === values.length) continue;
    if (open.length === 0) return undefined;
    allowed = { ...allowed, [field]: open };
  }
  return allowed;
}

function namesPrivateRepository(address: string): boolean {
  const { pubkey, dTag } = parseCoordinate(address) ?? {};
  return pubkey !== undefined && dTag !== undefined && isPrivateCoordinate(repoCoordinate(pubkey, dTag));
}

/** A name alone may as well be meant for a public repository; it is once one of that name is known. */
function isPrivateName(identifier: string, { kinds, authors }: Filter): boolean {
  const asksForRepositories =
    !kinds || kinds.includes(REPO_ANNOUNCEMENT_KIND) || kinds.includes(REPO_STATE_KIND);
  if (!asksForRepositories) return false;
  const owners = privateRepositoryOwners(identifier);
  if (!owners.some((owner) => !authors || authors.includes(owner))) return false;
  const announcements = eventStore.getByFilters({
    kinds: [REPO_ANNOUNCEMENT_KIND],
    "#d": [identifier],
    ...(authors && { authors }),
  });
  return announcements.every(isPrivateEvent);
}
