import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import { latestAnnouncementsByIdentifier } from "@/events/authority/announcement-roles";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { getRepoRelays, isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { tagValue } from "@/events/tag-values";
import type { PrivateGitRelayListState } from "@/git/access/private-relay-session";
import { normalizeRelayUrlList, sortedRelayUrlSet, uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { markRepositoryPrivate } from "@/nostr/private-event-marking";
import { relaysOfPrivateRepository } from "@/nostr/where-to-ask";
import {
  findPrivateServiceRelays,
  type PrivateServices,
  queryPrivateRepositoryRelay,
} from "./private-relay-queries";
import type { PrivateRepositoryProbe } from "./repository-resolution";
import { storedRepository } from "./stored-announcements";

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
  const view = storedRepository(eventStore, pubkey, identifier);
  const relays = relaysOfPrivateRepository(pubkey, identifier);
  return {
    announcement,
    view,
    isPrivate: (announcement && isPrivateRepoAnnouncement(announcement)) || view?.isPrivate || false,
    wasPrivate: relays !== undefined,
    relays: relays ?? [],
  };
}

/**
 * What a discovery found out. It changes nothing by itself: by the time it has ended, another account may have
 * been chosen.
 */
type PrivateFinding =
  | Exclude<PrivateRepositoryProbe, { status: "found" }>
  | {
      readonly status: "found";
      readonly view: RepositoryView;
      /** The repository's announcements and their deletions. */
      readonly events: readonly NostrEvent[];
      readonly relayUrls: readonly string[];
    };

interface PrivateDiscovery {
  readonly pubkey: string;
  readonly identifier: string;
  /** The signed-in person's private relays. */
  readonly list: PrivateGitRelayListState;
  readonly known: KnownRepository;
}

const unavailable = (error: string): PrivateFinding => ({ status: "unavailable", error });
const NO_ADMITTED_RELAY = unavailable("The private repository has no admitted repository relay.");

/** Whoever wrote an address or an announcement may have named any relay: only private services come in. */
export function findNamedServices(
  relays: readonly string[],
  list: PrivateGitRelayListState,
  known: KnownRepository,
): Promise<PrivateServices> {
  return findPrivateServiceRelays(relays, [...known.relays, ...normalizeRelayUrlList(list.relayUrls)]);
}

export function declaredRelays({ announcement, view }: KnownRepository): string[] {
  if (!announcement) return [];
  return uniqueWebSocketRelayUrls([...(view?.relays ?? []), ...getRepoRelays(announcement)]);
}

/**
 * Finds out for the signed-in person whether a repository is a private one, and where. Only relays of private git
 * services are asked: its name must not reach any other, so a doubtful answer is "unavailable", never "absent". Fails
 * with a message for the screen.
 *
 * Asks the services that the person uses, and those that the repository's announcement declares; "not held" when these
 * have nothing.
 */
export async function discoverOnOwnServices(
  { pubkey, identifier, list, known }: PrivateDiscovery,
  declaredServices: readonly string[],
): Promise<PrivateFinding | "not held"> {
  const own = sortedRelayUrlSet([...list.relayUrls, ...declaredServices, ...known.relays]);
  if (known.announcement) {
    if (!known.view)
      return unavailable("The cached private repository announcement could not be resolved safely.");
    const relays = [...known.relays, ...declaredRelays(known)];
    if (relays.length === 0)
      return unavailable("The private repository does not declare a repository relay.");
    const relayUrls = own.filter((relay) => relays.includes(relay));
    if (relayUrls.length === 0) return NO_ADMITTED_RELAY;
    return { status: "found", view: known.view, events: known.view.discoveredAnnouncements, relayUrls };
  }
  const finding = await lookOn(own, pubkey, identifier);
  return finding === "not held" && list.status === "loading" ? { status: "loading" } : finding;
}

/**
 * The same for services that only the page's address names. Anybody may have written that, to learn who reads what: they
 * are asked for nothing that the person's own services have.
 */
export async function discoverOnNamedServices(
  { pubkey, identifier, list, known }: PrivateDiscovery,
  { relays: services, mayBeMore }: PrivateServices,
): Promise<PrivateFinding> {
  const isInScope = known.isPrivate || known.wasPrivate;
  const isInDoubt = mayBeMore || list.status !== "ready" || list.mayHaveList === true;
  const absent = { status: "absent", isInDoubt } as const;
  const finding = await lookOn(services, pubkey, identifier);
  if (finding === "not held") {
    if (list.status === "ready" || (!isInScope && services.length === 0)) return absent;
    const reason =
      services.length > 0
        ? "The route hints did not contain this repository, and private-list discovery is unavailable. Public discovery was not attempted."
        : "Private Git service discovery is unavailable. Public repository discovery was not attempted.";
    return unavailable(list.error ?? reason);
  }
  // A stranger's service may hold copies of public announcements: it makes nobody's repository private.
  const isVouchedFor = finding.status !== "found" || isInScope || finding.view.isPrivate;
  return isVouchedFor ? finding : absent;
}

async function lookOn(
  relays: readonly string[],
  pubkey: string,
  identifier: string,
): Promise<PrivateFinding | "not held"> {
  const { announcements, home } = await walkMaintainers(pubkey, identifier, relays);
  if (announcements.length === 0) {
    return (await isWithinPrivateRepository(pubkey, identifier, relays))
      ? unavailable("This address leads to nothing in a private repository.")
      : "not held";
  }
  const events = [...announcements, ...(await findDeletions(announcements, identifier, home))];
  const view = resolveRepositoryView(events, pubkey, identifier);
  if (!view) return unavailable("The private repository announcement could not be resolved safely.");
  return { status: "found", view, events, relayUrls: home };
}

async function queryAll(relays: readonly string[], filters: Filter[]) {
  return Promise.all(
    relays.map(async (relay) => ({ relay, events: await queryPrivateRepositoryRelay(relay, filters) })),
  );
}

/**
 * Words behind the name of a repository that begin none of its pages are taken for a part of the name, such as those
 * of a mistyped address. They may be the path of a private file.
 */
async function isWithinPrivateRepository(
  pubkey: string,
  identifier: string,
  relays: readonly string[],
): Promise<boolean> {
  const words = identifier.split("/");
  const names = words.slice(1).map((_, i) => words.slice(0, i + 1).join("/"));
  if (names.length === 0) return false;
  const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey], "#d": names };
  const answers = await queryAll(relays, [filter]);
  return answers
    .flatMap(({ events }) => events)
    .some((event) => matchFilter(filter, event) && isPrivateRepoAnnouncement(event) && isValidEvent(event));
}

/**
 * Reads the announcements of the owner and of everybody who turns out to matter with them. Whom these name is asked only of
 * the relays that are home to the repository: they have the owner's copy, or are declared in one.
 */
async function walkMaintainers(owner: string, identifier: string, relays: readonly string[]) {
  const announcements = new Map<string, NostrEvent>();
  const answering = new Set<string>();
  const visited = new Set<string>();
  let home = relays;
  let frontier = [owner];
  while (frontier.length > 0) {
    for (const pubkey of frontier) visited.add(pubkey);
    const authors = new Set(frontier);
    const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: frontier, "#d": [identifier] };
    for (const { relay, events } of await queryAll(home, [filter])) {
      for (const event of events) {
        if (event.kind !== REPO_ANNOUNCEMENT_KIND || tagValue(event, "d") !== identifier) continue;
        if (!authors.has(event.pubkey) || !isValidEvent(event)) continue;
        answering.add(relay);
        announcements.set(event.id, event);
      }
    }
    const declared = new Set([...announcements.values()].flatMap(getRepoRelays));
    home = relays.filter((relay) => answering.has(relay) || declared.has(relay));
    const latest = latestAnnouncementsByIdentifier(announcements.values()).get(identifier);
    const people = peopleOfRepository(owner, (pubkey) => latest?.get(pubkey));
    frontier = [...people].filter((pubkey) => !visited.has(pubkey));
  }
  return { announcements: [...announcements.values()], home };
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

/** Keeps everything about a private repository apart from what is public, before anything else gets to see it. */
export function keepPrivate({ view, events, relayUrls }: Extract<PrivateFinding, { status: "found" }>): void {
  markRepositoryPrivate(view, events, relayUrls);
  for (const event of events) eventStore.add(event);
}
