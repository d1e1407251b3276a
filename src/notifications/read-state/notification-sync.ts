import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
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
import { type WriterRelays, watchWriterRelays } from "@/nostr/read-before-write/writer-relays";
import { ClientRelay } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { recordNotificationSnapshot } from "../versions/version-history";
import { LocalReadState, type NotificationChange } from "./local-read-state";
import { type NotificationKey, NotificationKeyring } from "./notification-key";
import type { NotificationReadState } from "./read-state";
import {
  assessKeyCreatable,
  assessStateReadable,
  checkedRelays,
  notificationSyncWaitingStatus,
} from "./relay-readiness";
import { readStateEvent } from "./state-event";
import { type EventKnowledge, StatePublication } from "./state-publication";
import { type SyncDevice, thisDevice } from "./sync-device";
import { type NotificationSyncStatus, withReason } from "./sync-status";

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

const CACHE_READ_MS = 1000;

type Stage = NotificationSyncStatus["stage"];

/** Ends a step that has been overtaken: the synchronisation has stopped, or turned to another key. */
class Outdated extends Error {}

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
  readonly #publication: StatePublication;
  readonly #keyring: NotificationKeyring;
  readonly #companion: KeyCompanion | undefined;
  readonly #running = new Subscription();
  readonly #relays$ = new BehaviorSubject<readonly string[]>([]);
  #relaySets: WriterRelays | undefined;
  #reading: Reading | undefined;
  /** Versions from relays, by id, until they are in the history: when each came. */
  readonly #arrived = new Map<string, { event: NostrEvent; recordedAt: number }>();
  /** Versions from relays that are in the history. */
  readonly #downloaded = new Set<string>();
  /** Not tried again until something changes or somebody asks for it: a signer would prompt each time. */
  #failed: { envelope?: string; state?: string; publication?: string } = {};
  #isRunning = false;
  #isRunWanted = false;

  constructor(
    readonly pubkey: string,
    readState$: BehaviorSubject<NotificationReadState>,
    knowledge: EventKnowledge,
    readonly device: SyncDevice = thisDevice(),
    startCompanion?: (requestRun: () => void) => KeyCompanion,
  ) {
    this.#local = new LocalReadState(pubkey, readState$, device.storage);
    this.#publication = new StatePublication(this.#local, knowledge, device, () => this.#run());
    this.#keyring = new NotificationKeyring(pubkey, device);
    this.#companion = startCompanion?.(() => this.#run());
    this.#running.add(
      device.changesOfOtherWindows$.pipe(filter(this.#publication.isOurs)).subscribe(() => {
        this.#publication.takeUpOtherWindows();
        this.#run();
      }),
    );
    this.#running.add(
      watchWriterRelays(pubkey, device.store).subscribe((sets) => {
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
    this.#publication.stop();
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
    this.#publication.queueHasGrown();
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
    this.#publication.turnTo(keyPubkey);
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
        reconnect: false, // a version may have been signed long before it reached the relay
        retryCount: Number.POSITIVE_INFINITY,
        progress: reading.progress,
      }).subscribe((event) => {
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
    this.#publication.takeUpOtherWindows();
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
    const hasWork = this.#publication.hasWork();
    this.#showReady();
    if (!hasWork) return;
    const isCurrent = () => this.#isCurrent(reading);
    this.#failed.publication = await this.#during(reading, this.#publication.publish(key, isCurrent));
    if (this.#failed.publication) this.#pause("state", this.#failed.publication);
    else this.#showReady();
  }

  #reconcileCompanion(companion: KeyCompanion, reading: Reading, key: NotificationKey): Promise<void> {
    const isCurrent = () =>
      this.#isCurrent(reading) &&
      this.#newest(this.pubkey, NOTIFICATION_KEY_D_TAG)?.id === key.envelopeEventId &&
      this.#relaySets !== undefined &&
      assessStateReadable(this.#relaySets, reading.progress).met;
    return companion.reconcile(key.signer, isCurrent);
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
    if (!this.#publication.knowsMore() && !this.#companion?.keyRequested()) {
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
    const making = this.#publication.inTurn(() => this.#keyring.resolveNotificationKey(undefined, mayCreate));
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
    if (!newest || this.#publication.includes(newest)) return true;
    if (this.#failed.state === newest.id) {
      this.#pause(
        "state",
        "The encrypted notification read/archive state could not be decrypted. Local controls still work, but cross-device state sync is paused.",
      );
      return false;
    }
    try {
      const state = await this.#during(reading, readStateEvent(newest, signer));
      const source = this.#publication.isFromOtherWindow(newest) ? "Other window version" : "Cached version";
      if (!this.#downloaded.has(newest.id)) {
        const times = { createdAt: newest.created_at };
        void recordNotificationSnapshot(this.pubkey, state, source, newest.id, times);
      }
      this.#publication.join(newest, state);
      return true;
    } catch (error) {
      if (error instanceof Outdated) throw error;
      this.#failed.state = newest.id;
      this.#pause("state", withReason("The encrypted notification state could not be decrypted", error));
      return false;
    }
  }
}
