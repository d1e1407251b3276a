import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import {
  addPrivateHintRelay,
  getPrivateCoordinateRelays,
  isPrivateCoordinate,
  markEventPrivate,
  setPrivateCoordinateRelays,
} from "@/device/private-repository-registry";
import { activeMemberPubkeys, roleSubjectPubkeys } from "@/events/authority/announcement-roles";
import { resolveRepositoryView } from "@/events/authority/repository-components";
import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoRelays, isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { tagValue } from "@/events/tag-values";
import type { PrivateGitRelayListState } from "@/git/access/private-relay-session";
import { normalizeRelayUrlList, sortedRelayUrlSet, uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { findPrivateServiceRelays, queryPrivateRepositoryRelay } from "./private-relay-queries";
import type { PrivateRepositoryProbe } from "./repository-resolution";
import { storedAnnouncements } from "./stored-announcements";

/** What is known of a repository without asking anybody. */
export interface KnownRepository {
  readonly announcement?: NostrEvent | undefined;
  readonly view?: RepositoryView | undefined;
  /** Its announcements say that it is private. */
  readonly isPrivate: boolean;
  /** It was found to be private before, in this session or an earlier one on this page. */
  readonly wasPrivate: boolean;
  /** The private relays it was found on. */
  readonly relays: readonly string[];
}

export function inspectKnownRepository(pubkey: string, identifier: string): KnownRepository {
  const announcement = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  const view = resolveRepositoryView(storedAnnouncements(eventStore, pubkey, identifier), pubkey, identifier);
  const coordinate = repoCoordinate(pubkey, identifier);
  const relays = getPrivateCoordinateRelays(coordinate) ?? [];
  return {
    announcement,
    view,
    isPrivate: (announcement && isPrivateRepoAnnouncement(announcement)) || view?.isPrivate || false,
    wasPrivate: isPrivateCoordinate(coordinate) || relays.length > 0,
    relays,
  };
}

export interface PrivateDiscovery {
  readonly pubkey: string;
  readonly identifier: string;
  /** The relays that the page's address names. */
  readonly hintRelays: readonly string[];
  readonly account?: { readonly id: string; readonly pubkey: string } | undefined;
  /** The signed-in person's private relays. */
  readonly list: PrivateGitRelayListState;
  readonly known: KnownRepository;
}

const unavailable = (error: string): PrivateRepositoryProbe => ({ status: "unavailable", error });
const ABSENT: PrivateRepositoryProbe = { status: "absent" };
const LOADING: PrivateRepositoryProbe = { status: "loading" };
const NO_ADMITTED_RELAY = unavailable("The private repository has no admitted repository relay.");

/**
 * Finds out whether a repository is a private one, and where. Only relays of private git services are asked: its name
 * must not reach any other, so a doubtful answer is "unavailable", never "absent". Fails with a message for the screen.
 */
export async function discoverPrivateRepository(
  discovery: PrivateDiscovery,
): Promise<PrivateRepositoryProbe> {
  const { pubkey, identifier, hintRelays, account, list, known } = discovery;
  const isInScope = known.isPrivate || known.wasPrivate;
  if (!account) {
    if (isInScope) return unavailable("Log in to open this private repository.");
    const services = await findPrivateServiceRelays(hintRelays);
    return services.length > 0
      ? unavailable("Log in to open a repository on a private Git service.")
      : ABSENT;
  }

  const admit = (relays: readonly string[]) => {
    for (const relay of relays) {
      if (!addPrivateHintRelay(account.id, account.pubkey, list.generation, relay))
        throw new Error("The active account changed during private repository discovery");
    }
  };
  const listRelays = sortedRelayUrlSet(list.relayUrls);
  const hinted = await findPrivateServiceRelays(hintRelays, listRelays);
  admit(hinted);

  if (known.announcement) {
    if (!known.view)
      return unavailable("The cached private repository announcement could not be resolved safely.");
    const declared = [...known.relays, ...known.view.relays, ...getRepoRelays(known.announcement)];
    const relays = sortedRelayUrlSet(uniqueWebSocketRelayUrls(declared));
    if (relays.length === 0)
      return unavailable("The private repository does not declare a repository relay.");
    // Whoever wrote the announcement may have named any relay, so only services that are private for sure come in.
    const trusted = [...known.relays, ...listRelays];
    const admitted = relays.filter((relay) => trusted.includes(relay));
    admitted.push(...(await findPrivateServiceRelays(relays, trusted)));
    if (admitted.length === 0) return NO_ADMITTED_RELAY;
    admit(admitted);
    return register(known.view, known.view.discoveredAnnouncements, admitted);
  }

  const searched = sortedRelayUrlSet([...listRelays, ...hinted, ...(known.wasPrivate ? known.relays : [])]);
  if (searched.length === 0) {
    if (list.status === "loading") return LOADING;
    if (list.status === "ready" || !isInScope) return ABSENT;
    return unavailable(
      list.error ??
        "Private Git service discovery is unavailable. Public repository discovery was not attempted.",
    );
  }

  const { announcements, answering } = await walkMaintainers(pubkey, identifier, searched);
  if (announcements.length === 0) {
    if (list.status === "ready" || (!isInScope && hinted.length === 0)) return ABSENT;
    if (list.status === "loading") return LOADING;
    return unavailable(
      list.error ??
        "The route hints did not contain this repository, and private-list discovery is unavailable. Public discovery was not attempted.",
    );
  }
  const deletions = await findDeletions(announcements, identifier, searched);
  const view = resolveRepositoryView([...announcements, ...deletions], pubkey, identifier);
  if (!view) return unavailable("The private repository announcement could not be resolved safely.");
  const declared = normalizeRelayUrlList(view.relays);
  const relays = searched.filter((relay) => answering.has(relay) || declared.includes(relay));
  return register(view, [...announcements, ...deletions], relays);
}

async function queryAll(relays: readonly string[], filters: Filter[]) {
  return Promise.all(
    relays.map(async (relay) => ({ relay, events: await queryPrivateRepositoryRelay(relay, filters) })),
  );
}

/** Reads the announcement of the owner, of everybody it names, of everybody those name, and so on. */
async function walkMaintainers(owner: string, identifier: string, relays: readonly string[]) {
  const announcements = new Map<string, NostrEvent>();
  const answering = new Set<string>();
  const visited = new Set<string>();
  let frontier = [owner];
  while (frontier.length > 0) {
    for (const pubkey of frontier) visited.add(pubkey);
    const authors = new Set(frontier);
    const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: frontier, "#d": [identifier] };
    const next = new Set<string>();
    for (const { relay, events } of await queryAll(relays, [filter])) {
      for (const event of events) {
        if (event.kind !== REPO_ANNOUNCEMENT_KIND || tagValue(event, "d") !== identifier) continue;
        if (!authors.has(event.pubkey) || !isValidEvent(event)) continue;
        answering.add(relay);
        announcements.set(event.id, event);
        for (const person of [...activeMemberPubkeys(event), ...roleSubjectPubkeys(event)]) next.add(person);
      }
    }
    frontier = [...next].filter((pubkey) => !visited.has(pubkey));
  }
  return { announcements: [...announcements.values()], answering };
}

async function findDeletions(
  announcements: readonly NostrEvent[],
  identifier: string,
  relays: readonly string[],
): Promise<NostrEvent[]> {
  const authors = unique(announcements.map(({ pubkey }) => pubkey));
  const deletionsBy = { kinds: [DELETION_KIND], authors };
  const answers = await queryAll(relays, [
    { ...deletionsBy, "#a": authors.map((author) => repoCoordinate(author, identifier)) },
    { ...deletionsBy, "#e": announcements.map(({ id }) => id) },
  ]);
  const found = answers.flatMap(({ events }) => events);
  return found.filter(
    (event) => event.kind === DELETION_KIND && authors.includes(event.pubkey) && isValidEvent(event),
  );
}

/** Keeps everything about the repository apart from what is public, before anything else gets to see it. */
function register(
  view: RepositoryView,
  events: readonly NostrEvent[],
  relays: readonly string[],
): PrivateRepositoryProbe {
  const coordinates = unique([view.selectedCoordinate, ...view.confirmedMemberCoordinates]);
  const relayUrls = sortedRelayUrlSet(relays);
  setPrivateCoordinateRelays(coordinates, relayUrls); // marks them private as well
  for (const event of events) markEventPrivate(event);
  for (const event of events) eventStore.add(event);
  return relayUrls.length > 0
    ? { status: "found", relayUrls, repo: { ...view, isPrivate: true } }
    : NO_ADMITTED_RELAY;
}
