import type { NostrEvent } from "applesauce-core/helpers/event";
import { matchFilter } from "applesauce-core/helpers/filter";
import { validateEvent } from "nostr-tools/pure";
import { NOTIFICATION_STATE_D_TAG, notificationStateFilter } from "@/events/app-data/notification-events";
import { APP_DATA_KIND } from "@/events/event-kinds";
import { recordNotificationSnapshot } from "../versions/version-history";
import type { LocalReadState, NotificationChange } from "./local-read-state";
import type { TimeOf } from "./marks";
import type { NotificationKey } from "./notification-key";
import { lastChange, pendingChangeKeyPrefix } from "./queued-changes";
import {
  DEFAULT_NOTIFICATION_READ_STATE,
  mergeReadStates,
  type NotificationReadState,
  readStatesEqual,
  sayingNoLess,
  saysMoreThan,
} from "./read-state";
import { publishableState, signStateEvent } from "./state-event";
import type { SyncDevice } from "./sync-device";
import { withReason } from "./sync-status";

/** What is known of the events that a state is about. */
export interface EventKnowledge {
  timeOf: TimeOf;
  /** Says the same in fewer words. */
  compact: NotificationChange;
}

/** Changes are published once nothing was changed for so long: people mark several in a row. */
const NOTIFICATION_PUBLISH_QUIET_MS = 5000;
/** Whoever made a change publishes it. The other windows and devices only do so if it hasn't by then. */
const PUBLISH_FOR_OTHERS_MS = 3000;

const publicationKey = (pubkey: string) => `notifications_publication:${pubkey}`;

/** Hands what is marked on this device to the others, from one of its windows. */
export class StatePublication {
  /** The key that signs, as soon as it is known. */
  #keyPubkey: string | undefined;
  /** The newest published version that the local state includes, and what it says. */
  #published: { id: string; state: NotificationReadState } | undefined;
  readonly #fromOtherWindows = new Set<string>();
  /** Nothing is published before, in milliseconds. */
  #quietUntil = 0;
  #quietTimer: ReturnType<typeof setTimeout> | undefined;
  /** The id of the last change that is queued, whichever window made it. */
  #lastChange: string | undefined;

  constructor(
    readonly local: LocalReadState,
    readonly knowledge: EventKnowledge,
    readonly device: SyncDevice,
    /** Has `publish` called again, when it is time. */
    readonly wake: () => void,
  ) {
    this.takeUpOtherWindows();
  }

  stop(): void {
    clearTimeout(this.#quietTimer);
  }

  /** Versions are signed with this key from now on; none of them is known yet. */
  turnTo(keyPubkey: string | undefined): void {
    this.#keyPubkey = keyPubkey;
    this.#published = undefined;
  }

  // What is to be published

  /** Something was changed in this window. */
  queueHasGrown(): void {
    this.#lastChange = lastChange(this.local.queue)?.id;
    this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS);
  }

  /** Whether the state says anything that the newest published version doesn't. */
  knowsMore(): boolean {
    const { state } = this.#published ?? { state: DEFAULT_NOTIFICATION_READ_STATE };
    const { timeOf } = this.knowledge;
    const own = publishableState(this.local.state, timeOf);
    const hasRoom =
      own.ri.length === this.local.state.ri.length && own.ai.length === this.local.state.ai.length;
    // Devices that know other events would never agree for which of their marks there is room.
    const news = hasRoom || this.local.queue.length > 0 ? own : { ...own, ri: [], ai: [] };
    return saysMoreThan(news, state, timeOf);
  }

  /** The same, once changes that somebody else has published are no longer queued. */
  hasWork(): boolean {
    const changes = this.local.queue;
    this.local.takeOver();
    if (this.knowsMore()) return true;
    this.local.forget(changes);
    return false;
  }

  includes(version: NostrEvent): boolean {
    return version.id === this.#published?.id;
  }

  /** Makes a version that was published elsewhere part of the local state. */
  join({ id }: NostrEvent, state: NotificationReadState): void {
    this.#published = { id, state };
    this.local.takeOver(mergeReadStates(this.local.state, state, this.knowledge.timeOf));
    // Another device didn't know of what was published before. All that did will say so: the first is enough.
    if (this.knowsMore() && this.local.queue.length === 0)
      this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS + Math.random() * PUBLISH_FOR_OTHERS_MS);
  }

  // Other windows

  /** Whether a storage key is one by which windows tell each other of changes and versions. */
  isOurs = (key: string): boolean =>
    key.startsWith(pendingChangeKeyPrefix(this.local.pubkey)) || key === publicationKey(this.local.pubkey);

  isFromOtherWindow({ id }: NostrEvent): boolean {
    return this.#fromOtherWindows.has(id);
  }

  takeUpOtherWindows(): void {
    this.local.takeOver();
    const last = lastChange(this.local.queue);
    if (last && last.id !== this.#lastChange) {
      const age = Math.max(0, Date.now() - last.changedAt);
      this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS + PUBLISH_FOR_OTHERS_MS - age);
    }
    this.#lastChange = last?.id;
    const event = this.#publishedByAnyWindow();
    if (!event || this.includes(event) || this.isFromOtherWindow(event)) return;
    this.#fromOtherWindows.add(event.id);
    this.device.store.add(event);
  }

  #tellOtherWindows(published: NostrEvent): void {
    try {
      this.device.storage.setItem(publicationKey(this.local.pubkey), JSON.stringify(published));
    } catch {
      // The storage is full; they get it from a relay.
    }
  }

  #publishedByAnyWindow(): NostrEvent | undefined {
    if (!this.#keyPubkey) return undefined;
    try {
      const text = this.device.storage.getItem(publicationKey(this.local.pubkey));
      const event: NostrEvent | null = JSON.parse(text ?? "null");
      return event && validateEvent(event) && matchFilter(notificationStateFilter(this.#keyPubkey), event)
        ? event
        : undefined;
    } catch {
      return undefined;
    }
  }

  /** Only one window of the device publishes anything at a time. */
  inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.device.inOrderAcrossWindows(`notifications-publish:${this.local.pubkey}`, work);
  }

  // When, and how

  #stayQuiet(forMs: number): void {
    this.#quietUntil = Date.now() + forMs;
    clearTimeout(this.#quietTimer);
    this.#quietTimer = setTimeout(this.wake, forMs);
  }

  /** Otherwise a timer runs. */
  #isQuiet(): boolean {
    const left = this.#quietUntil - Date.now();
    if (left <= 0) return true;
    // The clock may have been set back.
    this.#stayQuiet(Math.min(left, NOTIFICATION_PUBLISH_QUIET_MS + PUBLISH_FOR_OTHERS_MS));
    return false;
  }

  /** Gives the reason why it failed, for the person to read. Does nothing while more changes may follow. */
  async publish(key: NotificationKey, isCurrent: () => boolean): Promise<string | undefined> {
    if (!this.#isQuiet()) return undefined;
    const publishNext = () =>
      this.#publishNext(key, isCurrent).catch((error: unknown) =>
        withReason("Cross-device notification state could not be saved", error),
      );
    return this.inTurn(publishNext).catch((error: unknown) =>
      withReason("Notification publication coordination failed", error),
    );
  }

  async #publishNext({ signer, pubkey }: NotificationKey, isCurrent: () => boolean): Promise<undefined> {
    const { device, knowledge, local } = this;
    const newest = () => device.store.getReplaceable(APP_DATA_KIND, pubkey, NOTIFICATION_STATE_D_TAG);
    /** Another window or device may have been first, before this one's turn came or while it signed. */
    const isUpToDate = () => {
      this.takeUpOtherWindows();
      const isJoined = newest()?.id === this.#published?.id;
      if (!isJoined) this.wake();
      return isJoined && isCurrent() && this.#isQuiet();
    };
    if (!isUpToDate()) return;
    const { state } = local;
    const compact = knowledge.compact(state);
    const whole = this.#published ? sayingNoLess(compact, this.#published.state) : compact;
    const published = publishableState(whole, knowledge.timeOf);
    const event = await signStateEvent(published, newest(), signer);
    const changes = local.queue;
    if (!isUpToDate() || !readStatesEqual(local.state, state)) return;
    await device.publish(event, local.pubkey);
    if (!isCurrent()) return;
    this.#published = { id: event.id, state: published };
    device.store.add(event);
    this.#tellOtherWindows(event); // first: they would publish what is neither queued nor told
    local.forget(changes);
    if (readStatesEqual(local.state, state)) local.takeOver(compact);
    const times = { createdAt: event.created_at };
    void recordNotificationSnapshot(local.pubkey, published, "Produced version", event.id, times);
  }
}
