import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { validateEvent } from "nostr-tools/pure";
import { BehaviorSubject, filter, Subscription } from "rxjs";
import {
  NOTIFICATION_KEY_D_TAG,
  NOTIFICATION_STATE_D_TAG,
  notificationKeyFilter,
  notificationStateFilter,
} from "@/events/app-data/notification-events";
import { APP_DATA_KIND, RELAY_LIST_KIND } from "@/events/event-kinds";
import { isDoneWithin } from "@/lib/done-within";
import { isValidEvent } from "@/nostr/event-store";
import { ClientRelay } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { recordNotificationSnapshot } from "../versions/version-history";
import { LocalReadState, type NotificationChange } from "./local-read-state";
import type { TimeOf } from "./marks";
import { type NotificationKey, NotificationKeyring } from "./notification-key";
import { lastChange, pendingChangeKeyPrefix } from "./queued-changes";
import {
  DEFAULT_NOTIFICATION_READ_STATE,
  mergeReadStates,
  type NotificationReadState,
  readStatesEqual,
  saysMoreThan,
} from "./read-state";
import {
  assessKeyCreatable,
  assessStateReadable,
  checkedRelays,
  type NotificationRelaySets,
  notificationSyncWaitingStatus,
  watchNotificationRelaySets,
} from "./relay-readiness";
import { readStateEvent, signStateEvent } from "./state-event";
import { type SyncDevice, thisDevice } from "./sync-device";
import type { NotificationSyncStatus } from "./sync-status";

/** What is known of the events that a state is about. */
export interface EventKnowledge {
  timeOf: TimeOf;
  /** Says the same in fewer words. */
  compact: NotificationChange;
}

/** Something else that a person's devices share with the same key, once the same relays are read. */
export interface KeyCompanion {
  /** What it asks relays for. */
  filterFor: (keyPubkey: string) => Filter;
  /** Hears what the key is still waited for, or that there is none and nothing needs one. */
  availability: (news: { status: NotificationSyncStatus["status"] | "local"; message: string }) => void;
  /** Whether it needs a key although no notification was ever marked. */
  keyRequested: () => boolean;
  enable: () => void;
  retry: () => void;
  reconcile: (signer: PrivateKeySigner, isCurrent: () => boolean) => Promise<void>;
  stop: () => void;
}

/** Changes are published once nothing was changed for so long: people mark several in a row. */
export const NOTIFICATION_PUBLISH_QUIET_MS = 5000;
/** Whoever made a change publishes it. The other windows and devices only do so if it hasn't by then. */
const PUBLISH_FOR_OTHERS_MS = 3000;
const CACHE_READ_MS = 1000;

const publicationKey = (pubkey: string) => `notifications_publication:${pubkey}`;

type Stage = NotificationSyncStatus["stage"];

/** Ends a step that has been overtaken: the synchronisation has stopped, or turned to another key. */
class Outdated extends Error {}

/** A sentence, with the reason behind it if the error gives one. */
function withReason(sentence: string, error: unknown): string {
  return error instanceof Error && error.message ? `${sentence}: ${error.message}` : `${sentence}.`;
}

/** What is being read for one key, or for none while it isn't known. */
interface Reading {
  keyPubkey: string | undefined;
  progress: RelayProgress;
  /** Settles once the device has said what it holds. */
  cacheIsRead: Promise<unknown>;
  running: Subscription;
  /** Whether the device was asked once more, before a key is made. */
  isCheckedForCreation: boolean;
}

/**
 * Keeps the read state the same on all devices of a person and in all windows of this one. Changes count at once, and
 * are published some seconds later. What others publish is joined with what is known here.
 */
export class NotificationSync {
  readonly state$ = new BehaviorSubject<NotificationSyncStatus>({
    status: "checking",
    stage: "envelope",
    message: "Checking your encrypted notification state...",
    pendingChanges: false,
  });
  readonly #local: LocalReadState;
  readonly #keyring: NotificationKeyring;
  readonly #companion: KeyCompanion | undefined;
  readonly #running = new Subscription();
  readonly #relays$ = new BehaviorSubject<readonly string[]>([]);
  #relaySets: NotificationRelaySets | undefined;
  #reading: Reading | undefined;
  /** The newest published version that the state includes, and what it says. */
  #published: { id: string; state: NotificationReadState } | undefined;
  /** Versions from relays, by id, until they are in the history: when each came. */
  readonly #arrived = new Map<string, { event: NostrEvent; recordedAt: number }>();
  /** Versions from relays that are in the history. */
  readonly #downloaded = new Set<string>();
  readonly #fromOtherWindows = new Set<string>();
  /** Not tried again until something changes or somebody asks for it: a signer would prompt each time. */
  #failed: { envelope?: string; state?: string; publication?: string } = {};
  /** Nothing is published before, in milliseconds. */
  #quietUntil = 0;
  /** The id of the last change that is queued, whichever window made it. */
  #lastChange: string | undefined;
  #quietTimer: ReturnType<typeof setTimeout> | undefined;
  #isRunning = false;
  #isRunWanted = false;

  constructor(
    readonly pubkey: string,
    readState$: BehaviorSubject<NotificationReadState>,
    readonly knowledge: EventKnowledge,
    readonly device: SyncDevice = thisDevice(),
    startCompanion?: (requestRun: () => void) => KeyCompanion,
  ) {
    this.#local = new LocalReadState(pubkey, readState$, device.storage);
    this.#keyring = new NotificationKeyring(pubkey, device);
    this.#companion = startCompanion?.(() => this.#run());
    this.#takeUpOtherWindows();
    const isOurs = (key: string) =>
      key.startsWith(pendingChangeKeyPrefix(pubkey)) || key === publicationKey(pubkey);
    this.#running.add(
      device.changesOfOtherWindows$.pipe(filter(isOurs)).subscribe(() => {
        this.#takeUpOtherWindows();
        this.#run();
      }),
    );
    this.#running.add(
      watchNotificationRelaySets(device.store, pubkey).subscribe((sets) => {
        this.#relaySets = sets;
        this.#relays$.next([...sets.outboxes, ...sets.fallbacks]);
        this.#run();
      }),
    );
    // The key of the last visit tells whose events to ask for.
    void this.#keyring.cachedPubkey().then((keyPubkey) => {
      if (!this.#running.closed) this.#read(keyPubkey);
    });
  }

  stop(): void {
    this.#running.unsubscribe();
    this.#endReading();
    clearTimeout(this.#quietTimer);
    this.#companion?.stop();
    this.state$.complete();
  }

  enableRepoSelectionSync(): void {
    if (!this.#running.closed) this.#companion?.enable();
  }

  /** Makes a change at once, and queues it for the other devices. Says whether it could be kept. */
  enqueue(change: NotificationChange, replace = false): boolean {
    if (this.#running.closed) return false;
    try {
      if (!this.#local.change(change, replace)) return true;
    } catch {
      this.#pause(
        "state",
        "This notification change could not be saved in browser storage. Free storage space and try the action again.",
      );
      return false;
    }
    this.#lastChange = lastChange(this.#local.queue)?.id;
    this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS);
    if (this.state$.value.status === "ready") this.#showReady();
    else this.#show(this.state$.value); // that something is pending now
    return true;
  }

  /** Tries again what has failed, and relays that were given up. */
  retry(): void {
    if (this.#running.closed) return;
    const wasWaitingForRelays = this.state$.value.checkedRelays !== undefined;
    const keyPubkey = this.#reading?.keyPubkey;
    this.#failed = {};
    this.#companion?.retry();
    this.#show({
      status: "checking",
      stage: keyPubkey ? "state" : "envelope",
      message: "Retrying encrypted notification state sync...",
    });
    if (!wasWaitingForRelays) {
      this.#run();
      return;
    }
    for (const url of this.#relays$.value) {
      const relay = this.device.pool.relay(url);
      if (relay instanceof ClientRelay) relay.connectNow();
    }
    this.#read(keyPubkey);
  }

  // What other windows have changed or published

  #takeUpOtherWindows(): void {
    this.#local.takeOver();
    const last = lastChange(this.#local.queue);
    if (last && last.id !== this.#lastChange) {
      const age = Math.max(0, Date.now() - last.changedAt);
      this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS + PUBLISH_FOR_OTHERS_MS - age);
    }
    this.#lastChange = last?.id;
    const event = this.#publishedByAnyWindow();
    if (!event || event.id === this.#published?.id || this.#fromOtherWindows.has(event.id)) return;
    this.#fromOtherWindows.add(event.id);
    this.device.store.add(event);
  }

  #tellOtherWindows(published: NostrEvent): void {
    try {
      this.device.storage.setItem(publicationKey(this.pubkey), JSON.stringify(published));
    } catch {
      // The storage is full; they get it from a relay.
    }
  }

  #publishedByAnyWindow(): NostrEvent | undefined {
    const { keyPubkey } = this.#reading ?? {};
    if (!keyPubkey) return undefined;
    try {
      const event: NostrEvent | null = JSON.parse(
        this.device.storage.getItem(publicationKey(this.pubkey)) ?? "null",
      );
      return event && validateEvent(event) && matchFilter(notificationStateFilter(keyPubkey), event)
        ? event
        : undefined;
    } catch {
      return undefined;
    }
  }

  #stayQuiet(forMs: number): void {
    this.#quietUntil = Date.now() + forMs;
    clearTimeout(this.#quietTimer);
    this.#quietTimer = setTimeout(() => this.#run(), forMs);
  }

  /** Otherwise a timer runs. */
  #isQuiet(): boolean {
    const left = this.#quietUntil - Date.now();
    if (left <= 0) return true;
    // The clock may have been set back.
    this.#stayQuiet(Math.min(left, NOTIFICATION_PUBLISH_QUIET_MS + PUBLISH_FOR_OTHERS_MS));
    return false;
  }

  // Telling how it goes

  #show({ status, stage, message, checkedRelays }: Omit<NotificationSyncStatus, "pendingChanges">): void {
    const pendingChanges = this.#local.queue.length > 0;
    const next = { status, stage, message, pendingChanges, ...(checkedRelays && { checkedRelays }) };
    if (JSON.stringify(next) !== JSON.stringify(this.state$.value)) this.state$.next(next);
    if (stage === "envelope" || checkedRelays) this.#companion?.availability(next);
  }

  #pause(stage: Stage, message: string): void {
    this.#show({ status: "paused", stage, message });
  }

  #showReady(): void {
    this.#show({
      status: "ready",
      stage: "state",
      message:
        this.#local.queue.length > 0
          ? "Cross-device notification state is ready; local changes are queued."
          : "Cross-device notification state is up to date.",
    });
  }

  /** Whether the relays allow to go on. Otherwise it shows which are waited for. */
  #mayGoOn(stage: Stage, assess: typeof assessStateReadable, { progress }: Reading): boolean {
    if (!this.#relaySets) return false;
    const assessment = assess(this.#relaySets, progress);
    if (assessment.met) return true;
    this.#show({
      ...notificationSyncWaitingStatus(stage, assessment, assess === assessKeyCreatable ? "create" : "check"),
      checkedRelays: checkedRelays(this.pubkey, this.#relaySets, progress),
    });
    return false;
  }

  // Reading

  #endReading(): void {
    this.#reading?.running.unsubscribe();
    this.#reading?.progress.end();
  }

  /** Follows the envelope of the key, and what is signed with the key. */
  #read(keyPubkey: string | undefined): void {
    this.#endReading();
    this.#published = undefined;
    const { store, pool } = this.device;
    const filters = [
      notificationKeyFilter(this.pubkey),
      ...(keyPubkey ? [notificationStateFilter(keyPubkey)] : []),
      ...(keyPubkey && this.#companion ? [this.#companion.filterFor(keyPubkey)] : []),
    ];
    const reading: Reading = {
      keyPubkey,
      progress: new RelayProgress(),
      cacheIsRead: this.#readCache(filters),
      running: new Subscription(),
      isCheckedForCreation: false,
    };
    this.#reading = reading;
    reading.running.add(reading.progress.changes$.subscribe(() => this.#run()));
    reading.running.add(store.filters(filters, true).subscribe(() => this.#run()));
    reading.running.add(
      resilientSubscription(pool, this.#relays$, filters, {
        settle: false,
        reconnect: false, // a version may have been signed long before it reached the relay
        retryCount: Number.POSITIVE_INFINITY,
        progress: reading.progress,
      }).subscribe((event) => {
        if (event === "EOSE") return;
        if (this.#isNewVersion(event, keyPubkey))
          this.#arrived.set(event.id, { event, recordedAt: Date.now() });
        store.add(event);
      }),
    );
    this.#run();
  }

  #isNewVersion(event: NostrEvent, keyPubkey: string | undefined): boolean {
    if (keyPubkey === undefined || this.#downloaded.has(event.id) || this.#arrived.has(event.id))
      return false;
    return matchFilter(notificationStateFilter(keyPubkey), event) && isValidEvent(event);
  }

  async #readCache(filters: Filter[]): Promise<void> {
    const reading = this.device.readCache(filters).then((events) => {
      for (const event of events) this.device.store.add(event);
    });
    await isDoneWithin(CACHE_READ_MS, reading).catch(() => {});
  }

  #newest(pubkey: string, identifier: string): NostrEvent | undefined {
    return this.device.store.getReplaceable(APP_DATA_KIND, pubkey, identifier);
  }

  // One step after the other

  /** Runs never overlap, and all that ask for one meanwhile share the next. */
  #run(): void {
    this.#isRunWanted = true;
    if (!this.#isRunning) void this.#runSteps();
  }

  async #runSteps(): Promise<void> {
    this.#isRunning = true;
    while (this.#isRunWanted && !this.#running.closed) {
      this.#isRunWanted = false;
      try {
        await this.#step();
      } catch (error) {
        if (!(error instanceof Outdated)) console.warn("[notifications] Synchronisation failed:", error);
      }
    }
    this.#isRunning = false;
  }

  #isCurrent(reading: Reading): boolean {
    return !this.#running.closed && this.#reading === reading;
  }

  /** What comes of something that takes time, if it still matters by then. */
  async #during<T>(reading: Reading, work: Promise<T>): Promise<T> {
    const [outcome] = await Promise.allSettled([work]);
    if (!this.#isCurrent(reading)) throw new Outdated();
    if (outcome.status === "rejected") throw outcome.reason;
    return outcome.value;
  }

  async #step(): Promise<void> {
    this.#takeUpOtherWindows();
    const reading = this.#reading;
    if (!reading) return;
    await this.#during(reading, reading.cacheIsRead);
    const key = await this.#findKey(reading);
    if (!key) return;
    if (key.pubkey !== reading.keyPubkey) return this.#read(key.pubkey);
    await this.#recordArrived(reading, key);
    if (!this.#mayGoOn("state", assessStateReadable, reading)) return;
    if (this.#companion) await this.#during(reading, this.#reconcileCompanion(this.#companion, reading, key));
    if (!(await this.#joinNewestVersion(reading, key))) return;
    if (this.#failed.publication) return this.#pause("state", this.#failed.publication);
    const changes = this.#local.queue;
    this.#local.takeOver();
    const isPublished = !this.#knowsMore();
    if (isPublished) this.#local.forget(changes);
    this.#showReady();
    if (!isPublished) await this.#publish(reading, key);
  }

  #reconcileCompanion(companion: KeyCompanion, reading: Reading, key: NotificationKey): Promise<void> {
    const isCurrent = () =>
      this.#isCurrent(reading) &&
      this.#newest(this.pubkey, NOTIFICATION_KEY_D_TAG)?.id === key.envelopeEventId &&
      this.#relaySets !== undefined &&
      assessStateReadable(this.#relaySets, reading.progress).met;
    return companion.reconcile(key.signer, isCurrent);
  }

  /** Whether the state says anything that the newest published version doesn't. */
  #knowsMore(): boolean {
    const published = this.#published?.state ?? DEFAULT_NOTIFICATION_READ_STATE;
    return saysMoreThan(this.#local.state, published, this.knowledge.timeOf);
  }

  async #findKey(reading: Reading): Promise<NotificationKey | undefined> {
    const envelope = this.#newest(this.pubkey, NOTIFICATION_KEY_D_TAG);
    const target = envelope?.id ?? "absent";
    if (this.#failed.envelope === target) {
      // Of a key that could not be made, the reason goes on showing.
      if (envelope) {
        this.#pause(
          "envelope",
          "The encrypted notification key could not be decrypted. Local notification controls still work, but cross-device state sync is paused.",
        );
      }
      return undefined;
    }
    try {
      const key = await this.#during(reading, this.#keyring.resolveNotificationKey(envelope));
      return key ?? (await this.#makeKey(reading));
    } catch (error) {
      if (error instanceof Outdated) throw error;
      this.#failed.envelope = target;
      const failure = envelope
        ? "The encrypted notification key could not be decrypted"
        : "The notification key could not be created";
      this.#pause("envelope", withReason(failure, error));
      return undefined;
    }
  }

  /** Only once there is something to share, and when no other device can have made one. */
  async #makeKey(reading: Reading): Promise<NotificationKey | undefined> {
    if (!this.#mayGoOn("envelope", assessStateReadable, reading)) return undefined;
    if (!this.#knowsMore() && !this.#companion?.keyRequested()) {
      this.#companion?.availability({
        status: "local",
        message: "Repository ordering is stored on this device.",
      });
      this.#showReady();
      return undefined;
    }
    if (!this.#mayGoOn("envelope", assessKeyCreatable, reading)) return undefined;
    if (!reading.isCheckedForCreation) {
      const relayList = { kinds: [RELAY_LIST_KIND], authors: [this.pubkey] };
      await this.#during(reading, this.#readCache([notificationKeyFilter(this.pubkey), relayList]));
      reading.isCheckedForCreation = true;
      this.#run(); // it may have been there
      return undefined;
    }
    const mayCreate = () =>
      this.#isCurrent(reading) &&
      this.#newest(this.pubkey, NOTIFICATION_KEY_D_TAG) === undefined &&
      this.#mayGoOn("envelope", assessKeyCreatable, reading);
    // Of two windows the second finds the key that the first has made.
    const making = this.#inTurn(() => this.#keyring.resolveNotificationKey(undefined, mayCreate));
    return this.#during(reading, making);
  }

  async #recordArrived(reading: Reading, { signer, pubkey }: NotificationKey): Promise<void> {
    for (const [id, { event, recordedAt }] of this.#arrived) {
      this.#arrived.delete(id);
      if (event.pubkey !== pubkey) continue;
      try {
        const state = await this.#during(reading, readStateEvent(event, signer));
        this.#downloaded.add(id);
        const times = { recordedAt, createdAt: event.created_at };
        void recordNotificationSnapshot(this.pubkey, state, "Downloaded version", id, times);
      } catch (error) {
        if (error instanceof Outdated) throw error; // one that can't be read is no version to go back to
      }
    }
  }

  /** Says whether the newest version is part of the state now. */
  async #joinNewestVersion(reading: Reading, { signer, pubkey }: NotificationKey): Promise<boolean> {
    const newest = this.#newest(pubkey, NOTIFICATION_STATE_D_TAG);
    if (!newest || newest.id === this.#published?.id) return true;
    if (this.#failed.state === newest.id) {
      this.#pause(
        "state",
        "The encrypted notification read/archive state could not be decrypted. Local controls still work, but cross-device state sync is paused.",
      );
      return false;
    }
    try {
      const state = await this.#during(reading, readStateEvent(newest, signer));
      const source = this.#fromOtherWindows.has(newest.id) ? "Other window version" : "Cached version";
      if (!this.#downloaded.has(newest.id)) {
        const times = { createdAt: newest.created_at };
        void recordNotificationSnapshot(this.pubkey, state, source, newest.id, times);
      }
      this.#published = { id: newest.id, state };
      this.#local.takeOver(mergeReadStates(this.#local.state, state, this.knowledge.timeOf));
      // Another device didn't know of what was published before. All that did will say so: the first is enough.
      if (this.#knowsMore() && this.#local.queue.length === 0)
        this.#stayQuiet(NOTIFICATION_PUBLISH_QUIET_MS + Math.random() * PUBLISH_FOR_OTHERS_MS);
      return true;
    } catch (error) {
      if (error instanceof Outdated) throw error;
      this.#failed.state = newest.id;
      this.#pause("state", withReason("The encrypted notification state could not be decrypted", error));
      return false;
    }
  }

  // Publishing

  /** Only one window of the device publishes anything at a time. */
  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.device.inOrderAcrossWindows(`notifications-publish:${this.pubkey}`, work);
  }

  async #publish(reading: Reading, key: NotificationKey): Promise<void> {
    if (!this.#isQuiet()) return;
    try {
      await this.#inTurn(async () => {
        try {
          await this.#publishInTurn(reading, key);
        } catch (error) {
          if (error instanceof Outdated) return;
          this.#failed.publication = withReason("Cross-device notification state could not be saved", error);
          this.#pause("state", this.#failed.publication);
        }
      });
    } catch (error) {
      this.#failed.publication = withReason("Notification publication coordination failed", error);
      this.#pause("state", this.#failed.publication);
    }
  }

  async #publishInTurn(reading: Reading, { signer, pubkey }: NotificationKey): Promise<void> {
    const { device, knowledge } = this;
    /** Another window or device may have been first, before this one's turn came or while it signed. */
    const isUpToDate = () => {
      this.#takeUpOtherWindows();
      const isJoined = this.#newest(pubkey, NOTIFICATION_STATE_D_TAG)?.id === this.#published?.id;
      if (!isJoined) this.#run();
      return isJoined && this.#isCurrent(reading) && this.#isQuiet();
    };
    if (!isUpToDate()) return;
    const state = this.#local.state;
    const published = knowledge.compact(state);
    const previous = this.#newest(pubkey, NOTIFICATION_STATE_D_TAG);
    const event = await signStateEvent(published, previous, signer);
    const changes = this.#local.queue;
    if (!isUpToDate() || !readStatesEqual(this.#local.state, state)) return;
    await this.#during(reading, device.publish(event, this.pubkey));
    this.#published = { id: event.id, state: published };
    device.store.add(event);
    this.#tellOtherWindows(event); // first: they would publish what is neither queued nor told
    this.#local.forget(changes);
    if (readStatesEqual(this.#local.state, state)) this.#local.takeOver(published);
    const times = { createdAt: event.created_at };
    void recordNotificationSnapshot(this.pubkey, published, "Produced version", event.id, times);
    this.#showReady();
  }
}
