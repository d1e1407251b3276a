import { bytesToHex, randomBytes } from "@noble/hashes/utils.js";
import { BehaviorSubject } from "rxjs";
import { isPrivateCoordinate } from "@/device/private-repository-registry";
import {
  EMPTY_SELECTIONS,
  isDeviceId,
  parseRepoSelectionDocument,
  type RepoSelectionDocument,
} from "@/events/app-data/repository-ordering-event";
import type { RepoCoordinate } from "@/events/coordinates";
import { type SyncDevice, thisDevice } from "../read-state/sync-device";
import { mergeRepoSelections, recordRepoSelection } from "./selection-scores";

export interface RepoOrderingStatus {
  /** "local": nothing is shared with other devices, and nothing needs to be. */
  readonly status: "checking" | "ready" | "local" | "paused";
  /** For the person to read. */
  readonly message: string;
}

const newDeviceId = () => bytesToHex(randomBytes(12));

/** How often one person opens which repository, kept on this device for all its windows. */
export class RepoSelectionStore {
  readonly document$ = new BehaviorSubject(EMPTY_SELECTIONS);
  readonly status$ = new BehaviorSubject<RepoOrderingStatus>({
    status: "checking",
    message: "Checking repository ordering sync…",
  });
  readonly #storage: Storage;
  readonly #cacheKey: string;
  readonly #deviceKey: string;
  /** Set once the storage can't be used: what is counted from then on lasts as long as the page. */
  #idInMemory: string | undefined;

  constructor(pubkey: string, { storage, changesOfOtherWindows$ }: StoringDevice) {
    const prefix = `brambleport:repo-selections:v3:${pubkey}`;
    this.#storage = storage;
    this.#cacheKey = `${prefix}:cache`;
    this.#deviceKey = `${prefix}:device`;
    this.#takeOverCache();
    changesOfOtherWindows$.subscribe((key) => {
      if (key === this.#cacheKey) this.#takeOverCache();
    });
  }

  showStatus(status: RepoOrderingStatus): void {
    const { value } = this.status$;
    if (value.status !== status.status || value.message !== status.message) this.status$.next(status);
  }

  /** Says whether the device keeps what comes of it. */
  merge(document: RepoSelectionDocument): boolean {
    const before = this.document$.value;
    const merged = mergeRepoSelections(before, document, Date.now());
    const text = JSON.stringify(merged);
    const isKept = this.#keep(text);
    if (text !== JSON.stringify(before)) this.document$.next(merged);
    return isKept;
  }

  /** Private repositories are left out: their names are no matter of whoever else uses the device. */
  record(coordinate: RepoCoordinate): void {
    if (isPrivateCoordinate(coordinate)) return;
    this.#takeOverCache();
    const before = this.document$.value;
    const recordAs = (device: string) => recordRepoSelection(before, device, coordinate, Date.now());
    let recorded = recordAs(this.#deviceId());
    if (!this.#keep(JSON.stringify(recorded)) && this.#idInMemory === undefined) {
      this.#idInMemory = newDeviceId();
      recorded = recordAs(this.#idInMemory);
    }
    this.document$.next(recorded);
  }

  /** Undefined when there is none. Fails when there is something else. */
  #readCache(): RepoSelectionDocument | undefined {
    const text = this.#storage.getItem(this.#cacheKey);
    return text === null ? undefined : parseRepoSelectionDocument(JSON.parse(text));
  }

  #takeOverCache(): void {
    try {
      const cached = this.#readCache();
      if (cached) this.merge(cached);
    } catch {
      // A newer version of the client may have written it: it stays as it is.
    }
  }

  #keep(text: string): boolean {
    try {
      this.#readCache();
      if (this.#storage.getItem(this.#cacheKey) !== text) this.#storage.setItem(this.#cacheKey, text);
      return true;
    } catch {
      return false;
    }
  }

  #deviceId(): string {
    if (this.#idInMemory !== undefined) return this.#idInMemory;
    try {
      const stored = this.#storage.getItem(this.#deviceKey);
      if (stored !== null && isDeviceId(stored)) return stored;
      const made = newDeviceId();
      this.#storage.setItem(this.#deviceKey, made);
      return made;
    } catch {
      this.#idInMemory = newDeviceId();
      return this.#idInMemory;
    }
  }
}

type StoringDevice = Pick<SyncDevice, "storage" | "changesOfOtherWindows$">;

const stores = new WeakMap<Storage, Map<string, RepoSelectionStore>>();

/** The one store of a person in this window. */
export function repoSelectionStoreFor(
  pubkey: string,
  device: StoringDevice = thisDevice(),
): RepoSelectionStore {
  const ofDevice = stores.get(device.storage) ?? new Map<string, RepoSelectionStore>();
  stores.set(device.storage, ofDevice);
  const store = ofDevice.get(pubkey) ?? new RepoSelectionStore(pubkey, device);
  ofDevice.set(pubkey, store);
  return store;
}
