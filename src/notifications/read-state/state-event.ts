import type { NostrEvent } from "applesauce-core/helpers/event";
import type { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { nextAppData } from "@/events/app-data/app-data-event";
import { NOTIFICATION_STATE_D_TAG } from "@/events/app-data/notification-events";
import type { TimeOf } from "./marks";
import { type NotificationReadState, parseNotificationReadState } from "./read-state";

// The state as devices exchange it: encrypted by the key that they share, to itself.

/** The most that one encryption takes. */
const MOST_BYTES = 65_535;
const BYTES_OF_ID = 67; // in JSON

const textOf = (state: NotificationReadState) => JSON.stringify({ ...state, v: state.v ?? 0 });

/** What an event can hold of the state. Of too many single marks the youngest wait until time has passed others. */
export function publishableState(state: NotificationReadState, timeOf: TimeOf): NotificationReadState {
  const room = MOST_BYTES - textOf({ ...state, ri: [], ai: [] }).length;
  const mostIds = Math.max(0, Math.floor(room / BYTES_OF_ID / 2));
  const oldest = (ids: string[]) => {
    if (ids.length <= mostIds) return ids;
    const times = new Map(ids.map((id) => [id, timeOf(id) ?? 0]));
    return ids
      .toSorted((a, b) => (times.get(a) ?? 0) - (times.get(b) ?? 0) || (a < b ? -1 : 1))
      .slice(0, mostIds);
  };
  return { ...state, ri: oldest(state.ri), ai: oldest(state.ai) };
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
