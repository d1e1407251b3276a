import type { DeleteEventNotification, IDeleteManager } from "applesauce-core/event-store";
import { getReplaceableAddress, isReplaceable, type NostrEvent } from "applesauce-core/helpers/event";
import { type Filter, matchFilters } from "applesauce-core/helpers/filter";
import { BehaviorSubject, defer, Subject } from "rxjs";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import { DELETION_KIND } from "@/events/event-kinds";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { isDatedBeyondError } from "@/lib/newest-first";

interface DeletionTombstoneOptions {
  /** Gives what takes the stored deletions apart: thousands of them take a while. */
  load: () => Promise<() => NostrEvent[]>;
  save: (deletion: NostrEvent) => Promise<void>;
  verify: (event: NostrEvent) => boolean;
  /** Who wrote the event of this id, as far as that is known. */
  authorOf: (eventId: string) => string | undefined;
  /** What somebody signed of their repositories' branches. */
  statesOf: (author: string) => Iterable<NostrEvent>;
  onError?: (operation: "load" | "save", error: unknown) => void;
}

/**
 * The event store's memory of what was deleted. It takes signed deletions only, keeps each one as evidence and
 * writes it to the device: what was deleted must stay gone, whatever caches and relays still serve.
 */
export class DeletionTombstoneManager implements IDeleteManager {
  readonly deleted$ = new Subject<DeleteEventNotification>();
  /** All deletions known, the list anew with each one added. */
  readonly evidence$ = defer(() => {
    this.takeInStored();
    return this.evidence;
  });
  private readonly evidence = new BehaviorSubject<NostrEvent[]>([]);
  private readonly evidenceById = new Map<string, NostrEvent>();
  /** "<author> <event id>" */
  private readonly deletedIds = new Set<string>();
  /** When the latest deletion of each address was made: newer versions are not meant by it. */
  private readonly addressDeletedAt = new Map<string, number>();
  private hydration: Promise<void> | undefined;
  private readStored: (() => NostrEvent[]) | undefined;

  constructor(private readonly options: DeletionTombstoneOptions) {}

  /** Takes in the deletions stored on the device, once. Never fails. */
  hydrate(): Promise<void> {
    this.hydration ??= this.loadStored().catch((error) => this.options.onError?.("load", error));
    return this.hydration;
  }

  private async loadStored(): Promise<void> {
    this.readStored = await this.options.load();
    setTimeout(() => this.takeInStored(), 100);
  }

  /**
   * Thousands of deletions take a while to go through. That waits until the first event or reader asks, which is
   * after the first picture.
   */
  private takeInStored(): void {
    const read = this.readStored;
    if (!read) return;
    this.readStored = undefined;
    // Not through add(), which would store them all again.
    for (const deletion of this.parseStored(read)) {
      if (this.isValidDeletion(deletion) && this.apply(deletion).length > 0) {
        this.evidenceById.set(deletion.id, deletion);
      }
    }
    if (this.evidenceById.size > 0) this.evidence.next([...this.evidenceById.values()]);
  }

  private parseStored(read: () => NostrEvent[]): NostrEvent[] {
    try {
      return read();
    } catch (error) {
      this.options.onError?.("load", error);
      return [];
    }
  }

  add(deletion: NostrEvent): DeleteEventNotification[] {
    this.takeInStored();
    if (!this.isValidDeletion(deletion)) return [];
    const deleted = this.apply(deletion);
    if (deleted.length === 0 || this.evidenceById.has(deletion.id)) return deleted;
    this.evidenceById.set(deletion.id, deletion);
    this.evidence.next([...this.evidenceById.values()]);
    this.options.save(deletion).catch((error) => this.options.onError?.("save", error));
    return deleted;
  }

  /** For an event that isn't at hand any more. */
  isDeletedByAuthor(id: string, author: string): boolean {
    this.takeInStored();
    return this.deletedIds.has(`${author} ${id}`);
  }

  check(event: NostrEvent): boolean {
    if (this.isDeletedByAuthor(event.id, event.pubkey)) return true;
    const address = getReplaceableAddress(event);
    if (address !== null && this.isAddressDeleted(address, event.created_at)) return true;
    return isDatedBeyondError(event) && isDeletedByAuthor(event, this.evidence.value);
  }

  /** Whether what was published there until then is deleted. */
  isAddressDeleted(address: string, until: number): boolean {
    this.takeInStored();
    return (this.addressDeletedAt.get(address) ?? -1) >= until;
  }

  /** The deletion that keeps the event out. */
  deletionOf(event: NostrEvent): NostrEvent | undefined {
    if (!this.check(event)) return undefined;
    const address = getReplaceableAddress(event);
    return this.evidence.value.find(
      ({ pubkey, created_at, tags }) =>
        pubkey === event.pubkey &&
        tags.some(
          ([name, value]) =>
            (name === "e" && value === event.id) ||
            (name === "a" && value === address && created_at >= event.created_at),
        ),
    );
  }

  /** Deletions are known here alone: the event store gives none. */
  find(filters: Filter[]): NostrEvent[] {
    this.takeInStored();
    return this.evidence.value.filter((deletion) => matchFilters(filters, deletion));
  }

  filter(events: NostrEvent[]): NostrEvent[] {
    return events.filter((event) => !this.check(event));
  }

  private isValidDeletion(event: NostrEvent): boolean {
    if (event.kind !== DELETION_KIND) return false;
    try {
      return this.options.verify(event);
    } catch {
      return false;
    }
  }

  /** Notes what the deletion names, as far as it is its author's own. Strangers may name whatever they like. */
  private apply(deletion: NostrEvent): DeleteEventNotification[] {
    const { pubkey, created_at: until, tags } = deletion;
    const deleted: DeleteEventNotification[] = [];
    // A deletion that takes back branches means each version of them that is dated years ahead.
    const states = dateOfBranchesTakenBack(deletion) ? [...this.options.statesOf(pubkey)] : [];
    const meant = states.filter((state) => isDeletedByAuthor(state, [deletion])).map(({ id }) => ["e", id]);
    for (const [name, value = ""] of [...tags, ...meant]) {
      if (name === "e" && LOWER_HEX64_PATTERN.test(value)) {
        if ((this.options.authorOf(value) ?? pubkey) !== pubkey) continue;
        this.deletedIds.add(`${pubkey} ${value}`);
        // Whatever time the event claims: the request may be older than that.
        deleted.push({ pointer: { id: value, author: pubkey }, until: Number.POSITIVE_INFINITY });
      } else if (name === "a") {
        const [kindText = "", author, ...identifier] = value.split(":");
        const kind = Number(kindText);
        if (author !== pubkey || !isReplaceable(kind)) continue;
        const address = { kind, pubkey, identifier: identifier.join(":") };
        const key = `${kind}:${pubkey}:${address.identifier}`;
        this.addressDeletedAt.set(key, Math.max(until, this.addressDeletedAt.get(key) ?? 0));
        deleted.push({ pointer: address, until });
      }
    }
    for (const notification of deleted) this.deleted$.next(notification);
    return deleted;
  }
}
