import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer, EventPointer } from "applesauce-core/helpers/pointers";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { BehaviorSubject, filter, map, type Observable, take } from "rxjs";
import {
  getPresumedPrivateRelays,
  getPrivateCoordinateRelays,
  getPrivateRelayUrls,
  isPrivateCoordinate,
  isPrivateEvent,
  isPrivateEventId,
  isPrivateRelay,
  isPrivateService,
  privateCoordinates,
} from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { eventStore } from "./event-store";

/**
 * Where something may be asked for. A relay that is asked for a private repository, or for an event of one, learns that
 * it exists: only those that hold it may be asked, or none while it is "undecided" whether it is private.
 */
export type PlacesToAsk = "anywhere" | "undecided" | readonly string[];

/** What is asked for, and the relays said to hold it. */
export type Wanted =
  | Pick<EventPointer, "id" | "relays">
  | (Pick<AddressPointer, "kind" | "pubkey" | "relays"> & { identifier?: string | undefined });

export function whereToAsk(wanted: Wanted): PlacesToAsk {
  const heldBy = wanted.relays?.filter((relay) => isPrivateRelay(relay) || isPrivateService(relay));
  if (heldBy?.length) return normalizeRelayUrlList(heldBy);
  if ("id" in wanted) return isPrivateEventId(wanted.id) ? getPrivateRelayUrls() : "anywhere";
  if (wanted.kind !== REPO_ANNOUNCEMENT_KIND && wanted.kind !== REPO_STATE_KIND) return "anywhere";
  const coordinate = repoCoordinate(wanted.pubkey, wanted.identifier ?? "");
  if (isPrivateCoordinate(coordinate)) return getPrivateCoordinateRelays(coordinate) ?? [];
  const isUndecided = undecided$.value.some((hold) => hold.coordinate === coordinate);
  const unclear = isUndecided ? "undecided" : doubtful.has(coordinate) ? [] : "anywhere";
  const places = getPresumedPrivateRelays(coordinate) ?? unclear;
  return places !== "anywhere" && isAnnouncedInPublic(wanted.pubkey, wanted.identifier) ? "anywhere" : places;
}

/** Repositories of which nobody could find out whether they are private. */
const doubtful = new Set<RepoCoordinate>();

/** A private service may hold copies of public announcements, but also private ones that don't say so. */
function isAnnouncedInPublic(pubkey: string, identifier: string | undefined): boolean {
  const announcement = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  if (!announcement || isPrivateEvent(announcement)) return false;
  const seenOn = [...(getSeenRelays(announcement) ?? [])];
  return seenOn.length === 0 || !seenOn.every((relay) => isPrivateRelay(relay) || isPrivateService(relay));
}

/**
 * Whether somebody may have a private repository of this name, or a public one. Public relays can be asked for all that the
 * person has announced, which tells them no name.
 */
export function isPresumedPrivate({
  pubkey,
  identifier,
}: Pick<AddressPointer, "pubkey" | "identifier">): boolean {
  const coordinate = repoCoordinate(pubkey, identifier);
  const isPresumed = doubtful.has(coordinate) || getPresumedPrivateRelays(coordinate) !== undefined;
  return isPresumed && !isAnnouncedInPublic(pubkey, identifier);
}

/** The same once it is decided. */
export function whenDecided(wanted: Wanted): Observable<Exclude<PlacesToAsk, "undecided">> {
  return undecided$.pipe(
    map(() => whereToAsk(wanted)),
    filter((places) => places !== "undecided"),
    take(1),
  );
}

/**
 * The relays of a private repository; undefined for any other. Whom it names need not have a copy of it, and looking for
 * one elsewhere would tell its name.
 */
export function relaysOfPrivateRepository(pubkey: string, identifier: string): readonly string[] | undefined {
  const coordinate = repoCoordinate(pubkey, identifier);
  return isPrivateCoordinate(coordinate) ? (getPrivateCoordinateRelays(coordinate) ?? []) : undefined;
}

/** The private relays that sent a private event; undefined for a public one. Links to the event have to name them. */
export function privateRelaysOf(event: NostrEvent): string[] | undefined {
  return isPrivateEvent(event) ? Array.from(getSeenRelays(event) ?? []).filter(isPrivateRelay) : undefined;
}

/** Repositories of which it isn't known yet whether they are private, once for each who is finding out. */
const undecided$ = new BehaviorSubject<readonly { coordinate: RepoCoordinate }[]>([]);

/**
 * Lets nobody ask for a repository while it is being found out whether it is private. Returns what ends that: as long as it
 * isn't "clear", public relays don't hear the name.
 */
export function holdBack(coordinate: RepoCoordinate): (outcome: "clear" | "doubtful") => void {
  const hold = { coordinate };
  undecided$.next([...undecided$.value, hold]);
  return (outcome) => {
    if (outcome === "clear") doubtful.delete(coordinate);
    else doubtful.add(coordinate);
    undecided$.next(undecided$.value.filter((other) => other !== hold));
  };
}

/** Of whose repositories of this name public relays must not hear. */
export function ownersToConceal(identifier: string): string[] {
  const undecided = undecided$.value.map(({ coordinate }) => coordinate);
  return [...privateCoordinates(), ...doubtful, ...undecided].flatMap((coordinate) => {
    const repository = decodeRepoCoordinate(coordinate);
    if (repository?.identifier !== identifier) return [];
    return whereToAsk({ kind: REPO_ANNOUNCEMENT_KIND, ...repository }) === "anywhere"
      ? []
      : repository.pubkey;
  });
}
