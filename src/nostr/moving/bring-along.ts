import { isPrivateCoordinate, isPrivateRelay } from "@/device/private-repository-registry";
import { sharedList } from "@/device/settings";
import {
  decodeRepoCoordinate,
  type RepoCoordinate,
  repoCoordinate,
  repoCoordinatesIn,
} from "@/events/coordinates";
import { deletionsOf } from "@/events/discussion/deletion-request";
import { filtersOfAddressed } from "@/events/items/addressed-events";
import { itemsOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import { inOrderAcrossWindows } from "@/lib/in-order";
import { isRecord } from "@/lib/is-record";
import { unixNow } from "@/lib/newest-first";
import { unique, without } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import type { RelayGroupId } from "../outbox/relay-group-id";
import { resolveRelayGroup } from "../outbox/resolve-relay-group";
import { Courier } from "./courier";
import {
  filtersOfActivity,
  filtersOfItems,
  filtersOfNewestRuns,
  filtersOfRepository,
  filtersOfSigned,
  MOST_AT_ONCE,
} from "./what-comes-along";

const ITEMS_AT_ONCE = 100;

/** People leave relays that are away for an hour, and others that are gone for good. */
const GIVEN_UP_AFTER_S = 7 * 86_400;

/** Somebody has other relays than before, or a repository of theirs. */
interface Move {
  readonly pubkey: string;
  /** All under which the repository goes, or ever went; none when people change where they read and write themselves. */
  readonly copies: readonly RepoCoordinate[];
  /** The relays of before that haven't told yet what they hold. Some may still be in use. */
  readonly before: readonly string[];
  /** Unix seconds. */
  readonly since: number;
}

/** People close the page when they are done: the next one goes on with these. */
const unfinishedMoves = sharedList<Move>("brambleport:moves", [], parseMoves);

function parseMoves(text: string): Move[] {
  const moves: unknown = JSON.parse(text);
  if (!Array.isArray(moves)) throw new Error("The stored value is not a list of moves");
  const textsIn = (list: unknown) =>
    Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [];
  return moves.flatMap((move) => {
    if (!isRecord(move) || typeof move.pubkey !== "string" || typeof move.since !== "number") return [];
    const copies = repoCoordinatesIn(textsIn(move.copies));
    return { pubkey: move.pubkey, copies, before: textsIn(move.before), since: move.since };
  });
}

/**
 * New visitors ask the relays of today. Whoever changes them, for themselves or for a repository, brings there what only those
 * of before have. Nobody has to wait for it.
 */
export async function bringAlong(
  pubkey: string,
  copies: readonly RepoCoordinate[],
  relaysBefore: readonly string[],
): Promise<void> {
  const before = relaysBefore.filter((relay) => !isPrivateRelay(relay));
  if (before.length === 0 || copies.some(isPrivateCoordinate)) return;
  const move: Move = { pubkey, copies, before, since: unixNow() };
  unfinishedMoves.next([...unfinishedMoves.value, move]);
  await finish(move);
}

/** Goes on with what the last page didn't come to. */
export async function bringRest(pubkey: string): Promise<void> {
  await Promise.all(unfinishedMoves.value.filter((move) => move.pubkey === pubkey).map(finish));
}

/** One after the other: whoever moves in two steps takes the second from where the first has led. */
function finish(move: Move): Promise<void> {
  const text = JSON.stringify(move);
  const isThisOne = (other: Move) => JSON.stringify(other) === text;
  return inOrderAcrossWindows("brambleport:moving", async () => {
    if (!unfinishedMoves.value.some(isThisOne)) return;
    const before = await bringFrom(move);
    const isOver = before.length === 0 || move.since + GIVEN_UP_AFTER_S < unixNow();
    const others = unfinishedMoves.value.filter((other) => !isThisOne(other));
    unfinishedMoves.next(isOver ? others : [...others, { ...move, before }]);
  });
}

/** Gives the relays that were left and have to be asked again. */
async function bringFrom({ pubkey, copies, before }: Move): Promise<readonly string[]> {
  const repository = decodeRepoCoordinate(copies[0]);
  // Their own copy leads to today's relays. Those of people who have gone go on naming the former ones.
  const groups: readonly RelayGroupId[] = repository
    ? [repoCoordinate(pubkey, repository.identifier)]
    : [`outbox:${pubkey}`, `inbox:${pubkey}`];
  const places = unique((await Promise.all(groups.map((group) => resolveRelayGroup(group)))).flat());
  if (places.length === 0) return before;
  const joined = without(places, before);
  // Most relays are left because they are gone. Whichever joins gets all that there is as long as the others can tell it.
  const [from, to] = joined.length > 0 ? [before, joined] : [without(before, places), places];
  if (from.length === 0) return [];
  const courier = new Courier(from, to);
  await (copies.length > 0 ? bringRepository(courier, copies, pubkey) : bringOwn(courier, pubkey));
  // Those that stay are asked by everybody.
  return without(courier.hasDelivered ? courier.silent : from, places);
}

async function bringRepository(
  courier: Courier,
  copies: readonly RepoCoordinate[],
  pubkey: string,
): Promise<void> {
  const items = await courier.bring(filtersOfItems(copies));
  for (const part of slicesOf(items, ITEMS_AT_ONCE))
    await courier.bring(filtersOfActivity(part.map(({ id }) => id)));
  const refused = [...courier.refused];
  await courier.bring(filtersOfRepository(copies));
  await courier.bring(filtersOfNewestRuns(copies));
  // Git servers may take only what names a copy that they have, and a former lead's stays behind. Visitors look for issues
  // where maintainers read, too.
  await new Courier([], await resolveRelayGroup(`inbox:${pubkey}`)).deliver(refused);
}

async function bringOwn(courier: Courier, pubkey: string): Promise<void> {
  await courier.bring(filtersOfSigned(pubkey));
  const received = await courier.bring(filtersOfAddressed(pubkey, MOST_AT_ONCE));
  // An item's author is among those whom its comments and statuses name.
  const named = new Set(received.flatMap((event) => [...tagValues(event, "P"), ...tagValues(event, "p")]));
  // People would go on being told of what was said on an item that is gone.
  for (const ids of slicesOf(unique(received.flatMap(itemsOf)), ITEMS_AT_ONCE))
    await courier.bring(deletionsOf(ids), (deletion) => named.has(deletion.pubkey));
}
