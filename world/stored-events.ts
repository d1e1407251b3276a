import { type Filter, matchFilter } from "nostr-tools/filter";
import { isAddressableKind, isEphemeralKind, isReplaceableKind } from "nostr-tools/kinds";
import type { NostrEvent } from "nostr-tools/pure";

export type { Filter, NostrEvent };

const deletionKind = 5;
const vanishKind = 62;

/** Newest first; of two from the same second, the smaller id first. */
function inOrder(a: NostrEvent, b: NostrEvent): number {
  return b.created_at - a.created_at || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);
}

/** Names the place that versions of one replaceable event take in turn. */
function addressOf(event: NostrEvent): string | undefined {
  if (isReplaceableKind(event.kind)) return `${event.kind}:${event.pubkey}:`;
  if (!isAddressableKind(event.kind)) return undefined;
  return `${event.kind}:${event.pubkey}:${event.tags.find((tag) => tag[0] === "d")?.[1] ?? ""}`;
}

function matches(filter: Filter, event: NostrEvent): boolean {
  if (!matchFilter(filter, event)) return false;
  if (!filter.search) return true;
  const text = [event.content, ...event.tags.map((tag) => tag[1] ?? "")].join(" ").toLowerCase();
  return filter.search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => /^[a-z]+:/.test(word) || text.includes(word));
}

/** The events that one relay holds, with the rules of NIP-01 for versions and of NIP-09 and NIP-62 for deletions. */
export class StoredEvents {
  /** When true, deletions are stored and otherwise ignored. */
  keepDeleted = false;
  private ordered: NostrEvent[] = [];
  private readonly byId = new Map<string, NostrEvent>();
  private readonly byAddress = new Map<string, NostrEvent>();
  /** When authors asked to delete an id, an address or "everything", by author and target. */
  private readonly deletions = new Map<string, number>();

  has(id: string): boolean {
    return this.byId.has(id);
  }

  /** Puts many events in at once, as if they had arrived one after another. */
  load(events: Iterable<NostrEvent>): void {
    for (const event of events) this.take(event, false);
    this.ordered = [...this.byId.values()].sort(inOrder);
  }

  /** Returns what is wrong with the event, in the words of an OK message, or nothing when it was taken. */
  add(event: NostrEvent): string | undefined {
    return this.take(event, true);
  }

  private take(event: NostrEvent, keepOrder: boolean): string | undefined {
    if (isEphemeralKind(event.kind)) return undefined;
    if (this.byId.has(event.id)) return "duplicate: already have this event";
    const address = addressOf(event);
    if (!this.keepDeleted && this.isDeleted(event, address)) return "blocked: its author deleted this event";
    if (address !== undefined) {
      const current = this.byAddress.get(address);
      if (current && inOrder(current, event) < 0) return "duplicate: have a newer version";
      if (current) this.remove(current);
      this.byAddress.set(address, event);
    }
    this.byId.set(event.id, event);
    if (keepOrder) {
      const place = this.ordered.findIndex((other) => inOrder(event, other) < 0);
      this.ordered.splice(place < 0 ? this.ordered.length : place, 0, event);
    }
    if (event.kind === deletionKind || event.kind === vanishKind) this.obey(event);
    return undefined;
  }

  private remove(event: NostrEvent): void {
    this.removeWhere((other) => other.id === event.id);
  }

  /** Each event once, newest first; `limit` holds per filter. */
  query(filters: readonly Filter[], maxPage = Number.POSITIVE_INFINITY): NostrEvent[] {
    const found = new Set<NostrEvent>();
    for (const filter of filters) {
      const limit = Math.min(filter.limit ?? Number.POSITIVE_INFINITY, maxPage);
      let count = 0;
      const candidates = filter.ids ? filter.ids.flatMap((id) => this.byId.get(id) ?? []) : this.ordered;
      for (const event of candidates) {
        if (count >= limit) break;
        if (!matches(filter, event)) continue;
        found.add(event);
        count += 1;
      }
    }
    return [...found].sort(inOrder);
  }

  private isDeleted(event: NostrEvent, address: string | undefined): boolean {
    if (event.kind === deletionKind || event.kind === vanishKind) return false;
    const requestedFor = (target: string) => this.deletions.get(`${event.pubkey} ${target}`);
    if (requestedFor(event.id) !== undefined) return true;
    const until = Math.max(requestedFor("everything") ?? 0, (address && requestedFor(address)) || 0);
    return event.created_at <= until;
  }

  private obey(request: NostrEvent): void {
    const named = request.tags.flatMap(([name, target]) =>
      name === "e" || name === "a" ? (target ?? []) : [],
    );
    for (const target of request.kind === vanishKind ? ["everything"] : named) {
      const key = `${request.pubkey} ${target}`;
      this.deletions.set(key, Math.max(request.created_at, this.deletions.get(key) ?? 0));
    }
    if (!this.keepDeleted) this.removeWhere((event) => this.isDeleted(event, addressOf(event)));
  }

  private removeWhere(isGone: (event: NostrEvent) => boolean): void {
    const gone = [...this.byId.values()].filter(isGone);
    if (gone.length === 0) return;
    for (const event of gone) {
      this.byId.delete(event.id);
      const address = addressOf(event);
      if (address !== undefined && this.byAddress.get(address) === event) this.byAddress.delete(address);
    }
    this.ordered = this.ordered.filter((event) => this.byId.has(event.id));
  }
}

export function liveMatch(filters: readonly Filter[], event: NostrEvent): boolean {
  return filters.some((filter) => matches(filter, event));
}
