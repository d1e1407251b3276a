import {
  getEventHash,
  getEventUID,
  isEphemeralKind,
  markFromCache,
  type NostrEvent,
  verifiedSymbol,
} from "applesauce-core/helpers/event";
import { type Filter, matchFilter } from "applesauce-core/helpers/filter";
import type { DBSchema, IDBPObjectStore } from "idb";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { copyEvent } from "@/events/verify-event-copy";
import { isDoneWithin } from "@/lib/done-within";
import { handBackThread } from "@/lib/hand-back-thread";
import { isNewerEvent } from "@/lib/newest-first";
import { sharedObjectDatabase } from "./object-database";
import { isPrivateEvent, isPrivateEventId } from "./private-repository-registry";

// The events this device has received, so that the next visit shows them before any relay answers.

interface StoredEvent {
  /** Address of a replaceable event, of which only the newest is kept; else the id. */
  key: string;
  event: NostrEvent;
  /** Of an announcement the version before, which its author may want back. No relay keeps it. */
  former?: NostrEvent;
  /** "<letter>:<value>" of every tag that filters can ask for. */
  tags: string[];
  /** created_at, negated: indexes then run from the newest to the oldest. */
  age: number;
  storedAt: number;
  /** Whether this device has checked the signature. */
  verified: boolean;
}

interface EventCacheSchema extends DBSchema {
  events: {
    key: string;
    value: StoredEvent;
    indexes: {
      id: string;
      kind: [number, number];
      author: [string, number, number];
      tag: string;
      age: number;
      storedAt: number;
    };
  };
  /**
   * Checked deletions once more, as JSON texts joined by commas: all are read before the first picture, and
   * thousands of entries would take ten times as long as one long text.
   */
  deletions: { key: number; value: string };
}

/** Holds for certain until the first event is written: on a first visit nobody waits for its answer. */
let isEmpty = false;

const openEventCache = sharedObjectDatabase<EventCacheSchema>({
  name: "brambleport-events",
  version: 1,
  upgrade(database) {
    const events = database.createObjectStore("events", { keyPath: "key" });
    events.createIndex("id", "event.id");
    events.createIndex("kind", ["event.kind", "age"]);
    events.createIndex("author", ["event.pubkey", "event.kind", "age"]);
    events.createIndex("tag", "tags", { multiEntry: true });
    events.createIndex("age", "age");
    events.createIndex("storedAt", "storedAt");
    database.createObjectStore("deletions", { autoIncrement: true });
    isEmpty = true;
  },
});

// Writing

const waiting: NostrEvent[] = [];
let writing: Promise<void> = Promise.resolve();
/** Thousands at once, as a large repository has them, would hold the page up. */
const MOST_WRITTEN_AT_ONCE = 250;

/** Adds the events; done when they lie on the device. Whatever arrives during one write shares the next. */
function write(events: readonly NostrEvent[]): Promise<void> {
  const lasting = events.filter((event) => !isEphemeralKind(event.kind));
  if (lasting.length === 0) return Promise.resolve();
  if (waiting.length === 0) writing = writing.catch(() => {}).then(() => writeAll(waiting.splice(0)));
  waiting.push(...lasting);
  return writing;
}

async function writeAll(events: readonly NostrEvent[]): Promise<void> {
  for (let start = 0; start < events.length; start += MOST_WRITTEN_AT_ONCE) {
    await writeBatch(events.slice(start, start + MOST_WRITTEN_AT_ONCE).map(storedForm));
  }
}

function storedForm(event: NostrEvent): StoredEvent {
  return {
    key: getEventUID(event),
    event: copyEvent(event),
    tags: event.tags.flatMap(([name = "", value]) =>
      value !== undefined && /^[a-zA-Z]$/.test(name) ? `${name}:${value}` : [],
    ),
    age: -event.created_at,
    storedAt: Date.now(),
    verified: event[verifiedSymbol] === true && getEventHash(event) === event.id,
  };
}

async function writeBatch(batch: readonly StoredEvent[]): Promise<void> {
  const newest = new Map<string, StoredEvent>();
  for (const entry of batch) {
    const met = newest.get(entry.key);
    if (!met || isNewerEvent(entry.event, met.event)) newest.set(entry.key, entry);
  }
  const database = await openEventCache();
  isEmpty = false;
  const transaction = database.transaction(["events", "deletions"], "readwrite");
  const [events, deletions] = [transaction.objectStore("events"), transaction.objectStore("deletions")];
  const writes = Array.from(newest.values(), async (entry) => {
    const present = await events.get(entry.key);
    if (present && !isNewerEvent(entry.event, present.event)) return;
    const keepsFormer = present && entry.event.kind === REPO_ANNOUNCEMENT_KIND;
    await events.put(keepsFormer ? { ...entry, former: present.event } : entry);
    if (entry.event.kind === DELETION_KIND && entry.verified) {
      await deletions.add(JSON.stringify(entry.event));
    }
  });
  await Promise.all([...writes, transaction.done]);
}

/**
 * Keeps the events for later visits, except what belongs to a private repository. Failures are ignored: the
 * cache only saves time.
 */
export async function addEventsToLocalCache(events: readonly NostrEvent[]): Promise<void> {
  await write(events.filter((event) => !isPrivateEvent(event))).catch(() => {});
}

// Reading

const MANY = 500;
/** Nothing that was deleted may come back from here, so the deletions are read first. */
let deletionsRead: Promise<unknown> = Promise.resolve();

/** What the device holds for these filters, newest first; never what has become known as private. */
export async function localCacheRequest(filters: readonly Filter[]): Promise<NostrEvent[]> {
  await Promise.all([writing.catch(() => {}), deletionsRead]);
  const database = await openEventCache();
  if (isEmpty) return [];
  const { store } = database.transaction("events");
  const answers = await Promise.all(
    filters.map(async (filter) => {
      const entries = await readIndex(store, filter);
      if (entries.length > MANY) await handBackThread(); // reading them took long enough
      const candidates = new Map(entries.map((entry) => [entry.key, entry]));
      const untested = { ...filter };
      const pointer = narrowestPointer(filter);
      if (pointer) delete untested[pointer.field]; // that was the index
      return [...candidates.values()]
        .filter(({ event }) => !isPrivateEventId(event.id) && matchFilter(untested, event))
        .sort((a, b) => a.age - b.age)
        .slice(0, filter.limit);
    }),
  );
  const found = new Map(answers.flat().map((entry) => [entry.key, entry]));
  return [...found.values()].sort((a, b) => a.age - b.age).map(readEvent);
}

/** What an announcement has replaced, where this device had seen that. */
export async function readFormerVersion(announcement: NostrEvent): Promise<NostrEvent | undefined> {
  await writing.catch(() => {});
  const entry = await (await openEventCache()).get("events", getEventUID(announcement));
  return entry?.event.id === announcement.id && !isPrivateEventId(announcement.id) ? entry.former : undefined;
}

type EventEntries = IDBPObjectStore<EventCacheSchema, ["events"], "events", "readonly">;

interface TagQuery {
  field: `#${string}`;
  keys: string[];
}

function tagQueries(filter: Filter): TagQuery[] {
  return Object.entries(filter).flatMap(([name, values]) =>
    /^#[a-zA-Z]$/.test(name) && Array.isArray(values)
      ? { field: `#${name.slice(1)}` as const, keys: values.map((value) => `${name.slice(1)}:${value}`) }
      : [],
  );
}

/** Many events share an identifier, a kind or a topic; the other tags point at one thing. */
function narrowestPointer(filter: Filter): TagQuery | undefined {
  const [narrowest] = tagQueries(filter)
    .filter(({ field }) => !["#d", "#k", "#t"].includes(field))
    .sort((a, b) => a.keys.length - b.keys.length);
  return filter.ids ? undefined : narrowest;
}

/** Reads through the index that narrows the filter down most; the caller tests whatever else it asks. */
async function readIndex(store: EventEntries, filter: Filter): Promise<StoredEvent[]> {
  const { ids, authors, kinds, limit } = filter;
  if (filter.search !== undefined) return []; // only relays can search
  if (ids) return readAll(ids.map((id) => store.index("id").getAll(id)));
  const readTag = ({ keys }: TagQuery) => readAll(keys.map((key) => store.index("tag").getAll(key)));
  const pointer = narrowestPointer(filter);
  if (pointer) return (await readNewestOfMany(store, filter, pointer)) ?? readTag(pointer);

  const tags = tagQueries(filter);
  // Indexes run from the newest on: without tags left to test, no more is read than was asked for.
  const most = tags.length === 0 ? limit : undefined;
  const [from, to] = agesOf(filter);
  const within = (...prefix: (string | number)[]) => IDBKeyRange.bound([...prefix, from], [...prefix, to]);
  if (authors && kinds) {
    const pairs = authors.flatMap((author) => kinds.map((kind) => within(author, kind)));
    return readAll(pairs.map((range) => store.index("author").getAll(range, most)));
  }
  if (authors) {
    return readAll(
      authors.map((author) => store.index("author").getAll(IDBKeyRange.bound([author], [author, []]))),
    );
  }
  if (tags[0]) return readTag(tags[0]);
  if (kinds) return readAll(kinds.map((kind) => store.index("kind").getAll(within(kind), most)));
  return store.index("age").getAll(IDBKeyRange.bound(from, to), most);
}

const agesOf = ({ since = -Infinity, until = Infinity }: Filter) => [-until, -since] as const;

/**
 * The index of tags knows no times, and to read thousands of events for the newest few would hold the page up: their
 * keys are enough to find these. Gives nothing where all can be read as well.
 */
async function readNewestOfMany(
  store: EventEntries,
  filter: Filter,
  { keys }: TagQuery,
): Promise<StoredEvent[] | undefined> {
  const { kinds, limit = Infinity } = filter;
  if (!kinds || limit > MANY) return undefined;
  const counts = await Promise.all(keys.map((key) => store.index("tag").count(key)));
  if (counts.every((count) => count <= MANY)) return undefined;

  const tagged = new Set((await Promise.all(keys.map((key) => store.index("tag").getAllKeys(key)))).flat());
  const [from, to] = agesOf(filter);
  const newestOfKind = async (kind: number) => {
    const newestFirst = await store.index("kind").getAllKeys(IDBKeyRange.bound([kind, from], [kind, to]));
    const candidates = newestFirst.filter((key) => tagged.has(key));
    const found: StoredEvent[] = [];
    while (candidates.length > 0 && found.length < limit) {
      const entries = await Promise.all(candidates.splice(0, limit).map((key) => store.get(key)));
      found.push(...entries.flatMap((entry) => (entry && matchFilter(filter, entry.event) ? entry : [])));
    }
    return found;
  };
  return readAll(kinds.map(newestOfKind));
}

async function readAll(reads: Promise<StoredEvent[]>[]): Promise<StoredEvent[]> {
  return (await Promise.all(reads)).flat();
}

/** A signature that this device has checked needs no second check, which takes a millisecond each. */
function readEvent({ event, verified }: StoredEvent): NostrEvent {
  if (verified) event[verifiedSymbol] = true;
  markFromCache(event);
  return event;
}

// Deletions

const TOMBSTONE_DURABILITY_TIMEOUT_MS = 5000;

const MAX_DELETION_TEXTS = 50;

/** Every deletion that this device has checked: read now, and taken apart when somebody asks for them. */
export async function loadStoredDeletions(): Promise<() => NostrEvent[]> {
  const reading = openEventCache().then((database) => database.getAll("deletions"));
  deletionsRead = reading.catch(() => {});
  const texts = await reading;
  if (texts.length > MAX_DELETION_TEXTS) joinDeletionTexts().catch(() => {}); // the next start tries again
  return () => {
    const deletions: NostrEvent[] = JSON.parse(`[${texts.join()}]`);
    for (const deletion of deletions) deletion[verifiedSymbol] = true;
    return deletions;
  };
}

async function joinDeletionTexts(): Promise<void> {
  const { store, done } = (await openEventCache()).transaction("deletions", "readwrite");
  const text = (await store.getAll()).join();
  await Promise.all([store.clear(), store.add(text), done]);
}

/** Done when the deletion lies on the device: without it, what was deleted would come back from the cache. */
export async function saveDeletionTombstone(deletion: NostrEvent): Promise<void> {
  if (isPrivateEvent(deletion)) return;
  if (await isDoneWithin(TOMBSTONE_DURABILITY_TIMEOUT_MS, write([deletion]))) return;
  throw new Error(
    `Deletion tombstone ${deletion.id} was not durably stored within ${TOMBSTONE_DURABILITY_TIMEOUT_MS}ms`,
  );
}

// Room

const MAX_STORED_EVENTS = 50_000;

/** Makes room by dropping what was stored longest ago. Deletions stay, or what they deleted would return. */
export async function pruneLocalCache(keep = MAX_STORED_EVENTS): Promise<void> {
  const database = await openEventCache();
  const { store, done } = database.transaction("events", "readwrite");
  let surplus = (await store.count()) - keep;
  let cursor = surplus > 0 ? await store.index("storedAt").openCursor() : null;
  while (cursor && surplus > 0) {
    if (cursor.value.event.kind !== DELETION_KIND) {
      await cursor.delete();
      surplus--;
    }
    cursor = await cursor.continue();
  }
  await done;
}
