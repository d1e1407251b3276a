import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RelayPool } from "applesauce-relay";
import { catchError, firstValueFrom, of, timeout } from "rxjs";
import { parseCoordinate } from "@/events/coordinates";
import {
  COMMENT_KIND,
  GIT_REPLY_KIND,
  GIT_ROOT_KINDS,
  PR_UPDATE_KIND,
  STATUS_KIND_SET,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { eventRelayHint } from "@/events/items/item-readers";
import { tagValue } from "@/events/tag-values";
import { isEventId } from "@/lib/identifier-patterns";
import { createIdBatchLoader } from "@/nostr/loaders/id-batch-loader";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { zappedKind } from "./notification-events";

// What kind of event a thread hangs from. A zap may say nothing of it; then the event itself has to be found.

const OWN_ROOT_KINDS = new Set([...GIT_ROOT_KINDS, PR_UPDATE_KIND, GIT_REPLY_KIND, ...STATUS_KIND_SET]);

type IdLoader = ReturnType<typeof createIdBatchLoader>;
const loaders = new WeakMap<RelayPool, IdLoader>();

/** One for each pool, so that look-ups that come together share their requests. */
function idLoaderForPool(pool: RelayPool): IdLoader {
  const loader = loaders.get(pool) ?? createIdBatchLoader(pool);
  loaders.set(pool, loader);
  return loader;
}

/** Asks the relays for an event; none when they don't have it or don't answer in time. */
function fetchEventById(
  pool: RelayPool,
  relays: readonly string[],
  id: string,
): Promise<NostrEvent | undefined> {
  if (relays.length === 0) return Promise.resolve(undefined);
  const answer = idLoaderForPool(pool)(id, relays).pipe(
    timeout(PATIENCE_MS),
    catchError(() => of(undefined)),
  );
  return firstValueFrom(answer, { defaultValue: undefined });
}

interface Places {
  store: IEventStore;
  pool: RelayPool;
  /** Asked where the reference names no relay itself. */
  relays: readonly string[];
}

async function findEvent(id: string, { store, pool, relays }: Places): Promise<NostrEvent | undefined> {
  const held = store.getEvent(id);
  if (held || !isEventId(id)) return held;
  const fetched = await fetchEventById(pool, relays, id);
  return (fetched && store.add(fetched)) ?? undefined;
}

function kindIn(text: string | undefined): number | undefined {
  return text && /^\d+$/.test(text) ? Number(text) : undefined;
}

const kindOfCoordinate = (coordinate = "") => parseCoordinate(coordinate)?.kind;

function kindOfCommentRoot(comment: NostrEvent): number | undefined {
  const kind = tagValue(comment, "K");
  return kind === undefined ? undefined : (kindIn(kind) ?? kindOfCoordinate(tagValue(comment, "A")));
}

async function kindOfZapped(receipt: NostrEvent, places: Places): Promise<number | undefined> {
  const coordinate = tagValue(receipt, "a");
  if (coordinate !== undefined) return kindOfCoordinate(coordinate);
  const [id] = itemsOf(receipt);
  if (!id) return undefined;
  const relayHint = eventRelayHint(receipt, id);
  const kind = zappedKind(receipt);
  if (kind !== undefined && kind !== String(COMMENT_KIND)) return kindIn(kind);
  const zapped = await findEvent(id, relayHint ? { ...places, relays: [relayHint] } : places);
  return zapped?.kind === COMMENT_KIND ? kindOfCommentRoot(zapped) : zapped?.kind;
}

/** The kind of the event whose thread this one belongs to; none when it can't be told. */
async function resolveNotificationRootKind(event: NostrEvent, places: Places): Promise<number | undefined> {
  if (OWN_ROOT_KINDS.has(event.kind)) return event.kind;
  if (event.kind === COMMENT_KIND) return kindOfCommentRoot(event);
  if (event.kind === ZAP_RECEIPT_KIND) return kindOfZapped(event, places);
  const [rootId] = itemsOf(event);
  return rootId ? (await findEvent(rootId, places))?.kind : undefined;
}

/** Whether the event is about an issue, a pull request or a patch. */
export async function isGitItemThread(
  event: NostrEvent,
  store: IEventStore,
  pool: RelayPool,
  relays: readonly string[],
): Promise<boolean> {
  const kind = await resolveNotificationRootKind(event, { store, pool, relays });
  return kind !== undefined && GIT_ROOT_KINDS.includes(kind);
}
