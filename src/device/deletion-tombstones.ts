import { DeleteManager } from "applesauce-core/event-store";
import { getReplaceableAddress, type NostrEvent } from "applesauce-core/helpers/event";
import { BehaviorSubject } from "rxjs";
import { DELETION_KIND } from "@/events/event-kinds";

type DeletedPointers = ReturnType<DeleteManager["add"]>;

export interface DeletionTombstoneOptions {
  load: () => Promise<NostrEvent[]>;
  save: (deletion: NostrEvent) => Promise<void>;
  verify: (event: NostrEvent) => boolean;
  onError?: (operation: "load" | "save", error: unknown) => void;
}

/**
 * The event store's memory of what was deleted. It takes signed deletions only, keeps each one as evidence and
 * writes it to the device: what was deleted must stay gone, whatever caches and relays still serve.
 */
export class DeletionTombstoneManager extends DeleteManager {
  private hydration: Promise<void> | undefined;
  private readonly evidenceById = new Map<string, NostrEvent>();
  private readonly addressDeletedAt = new Map<string, number>();
  readonly evidence$ = new BehaviorSubject<NostrEvent[]>([]);

  constructor(private readonly options: DeletionTombstoneOptions) {
    super();
  }

  /** Takes in the deletions stored on the device, once. Never fails. */
  hydrate(): Promise<void> {
    this.hydration ??= this.loadStored().catch((error) => this.options.onError?.("load", error));
    return this.hydration;
  }

  private async loadStored(): Promise<void> {
    for (const deletion of await this.options.load()) {
      // Not through add(), which would store them all again.
      if (this.isValidDeletion(deletion) && this.apply(deletion).length > 0) {
        this.evidenceById.set(deletion.id, deletion);
      }
    }
    this.evidence$.next([...this.evidenceById.values()]);
  }

  override add(deletion: NostrEvent): DeletedPointers {
    if (!this.isValidDeletion(deletion)) return [];
    const pointers = this.apply(deletion);
    if (pointers.length === 0 || this.evidenceById.has(deletion.id)) return pointers;
    this.evidenceById.set(deletion.id, deletion);
    this.evidence$.next([...this.evidenceById.values()]);
    this.options.save(deletion).catch((error) => this.options.onError?.("save", error));
    return pointers;
  }

  override check(event: NostrEvent): boolean {
    if (super.check(event)) return true;
    const address = getReplaceableAddress(event);
    return address !== null && (this.addressDeletedAt.get(address) ?? -1) >= event.created_at;
  }

  private isValidDeletion(event: NostrEvent): boolean {
    if (event.kind !== DELETION_KIND) return false;
    try {
      return this.options.verify(event);
    } catch {
      return false;
    }
  }

  private apply(deletion: NostrEvent): DeletedPointers {
    const deleted = super.add(deletion);
    // The toolkit remembers the deletion of an address that came last, which need not be the latest one.
    for (const { pointer, until } of deleted) {
      if (!("identifier" in pointer)) continue;
      const address = `${pointer.kind}:${pointer.pubkey}:${pointer.identifier}`;
      this.addressDeletedAt.set(address, Math.max(until, this.addressDeletedAt.get(address) ?? 0));
    }
    return deleted;
  }
}
