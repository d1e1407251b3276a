import { getZapRequest } from "applesauce-common/helpers/zap";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { AddressPointer, EventPointer } from "applesauce-core/helpers/pointers";
import { validateEvent } from "nostr-tools/pure";
import { concat, defer, ignoreElements, merge, type Observable, of, takeUntil, timer } from "rxjs";
import { getPrivateRelayUrls, isPrivateEvent } from "@/device/private-repository-registry";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import {
  COMMENT_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { readMailboxes } from "@/events/lists/mailboxes";
import { relaysToName } from "@/events/relay-hints";
import { getRepoRelays } from "@/events/repository/announcement";
import { listedTagValues, tagValues } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { isHex64 } from "@/lib/identifier-patterns";
import { normalizeRelayUrlList, uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { eventStore } from "../event-store";
import { privateRelaysOf, whereToAsk } from "../where-to-ask";
import { addressLoader } from "./address-loaders";
import { MOST_VISITS_FOR_ONE_REASON } from "./named-relays";

// Where an issue, a pull request or anything else may lie that isn't at hand. People have relays of their own, and what
// they publish goes there, to the repository, and to whom it concerns. So it is found through what others say of it.

export interface Whereabouts extends Pick<EventPointer, "relays" | "author"> {
  /** Who may have written it, or was sent it. */
  readonly people?: readonly string[];
  /** To which it may belong. */
  readonly repositories?: readonly RepoCoordinate[];
  /** No relay may hear of it but those named here. */
  readonly isPrivate?: true;
}

export type MissingEvent = Whereabouts & Pick<EventPointer, "id">;

/** Anybody may name hundreds. */
const MOST_PEOPLE = 4;
const MOST_REPOSITORIES = 3;
const MOST_RELAYS_OF_EACH = 5;
const MOST_TOLD_BY_EACH = 5;
const MOST_ROUNDS = 6;

/** An event as those describe it that name it. What private ones are about is private too: only their relays may hear of it. */
export function missingEvent(id: string, namedBy: Iterable<NostrEvent>): MissingEvent {
  const events = [...namedBy];
  const secret = events.filter(isPrivateEvent);
  if (secret.length > 0) {
    const senders = normalizeRelayUrlList(secret.flatMap((event) => privateRelaysOf(event) ?? []));
    return { id, relays: senders.length > 0 ? senders : getPrivateRelayUrls(), isPrivate: true };
  }
  const hintsIn = ({ tags }: NostrEvent) => tags.flatMap(([, value, relay]) => (value === id && relay) || []);
  const payments = events.flatMap((event) => paymentAskedFor(event) ?? []);
  const hints = toldInTurn([...events, ...payments], hintsIn);
  const toldOfPayment = toldInTurn(payments, (request) => listedTagValues(request, "relays"));
  return {
    id,
    relays: normalizeRelayUrlList([...hints, ...toldOfPayment, ...events.flatMap(relaysToName)]),
    people: toldInTurn(events, (event) => peopleBehind(id, event)),
    repositories: toldInTurn(events, repositoriesOf),
  };
}

/** Receipts are written by wallet services. Who paid was where the event is, and tells the relays that have to do with it. */
function paymentAskedFor(event: NostrEvent): NostrEvent | undefined {
  const request = event.kind === ZAP_RECEIPT_KIND ? getZapRequest(event) : undefined;
  return request && validateEvent(request) ? request : undefined;
}

/** What the events tell, first the first of each author: few are looked up, and a stranger may name dozens. */
function toldInTurn<Told>(
  events: readonly NostrEvent[],
  read: (event: NostrEvent) => readonly Told[],
): Told[] {
  const byAuthor = [...groupBy(events, ({ pubkey }) => pubkey).values()].map((own) =>
    unique(own.flatMap(read)),
  );
  const turns = Array.from({ length: MOST_TOLD_BY_EACH }, (_, turn) =>
    byAuthor.flatMap((told) => told.slice(turn, turn + 1)),
  );
  return unique(turns.flat());
}

/** Comments name the author of their thread; statuses and the like only whom they concern. */
function peopleBehind(id: string, event: NostrEvent): string[] {
  const { kind, tags } = event;
  const authors = tags.flatMap(([, value, , ...rest]) => (value === id ? rest.filter(isHex64) : []));
  const concerned = tagValues({ tags }, kind === COMMENT_KIND ? "P" : "p").filter(isHex64);
  return [...authors, ...concerned, (paymentAskedFor(event) ?? event).pubkey];
}

/**
 * The same in parts, one to look for when those before led nowhere: strangers who name an event besides may come before
 * whoever knows where it is.
 */
export function inRounds({
  id,
  author,
  people = [],
  repositories = [],
  relays = [],
}: MissingEvent): MissingEvent[] {
  const involved = unique([...(author ? [author] : []), ...people]);
  const rounds = Array.from({ length: MOST_ROUNDS }, (_, round) => {
    const part = <Named>(named: readonly Named[], size: number) =>
      named.slice(round * size, (round + 1) * size);
    return {
      id,
      relays: part(relays, MOST_VISITS_FOR_ONE_REASON),
      people: part(involved, MOST_PEOPLE),
      repositories: part(repositories, MOST_REPOSITORIES),
    };
  });
  return rounds.filter((round) => round.relays.length + round.people.length + round.repositories.length > 0);
}

type List = Pick<AddressPointer, "kind" | "pubkey"> & { readonly identifier?: string };

/** Which lists tell more: where the people write and read, and the relays of the repositories. */
function listsFor({ author, people = [], repositories = [] }: Whereabouts): List[] {
  const involved = unique([...(author ? [author] : []), ...people]).slice(0, MOST_PEOPLE);
  const announcements = repositories.slice(0, MOST_REPOSITORIES).flatMap((coordinate) => {
    const address = decodeRepoCoordinate(coordinate);
    return address ? { kind: REPO_ANNOUNCEMENT_KIND, ...address } : [];
  });
  return [
    ...announcements.filter((address) => whereToAsk(address) === "anywhere"), // somebody may name a private one in public
    ...involved.map((pubkey) => ({ kind: RELAY_LIST_KIND, pubkey })),
  ];
}

const storedList = ({ kind, pubkey, identifier }: List) =>
  eventStore.getReplaceable(kind, pubkey, identifier);

function relaysIn(list: NostrEvent | undefined): string[] {
  if (!list) return [];
  if (list.kind === REPO_ANNOUNCEMENT_KIND) return uniqueWebSocketRelayUrls(getRepoRelays(list));
  const { outboxes, inboxes } = readMailboxes(list);
  return unique([...outboxes, ...inboxes]);
}

/** Where the event may lie, as far as is known here: the relays for each reason by themselves. */
export function likelyRelays(whereabouts: Whereabouts): string[][] {
  const further = listsFor(whereabouts).map((list) =>
    relaysIn(storedList(list)).slice(0, MOST_RELAYS_OF_EACH),
  );
  return [uniqueWebSocketRelayUrls(whereabouts.relays ?? []), ...further];
}

const LISTS_WAIT_MS = 3000;

/** The same once the lists have been looked for that aren't known. */
export function findLikelyRelays(whereabouts: Whereabouts): Observable<string[][]> {
  return defer(() => {
    const unknown = listsFor(whereabouts).filter((list) => !storedList(list));
    const lookUps = merge(...unknown.map(addressLoader)).pipe(
      ignoreElements(),
      takeUntil(timer(LISTS_WAIT_MS)),
    );
    return concat(
      lookUps,
      defer(() => of(likelyRelays(whereabouts))),
    );
  });
}
