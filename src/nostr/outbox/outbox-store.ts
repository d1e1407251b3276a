import { getEventUID, type NostrEvent } from "applesauce-core/helpers/event";
import {
  BehaviorSubject,
  firstValueFrom,
  type Observable,
  type Subscription,
  switchMap,
  take,
  timer,
} from "rxjs";
import { isPrivateCoordinate, isPrivateEvent } from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { groupBy } from "@/lib/group-by";
import { InOrder } from "@/lib/in-order";
import { newestEventOf, unixNow } from "@/lib/newest-first";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { deleteOutboxItem, loadOutboxItems, saveOutboxItem } from "./outbox-database";
import {
  lacksRelays,
  OUTBOX_RETRY_DELAYS_MS,
  type OutboxItem,
  type OutboxRelayEntry,
  withAnswer,
  withRelayInFlight,
  withRelayReset,
  withResolvedGroups,
} from "./outbox-item";
import { classifyPublishFailure } from "./publish-failure";
import { type RelayGroupId, readRelayGroupId } from "./relay-group-id";
import { RelayTurns } from "./send-turns";

interface OutboxConnections {
  /** Sends the item's event to one relay and gives its answer, once; never fails. */
  send: (relayUrl: string, item: OutboxItem) => Observable<{ ok: boolean; message?: string }>;
  /** Brings an event of private repositories to their relays, or fails. */
  publishPrivately: (event: NostrEvent, coordinates: readonly RepoCoordinate[]) => Promise<void>;
  resolveGroup: (group: RelayGroupId, author: Pick<OutboxItem, "isAnonymous">) => Promise<readonly string[]>;
  /** Tells each time the device has a network again. */
  online$: Observable<unknown>;
  otherWindows$: Observable<WindowNews>;
  tellOtherWindows: (news: WindowNews) => void;
}

/** What the windows of the app tell each other: this one closes, or somebody has dismissed an item or logged out. */
export type WindowNews = "closed" | { dismissed: string } | { loggedOut: string };

const OUTBOX_SENT_RETENTION_MS = 172_800_000;
const OUTBOX_UNSENT_RETENTION_MS = 604_800_000;

function repositoriesAmong(groupIds: readonly RelayGroupId[]): RepoCoordinate[] {
  return groupIds.flatMap((id) => {
    const group = readRelayGroupId(id);
    return group?.type === "repository" ? group.coordinate : [];
  });
}

/** Whether the event goes to the relays of private repositories, and nowhere else. */
export function isPrivatePublication(event: NostrEvent, groupIds: readonly RelayGroupId[]): boolean {
  return repositoriesAmong(groupIds).some(isPrivateCoordinate) || isPrivateEvent(event);
}

/**
 * The queue of signed events on their way to their relays. It is kept on the device, so that what a person did
 * arrives even when the page was closed too early or the network was gone.
 */
export class OutboxStore {
  /** Newest first. An item stays the same object while nothing about it changes. */
  readonly items$ = new BehaviorSubject<OutboxItem[]>([]);
  private readonly turns = new RelayTurns();
  /** By item and relay: the running send, or the timer of the next. */
  private readonly sends = new Map<string, Map<string, Subscription>>();
  /** Changes of one item, so that none is computed from an outdated state. */
  private readonly changes = new InOrder();

  constructor(private readonly connections: OutboxConnections) {}

  /** Takes up the queue of earlier visits, and later what other windows leave behind. Never fails. */
  async start(): Promise<void> {
    this.connections.online$.subscribe(() => {
      this.retryUnreached();
      void this.resolveInTime(this.items$.value.filter((item) => !item.broadlySent)); // lists may have been out of reach
    });
    this.connections.otherWindows$.subscribe((news) => {
      if (news === "closed") void this.takeUpStored();
      else if ("dismissed" in news) void this.forget(news.dismissed);
      else this.markAuthorLeft(news.loggedOut);
    });
    await this.takeUpStored();
  }

  private async takeUpStored(): Promise<void> {
    try {
      await this.takeUp(await loadOutboxItems());
    } catch (error) {
      console.warn("[outbox] Loading from the object database failed:", error);
    }
  }

  private async takeUp(stored: readonly OutboxItem[]): Promise<void> {
    const known = new Set(this.items$.value.map((item) => item.id));
    const items = stored
      .filter((item) => !known.has(item.id))
      .map((item) => ({
        ...item,
        relays: item.relays.map(({ inFlightSince: _, ...relay }) => relay), // that connection is gone
        ...(item.relays.length === 0 && { resolving: true as const }),
      }));
    this.items$.next(newestFirst([...this.items$.value, ...items]));

    const current = items.filter((item) => !isExpired(item));
    for (const item of current) this.resume(item);
    await Promise.all([
      this.resolveInTime(current.filter((item) => !item.broadlySent)), // more may be known by now
      ...items.filter(isExpired).map((item) => this.sendLastTime(item)),
    ]);
  }

  /**
   * Queues the event for the relays of these groups. Done when it is stored: its relays are looked up after that, and
   * what they answer shows in `items$`. Events of private repositories are not queued: they reach all their relays,
   * or this fails.
   */
  async publish(
    event: NostrEvent,
    groupIds: readonly RelayGroupId[],
    options?: Pick<OutboxItem, "hidden" | "isAnonymous">,
  ): Promise<void> {
    const relayGroupDefs = unique(groupIds);
    if (isPrivatePublication(event, relayGroupDefs)) {
      const coordinates = repositoriesAmong(relayGroupDefs);
      if (coordinates.length === 0) {
        throw new Error("Private repository publication is missing its repository coordinate");
      }
      return this.connections.publishPrivately(event, coordinates);
    }

    const item: OutboxItem = {
      id: event.id,
      event,
      broadlySent: false,
      relays: [],
      createdAt: unixNow(),
      relayGroupDefs,
      resolving: true,
      ...options,
    };
    this.stopSends(item.id);
    // Stored before its relays are known: looking them up takes seconds, and the page may be gone by then.
    await this.changes.run(item.id, async () => {
      await saveOutboxItem(item);
      this.show(item);
    });
    void this.resolveInTime([item]);
  }

  /** Looks for the relays of what names one of these groups again: who has moved gets also what their former relays took. */
  async reResolveRelayGroups(changed: readonly RelayGroupId[]): Promise<void> {
    const hasChanged = (id: RelayGroupId) =>
      changed.some((group) => id === group || id === `best-effort:${group}`);
    // A repository may have become private since: no further relay hears of what was said there.
    const concerned = this.items$.value.filter(
      ({ event, relayGroupDefs }) =>
        relayGroupDefs.some(hasChanged) && !isPrivatePublication(event, relayGroupDefs),
    );
    await Promise.all([
      this.resolve(concerned.filter((item) => !item.broadlySent)),
      this.resolve(
        newestVersions(concerned).filter((item) => item.broadlySent),
        hasChanged,
      ),
    ]);
  }

  /** Sends to one relay again, now. */
  async retryRelay(id: string, relayUrl: string): Promise<void> {
    const item = await this.change(id, (current) =>
      relayOf(current, relayUrl)?.status === "success" ? current : withRelayReset(current, relayUrl),
    );
    if (item && relayOf(item, relayUrl)?.status === "pending") this.send(id, relayUrl);
  }

  /** Stops sending and forgets the item; relays that have the event keep it. */
  async dismiss(id: string): Promise<void> {
    await this.forget(id);
    this.connections.tellOtherWindows({ dismissed: id });
  }

  /** What somebody wrote who logs out is sent on, but isn't shown to whoever uses the device next. */
  concealItemsOf(author: string): void {
    this.markAuthorLeft(author);
    this.connections.tellOtherWindows({ loggedOut: author });
  }

  /** Each window marks its own items, or its next change of one would store it without the mark. */
  private markAuthorLeft(author: string): void {
    for (const { id, event } of this.items$.value) {
      if (event.pubkey !== author) continue;
      this.change(id, (item) => ({ ...item, authorLeft: true })).catch((error: unknown) =>
        console.warn("[outbox] Could not note that an author has logged out:", error),
      );
    }
  }

  /** Each window deletes the item after its own last change of it: whoever came later would bring it back. */
  private async forget(id: string): Promise<void> {
    await this.changes.run(id, async () => {
      await deleteOutboxItem(id);
      this.items$.next(this.items$.value.filter((item) => item.id !== id));
      this.stopSends(id);
    });
  }

  /** Looks again later where relays were too slow to say that somebody has no list. Never fails. */
  private async resolveInTime(
    items: readonly OutboxItem[],
    [delay, ...later]: readonly number[] = OUTBOX_RETRY_DELAYS_MS,
  ): Promise<void> {
    try {
      await this.resolve(items);
    } catch (error) {
      console.warn("[outbox] Could not note the relays of events:", error);
    }
    const ids = new Set(items.map(({ id }) => id));
    const lacking = this.items$.value.filter((item) => ids.has(item.id) && lacksRelays(item));
    if (lacking.length > 0 && delay !== undefined)
      timer(delay).subscribe(() => this.resolveInTime(lacking, later));
  }

  private async resolve(
    items: readonly OutboxItem[],
    isLookedUp: (group: RelayGroupId) => boolean = () => true,
  ): Promise<void> {
    const alike = groupBy(items, ({ isAnonymous }) => isAnonymous).values();
    await Promise.all(Array.from(alike, (some) => this.resolveAlike(some, isLookedUp)));
  }

  private async resolveAlike(
    items: readonly [OutboxItem, ...OutboxItem[]],
    isLookedUp: (group: RelayGroupId) => boolean,
  ): Promise<void> {
    const groups = items.flatMap((item) => item.relayGroupDefs).filter(isLookedUp);
    const urlsByGroup = await this.findRelays(groups, items[0]);
    await Promise.all(
      items.map(async ({ id }) => {
        let known: OutboxRelayEntry[] = [];
        const item = await this.change(id, (current) => {
          known = current.relays;
          return withResolvedGroups(current, urlsByGroup);
        });
        const urls = new Set(known.map((relay) => relay.url));
        for (const { url } of item?.relays ?? []) if (!urls.has(url)) this.send(id, url);
      }),
    );
  }

  private async findRelays(
    groups: readonly RelayGroupId[],
    author: Pick<OutboxItem, "isAnonymous">,
  ): Promise<Map<RelayGroupId, string[]>> {
    const found = unique(groups).map(async (group): Promise<[RelayGroupId, string[]]> => {
      const urls = await this.connections.resolveGroup(group, author).catch(() => []);
      return [group, uniqueWebSocketRelayUrls(urls)];
    });
    return new Map(await Promise.all(found));
  }

  /** Goes on where the last visit stopped. */
  private resume(item: OutboxItem): void {
    for (const { url, status, retryAfter = 0 } of item.relays) {
      if (status === "retrying") this.send(item.id, url, retryAfter);
      else if (status === "pending" || (status === "failed" && !item.broadlySent)) this.send(item.id, url);
    }
  }

  /** With the network back there is no reason to wait for the next retry, or to leave it at the last one. */
  private retryUnreached(): void {
    for (const item of this.items$.value) {
      for (const { url, status, transientSubkind } of item.relays) {
        const unreached = transientSubkind !== undefined && transientSubkind !== "rate-limit";
        if (unreached && (status === "retrying" || status === "failed")) this.send(item.id, url);
      }
    }
  }

  /** Sends to one relay, at the given time or now, in place of what was planned or running for it. */
  private send(id: string, url: string, notBefore = 0): void {
    const item = this.items$.value.find((item) => item.id === id);
    if (!item) return;
    const running = this.sends.get(id) ?? new Map<string, Subscription>();
    this.sends.set(id, running);
    running.get(url)?.unsubscribe();

    const delay = notBefore * 1000 - Date.now();
    const turn$ = this.turns.take(url);
    const answer$ = (delay > 0 ? timer(delay).pipe(switchMap(() => turn$)) : turn$).pipe(
      switchMap(() => {
        this.change(id, (item) => withRelayInFlight(item, url, unixNow()), { stored: false });
        return this.connections.send(url, item);
      }),
      take(1),
    );
    running.set(
      url,
      answer$.subscribe((answer) => this.receive(id, url, answer)),
    );
  }

  private async receive(id: string, url: string, answer: { ok: boolean; message?: string }): Promise<void> {
    const failure = answer.ok ? undefined : classifyPublishFailure(answer.message ?? "");
    if (failure?.kind === "transient" && failure.subkind === "rate-limit") this.turns.pause(url);
    try {
      const item = await this.change(id, (current) => withAnswer(current, url, answer, unixNow()));
      const relay = item && relayOf(item, url);
      if (relay?.status === "retrying") this.send(id, url, relay.retryAfter);
    } catch (error) {
      console.warn(`[outbox] Could not note the answer of ${url}:`, error);
    }
  }

  /** Without a network this was no try: then the next start brings another. */
  private async sendLastTime(item: OutboxItem): Promise<void> {
    if (!item.broadlySent) {
      const { relays } = withResolvedGroups(item, await this.findRelays(item.relayGroupDefs, item));
      const unanswered = relays.filter(({ status }) => status !== "success" && status !== "permanent");
      const answers = await Promise.all(
        unanswered.map(({ url }) =>
          firstValueFrom(this.turns.take(url).pipe(switchMap(() => this.connections.send(url, item)))),
        ),
      );
      if (unanswered.length === relays.length && !answers.some(wasReached)) return;
    }
    await this.dismiss(item.id);
  }

  private stopSends(id: string): void {
    for (const send of this.sends.get(id)?.values() ?? []) send.unsubscribe();
    this.sends.delete(id);
  }

  /** Applies a change to the item as it is when its turn comes, and stores it before it shows. */
  private change(
    id: string,
    apply: (item: OutboxItem) => OutboxItem,
    { stored = true } = {},
  ): Promise<OutboxItem | undefined> {
    return this.changes.run(id, async () => {
      const current = this.items$.value.find((item) => item.id === id);
      if (!current) return undefined;
      const next = apply(current);
      if (next === current) return current;
      if (stored) await saveOutboxItem(next);
      this.show(next);
      return next;
    });
  }

  private show(item: OutboxItem): void {
    const items = this.items$.value;
    const isListed = items.some((other) => other.id === item.id);
    this.items$.next(
      newestFirst(isListed ? items.map((other) => (other.id === item.id ? item : other)) : [item, ...items]),
    );
  }
}

function wasReached({ ok, message = "" }: { ok: boolean; message?: string }): boolean {
  if (ok) return true;
  const failure = classifyPublishFailure(message);
  return failure.kind !== "transient" || failure.subkind === "rate-limit";
}

function relayOf(item: OutboxItem, url: string): OutboxRelayEntry | undefined {
  return item.relays.find((relay) => relay.url === url);
}

/** Who marks notifications, or pushes, leaves hundreds of versions: relays need the last. */
function newestVersions(items: readonly OutboxItem[]): OutboxItem[] {
  const versions = groupBy(
    items.map(({ event }) => event),
    getEventUID,
  );
  const newest = new Set(Array.from(versions.values(), newestEventOf));
  return items.filter(({ event }) => newest.has(event));
}

function newestFirst(items: OutboxItem[]): OutboxItem[] {
  return items.sort((a, b) => b.createdAt - a.createdAt);
}

function isExpired(item: OutboxItem): boolean {
  const retention = item.broadlySent ? OUTBOX_SENT_RETENTION_MS : OUTBOX_UNSENT_RETENTION_MS;
  return item.createdAt < Math.floor((Date.now() - retention) / 1000);
}
