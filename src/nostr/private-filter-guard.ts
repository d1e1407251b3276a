import type { Filter } from "applesauce-core/helpers/filter";
import {
  isPrivateEvent,
  isPrivateEventId,
  isPrivateRelay,
  wasEverPrivate,
} from "@/device/private-repository-registry";
import { parseCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { eventStore } from "./event-store";
import { isPresumedPrivate, ownersToConceal, whereToAsk } from "./where-to-ask";

type Tests = [field: keyof Filter, isOpen: (value: string) => boolean][];

/**
 * What may be asked of this relay. Asking a public relay for a private repository or its events would tell the relay
 * of them, so their names are taken out; a filter that asked for nothing else is left out whole. One private service
 * hears nothing of the repositories of another.
 */
export function withoutPrivateFilters(relayUrl: string, filters: Filter[]): Filter[] {
  if (isPrivateRelay(relayUrl)) {
    const isTheirs = (address: string) => mayHoldRepository(relayUrl, address);
    const tests: Tests = [
      ["#a", isTheirs],
      ["#A", isTheirs],
    ];
    return filters.flatMap((filter) => openPartOf(filter, tests) ?? []);
  }
  return filters.flatMap((filter) => {
    const open = publicPartOf(filter);
    return [open ? withoutPrivateNames(open) : [], withoutPresumedNames(filter) ?? []].flat();
  });
}

/** Where nobody knows the relays of a private repository, each private one may be its own. */
function mayHoldRepository(relayUrl: string, address: string): boolean {
  const parts = parseCoordinate(address);
  const places = parts ? whereToAsk(parts) : "anywhere";
  return typeof places === "string" || places.length === 0 || places.includes(normalizeRelayUrl(relayUrl));
}

/**
 * For people who may have a public repository of a name that is private elsewhere: all that they have announced can be
 * asked for without telling the name.
 */
function withoutPresumedNames(filter: Filter): Filter | undefined {
  const authors = filter.authors?.filter((pubkey) =>
    filter["#d"]?.some((identifier) => isPresumedPrivate({ pubkey, identifier })),
  );
  return authors?.length ? withoutNames({ ...filter, authors }) : undefined;
}

function withoutNames({ limit, "#d": _, ...filter }: Filter): Filter | undefined {
  const asksForAnnouncements = filter.kinds?.includes(REPO_ANNOUNCEMENT_KIND);
  return asksForAnnouncements ? { ...filter, kinds: [REPO_ANNOUNCEMENT_KIND] } : undefined;
}

function publicPartOf(filter: Filter): Filter | undefined {
  // What is at hand, and not private in this session, came from a public relay, or from the device.
  const isPublicId = (id: string) =>
    !wasEverPrivate(id) || (!isPrivateEventId(id) && eventStore.hasEvent(id));
  const isPublicAddress = (address: string) => {
    const parts = parseCoordinate(address);
    return !parts || whereToAsk(parts) === "anywhere";
  };
  return openPartOf(filter, [
    ["ids", isPublicId],
    ["#e", isPublicId],
    ["#E", isPublicId],
    ["#q", isPublicId],
    ["#a", isPublicAddress],
    ["#A", isPublicAddress],
  ]);
}

function openPartOf(filter: Filter, tests: Tests): Filter | undefined {
  let allowed = filter;
  for (const [field, isOpen] of tests) {
    const values = filter[field];
    if (!Array.isArray(values)) continue;
    const open = values.filter((value) => typeof value === "string" && isOpen(value));
    if (open.length === values.length) continue;
    if (open.length === 0) return undefined;
    allowed = { ...allowed, [field]: open };
  }
  return allowed;
}

/**
 * Names and people that are asked for together may each be known in public, and not the one as the other's. Whose the name
 * was meant for isn't known: unless it is known in public, the others are asked for without it.
 */
function withoutPrivateNames(filter: Filter): Filter[] {
  const { kinds, authors, "#d": names = [] } = filter;
  const asksForRepositories =
    !kinds || kinds.includes(REPO_ANNOUNCEMENT_KIND) || kinds.includes(REPO_STATE_KIND);
  const concealed = new Map(asksForRepositories ? names.map((name) => [name, ownersToConceal(name)]) : []);
  const isOpen = (name: string) => !concealed.get(name)?.some((owner) => !authors || authors.includes(owner));
  const openNames = names.filter(isOpen);
  if (openNames.length === names.length) return [filter];
  const others = names
    .filter((name) => !isOpen(name))
    .flatMap((name) => {
      const openAuthors = authors?.filter((author) => !concealed.get(name)?.includes(author));
      if (openAuthors?.length === 0) return [];
      const ofOthers = openAuthors ? { ...filter, authors: openAuthors } : filter;
      if (isKnownInPublic(name)) return { ...ofOthers, "#d": [name] };
      return openAuthors ? (withoutNames(ofOthers) ?? []) : [];
    });
  return openNames.length > 0 ? [{ ...filter, "#d": openNames }, ...others] : others;
}

/** A name alone may as well be meant for a public repository; it is once one of that name is known. */
function isKnownInPublic(identifier: string): boolean {
  const announcements = eventStore.getByFilters({ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] });
  return !announcements.every(isPrivateEvent);
}
