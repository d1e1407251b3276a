/*
 * Keeps a person's repository selections in step across devices through one encrypted app data
 * event. Each reconcile first merges the newest copy into the local store, then compares the local
 * document with what that copy said and publishes it if they differ, at once or after a delay.
 * Changes in the store, the delay timer and a finished publish don't reconcile by themselves: they
 * call requestRun to ask for the next run. An error pauses syncing until retry clears it, while
 * the local store keeps its selections.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { type Subscription, skip } from "rxjs";
import { nextAppData } from "@/events/app-data/app-data-event";
import {
  EMPTY_SELECTIONS,
  parseRepoSelectionDocument,
  REPO_SELECTIONS_D_TAG,
  type RepoSelectionDocument,
  repoSelectionsFilter,
} from "@/events/app-data/repository-ordering-event";
import { APP_DATA_KIND } from "@/events/event-kinds";
import { messageOf } from "@/lib/error-message";
import type { KeyCompanion } from "../read-state/notification-sync";
import type { SyncDevice } from "../read-state/sync-device";
import { withoutDecayed } from "./selection-scores";
import { type RepoOrderingStatus, type RepoSelectionStore, repoSelectionStoreFor } from "./selection-store";

/** People open several repositories in a row, and no other device is in a hurry to know. */
export const ORDERING_PUBLISH_DELAY_MS = 3 * 60_000;
/** Every open window hears of a change at once. They take turns, so that the first publishes it for all. */
const TURNS_OF_WINDOWS_MS = 15_000;

const UNREADABLE = "Repository ordering is saved locally, but the synced copy could not be read.";

interface SharedKey {
  readonly signer: PrivateKeySigner;
  readonly pubkey: string;
}

async function readSelections(
  copy: NostrEvent,
  { signer, pubkey }: SharedKey,
): Promise<RepoSelectionDocument> {
  // The shared key encrypts to its own public key, so each device that holds it can decrypt what
  // another one wrote.
  return parseRepoSelectionDocument(JSON.parse(await signer.nip44.decrypt(pubkey, copy.content)));
}

/** Keeps the order of somebody's repositories the same on all their devices. */
export class RepoSelectionSync implements KeyCompanion {
  readonly filterFor = repoSelectionsFilter;
  /** Somebody asked for it: then a key is worth making. */
  #isKeyWanted = false;
  readonly #store: RepoSelectionStore;
  readonly #changes: Subscription;
  /** What the other devices know, by the copy that says it. */
  #synced: { keyPubkey: string; copyId: string | undefined; document: RepoSelectionDocument } | undefined;
  /**
   * Id of the copy that could not be decrypted or parsed. Later runs don't try that copy again,
   * while a copy with another id gets a fresh attempt.
   */
  #unreadableId: string | undefined;
  #hasFailed = false;
  /**
   * Lets a run publish without waiting. The timer, enable and retry set it; a publish, or finding
   * nothing to publish, clears it.
   */
  #mayPublish = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly pubkey: string,
    readonly device: Pick<SyncDevice, "store" | "storage" | "changesOfOtherWindows$" | "publish">,
    readonly requestRun: () => void,
  ) {
    this.#store = repoSelectionStoreFor(pubkey, device);
    // A new subscriber first gets the value that is already there. Skipping it leaves the later
    // changes to ask for a run.
    this.#changes = this.#store.document$.pipe(skip(1)).subscribe(requestRun);
  }

  keyRequested(): boolean {
    return this.#isKeyWanted;
  }

  stop(): void {
    this.#isKeyWanted = false;
    this.#cancelTimer();
    this.#changes.unsubscribe();
  }

  /** How far the key and the relays are, which it has to wait for. */
  availability({ status, message }: RepoOrderingStatus): void {
    // A failure or an unreadable copy has shown its own reason, which a message about relays would
    // overwrite.
    if (this.#hasFailed || this.#unreadableId !== undefined) return;
    const isWaiting = status === "checking" || status === "paused";
    const reason = "Repository ordering sync is waiting for the shared notification key and relay checks.";
    this.#store.showStatus({ status, message: isWaiting ? `${reason} ${message}` : message });
  }

  enable(): void {
    this.#isKeyWanted = true;
    this.#hurry("Enabling repository ordering sync…");
    this.requestRun();
  }

  retry(): void {
    this.#hasFailed = false;
    this.#unreadableId = undefined;
    this.#hurry("Retrying repository ordering sync…");
  }

  #hurry(message: string): void {
    this.#cancelTimer();
    this.#mayPublish = true;
    this.#store.showStatus({ status: "checking", message });
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** Joins what other devices published, and publishes what they don't know. `isCurrent` is asked after each wait. */
  async reconcile(signer: PrivateKeySigner, isCurrent: () => boolean): Promise<void> {
    if (this.#hasFailed) return;
    this.#isKeyWanted = false;
    try {
      const key = { signer, pubkey: await signer.getPublicKey() };
      if (await this.#joinNewestCopy(key, isCurrent)) await this.#publishChanges(key, isCurrent);
    } catch (error) {
      if (!isCurrent()) return;
      this.#hasFailed = true;
      const reason = messageOf(error, "Unable to sync repository ordering.");
      this.#store.showStatus({
        status: "paused",
        message: `Repository ordering is saved locally, but sync is paused. ${reason}`,
      });
    }
  }

  #newestCopy({ pubkey }: SharedKey): NostrEvent | undefined {
    return this.device.store.getReplaceable(APP_DATA_KIND, pubkey, REPO_SELECTIONS_D_TAG);
  }

  async #joinNewestCopy(key: SharedKey, isCurrent: () => boolean): Promise<boolean> {
    const copy = this.#newestCopy(key);
    if (copy && copy.id === this.#unreadableId) {
      this.#store.showStatus({
        status: "paused",
        message: `${UNREADABLE} Sync resumes when a newer copy arrives.`,
      });
      return false;
    }
    // Where no copy exists both ids are undefined, which counts as joined once the empty document
    // was taken in. Another key makes it join anew.
    if (this.#synced?.keyPubkey === key.pubkey && this.#synced.copyId === copy?.id) return true;
    let document = EMPTY_SELECTIONS;
    try {
      if (copy) document = await readSelections(copy, key);
    } catch (error) {
      if (!isCurrent()) return false;
      this.#unreadableId = copy?.id;
      const reason = messageOf(error, "Unable to read synced repository ordering.");
      this.#store.showStatus({ status: "paused", message: `${UNREADABLE} ${reason}` });
      return false;
    }
    if (!isCurrent()) return false;
    // Decrypting takes time, in which another copy may have become the newest. This one is then
    // left unmerged, and a new run starts from the newer copy.
    if (this.#newestCopy(key)?.id !== copy?.id) {
      this.requestRun();
      return false;
    }
    this.#unreadableId = undefined;
    this.#synced = { keyPubkey: key.pubkey, copyId: copy?.id, document };
    this.#store.merge(document);
    return true;
  }

  async #publishChanges(key: SharedKey, isCurrent: () => boolean): Promise<void> {
    const now = Date.now();
    // Both sides go through withoutDecayed with the same time, so that the mere passing of time
    // between two calls doesn't look like a change to publish.
    const document = withoutDecayed(this.#store.document$.value, now);
    const text = JSON.stringify(document);
    if (text === JSON.stringify(withoutDecayed(this.#synced?.document ?? EMPTY_SELECTIONS, now))) {
      // Another window may have published the same document meanwhile; then the timer waiting here
      // has nothing left to do.
      this.#cancelTimer();
      this.#mayPublish = false;
      this.#store.showStatus({ status: "ready", message: "Repository ordering is synced." });
      return;
    }
    if (!this.#mayPublish) {
      // A timer that already runs is kept, so further changes don't push the publish back. It
      // fires 180 to 195 seconds after it was set.
      this.#timer ??= setTimeout(
        () => {
          this.#timer = undefined;
          this.#mayPublish = true;
          this.requestRun();
        },
        ORDERING_PUBLISH_DELAY_MS + Math.random() * TURNS_OF_WINDOWS_MS,
      );
      this.#store.showStatus({
        status: "checking",
        message: "Repository ordering changes are queued for sync.",
      });
      return;
    }

    const previous = this.#newestCopy(key);
    const content = await key.signer.nip44.encrypt(key.pubkey, text);
    const copy = await nextAppData(REPO_SELECTIONS_D_TAG, content, previous).sign(key.signer);
    // Asked before publishing, since encrypting and signing take time, and again after it. If
    // another copy came first, this one isn't sent: the next run joins the newer copy, and as
    // #mayPublish is still set, it can publish without a new delay.
    const isNewest = () => this.#newestCopy(key)?.id === previous?.id;
    if (isCurrent() && isNewest()) {
      await this.device.publish(copy, this.pubkey);
      this.#synced = { keyPubkey: key.pubkey, copyId: copy.id, document };
      this.#mayPublish = false;
      // What another device published meanwhile is read in the next run, and published anew with this.
      if (isNewest()) this.device.store.add(copy);
    }
    if (isCurrent()) this.requestRun();
  }
}
