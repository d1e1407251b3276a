import type { NostrEvent } from "applesauce-core/helpers/event";
import type { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { nextAppData } from "@/events/app-data/app-data-event";
import { NOTIFICATION_STATE_D_TAG } from "@/events/app-data/notification-events";
import { compareEventsByTime, type Dated } from "@/lib/newest-first";
import type { Marks, TimeOf } from "./marks";
import { type NotificationReadState, parseNotificationReadState, withChangedMarks } from "./read-state";

// The state as devices exchange it: encrypted by the key that they share, to itself.

/** The most that one encryption takes. */
const MOST_BYTES = 65_535;
// In JSON.
const BYTES_OF_ID = 67;
const BYTES_OF_TURN = 85;

const textOf = (state: NotificationReadState) => JSON.stringify({ ...state, v: state.v ?? 0 });

function shortened({ before, ids, turns }: Marks, mostTurns: number, mostIds: number, timeOf: TimeOf): Marks {
  // Nobody has marked these yet. Left out, they would count as marked, and in the end on all devices.
  const untouched = Object.entries(turns).filter(([, [level]]) => level === 0);
  const others = Object.entries(turns).flatMap(([id, turn]) =>
    turn[0] > 0 ? { id, created_at: turn[1], turn } : [],
  );
  return {
    before,
    ids: youngest(
      ids.map((id) => ({ id, created_at: timeOf(id) ?? 0 })),
      mostIds,
    ).map(({ id }) => id),
    turns: Object.fromEntries([
      ...untouched,
      ...youngest(others, mostTurns).map(({ id, turn }) => [id, turn]),
    ]),
  };
}

function youngest<Event extends Dated>(events: readonly Event[], most: number): readonly Event[] {
  return events.length > most ? events.toSorted((a, b) => compareEventsByTime(b, a)).slice(0, most) : events;
}

/**
 * What an event can hold of the state: of single marks those on the youngest events, which people see first. The others
 * stay on the devices that know of them.
 */
export function publishableState(state: NotificationReadState, timeOf: TimeOf): NotificationReadState {
  const withMost = (turns: number, readIds: number, archivedIds: number) =>
    withChangedMarks(
      state,
      (read) => shortened(read, turns, readIds, timeOf),
      (archived) => shortened(archived, turns, archivedIds, timeOf),
    );
  const roomBeside = (others: NotificationReadState) => Math.max(0, MOST_BYTES - textOf(others).length);
  const turns = Math.floor(roomBeside(withMost(0, 0, 0)) / BYTES_OF_TURN / 4);
  const half = Math.floor(roomBeside(withMost(turns, 0, 0)) / BYTES_OF_ID / 2);
  const leftBy = (others: readonly string[]) => 2 * half - Math.min(others.length, half);
  return withMost(turns, leftBy(state.ai), leftBy(state.ri));
}

export async function readStateEvent(
  event: NostrEvent,
  signer: PrivateKeySigner,
): Promise<NotificationReadState> {
  const text = event.content && (await signer.nip44.decrypt(event.pubkey, event.content));
  if (text === "") throw new Error("The encrypted notification state is empty");
  const content: unknown = JSON.parse(text);
  const state = parseNotificationReadState(content);
  const canBeJoined = typeof content === "object" && content !== null && "v" in content;
  // A client that knows but the first four fields replaces what it read, and leaves out the rest.
  return canBeJoined ? state : { ...state, v: event.created_at * 1000 };
}

export async function signStateEvent(
  state: NotificationReadState,
  previous: NostrEvent | undefined,
  signer: PrivateKeySigner,
): Promise<NostrEvent> {
  const text = textOf(state);
  if (text.length > MOST_BYTES) {
    throw new Error(
      "It names too many single notifications. Mark all as read, or archive all, to shorten it.",
    );
  }
  const content = await signer.nip44.encrypt(await signer.getPublicKey(), text);
  return nextAppData(NOTIFICATION_STATE_D_TAG, content, previous).sign(signer);
}
