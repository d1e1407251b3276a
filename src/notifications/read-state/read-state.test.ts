/*
 * Checks how read and archived marks are compacted, parsed, merged and cut to size, partly with
 * fixed examples and partly by simulation. In the simulation, three devices act at random on one
 * shared world and exchange their states through a single relay slot. A device keeps a base and a
 * queue of patches, and replays the queue whenever the base changes. Beside the states travels a
 * plain record of deeds, from which the expected marks are worked out without looking at bounds or
 * lists. The random numbers are seeded, so a failing seed can be run again.
 */
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { type Dated, isNewerEvent, unixNow } from "@/lib/newest-first";
import { seededRandom } from "@/lib/seeded-random";
import { compactReadState } from "./compact-read-state";
import { withAllMarked, withMarks, withoutMarks } from "./marks";
import {
  broughtBack,
  DEFAULT_NOTIFICATION_READ_STATE,
  isNotificationArchived,
  isNotificationRead,
  isValidNotificationReadState,
  mergeReadStates,
  type NotificationReadState,
  parseNotificationReadState,
  readStatePatch,
  readStatesEqual,
  saysMoreThan,
  shortestPatchStates,
  withChangedMarks,
} from "./read-state";
import { publishableState } from "./state-event";

const DAY = 86_400;
/**
 * A fixed clock, handed to the compaction as its present, keeps these results the same on every
 * run.
 */
const START = 1_700_000_000;
const ADA = "a".repeat(64);
const BEN = "b".repeat(64);

describe("compaction", () => {
  const daysAgo = (days: number) => sampleEvent({ kind: 1621, pubkey: BEN, created_at: START - days * DAY });
  // Only events passed in have a known age. The check for missing events says yes to any time, so
  // nothing holds the bound back on that account.
  const compact = (events: Parameters<typeof compactReadState>[0], state: Partial<NotificationReadState>) =>
    compactReadState(
      events,
      { ...DEFAULT_NOTIFICATION_READ_STATE, ...state },
      ADA,
      (id) => events.find((event) => event.id === id)?.created_at,
      () => true,
      START,
    );

  it("drops the ids that time has passed, and keeps those of unknown age", () => {
    const [old, young] = [daysAgo(5), daysAgo(1)];
    // The bound moves to three days before START. The id from five days ago falls behind it and
    // goes; the one from yesterday is still needed, and the unknown one might be.
    const state = compact([old, young], { ri: [old.id, "f".repeat(64), young.id] });
    expect(state).toMatchObject({ rb: START - 3 * DAY, ri: ["f".repeat(64), young.id] });
  });

  it("stops before the oldest unread event of others", () => {
    const own = sampleEvent({ kind: 1111, pubkey: ADA, created_at: START - 9 * DAY });
    const unread = daysAgo(5);
    // One's own event from nine days ago doesn't hold the bound back. The oldest unread one does,
    // and the bound ends a second before it so as not to cover it.
    expect(compact([own, unread, daysAgo(4)], {}).rb).toBe(unread.created_at - 1);
  });

  // Of a week's notifications only the newest may have arrived when somebody opens the first.
  it("leaves everything as it is while events may be missing", () => {
    const state = { ...DEFAULT_NOTIFICATION_READ_STATE, rb: START - 8 * DAY, ri: [daysAgo(7).id] };
    // Events are complete for the last two days only, while the bound stands at eight: moving it
    // could cover unread events that haven't arrived.
    const isKnownSince = (time: number) => time > START - 2 * DAY;
    expect(compactReadState([], state, ADA, () => undefined, isKnownSince, START)).toBe(state);
  });

  it("names one event that stays unread rather than the hundreds read after it", () => {
    const forgotten = daysAgo(100);
    // Five a day, from 90 days ago to about 10, and all of them read. Listing them would take 400
    // ids, so the bound has to pass the forgotten one and name it as an exception.
    const read = Array.from({ length: 400 }, (_, i) => daysAgo(90 - i / 5));
    const state = compact([forgotten, ...read], { ri: read.map(({ id }) => id) });
    expect(state.ri.length).toBeLessThanOrEqual(200);
    const ids = new Set(state.ri);
    expect(isNotificationRead(forgotten, state, ids)).toBe(false);
    expect(read.every((event) => isNotificationRead(event, state, ids))).toBe(true);
    // The trip through JSON drops undefined fields, as publishing does, and the rest must still be
    // valid.
    expect(isValidNotificationReadState(JSON.parse(JSON.stringify(state)))).toBe(true);
  });
});

// A lacking field discards the whole state, even the usable rb of 5. With all four fields there,
// each broken one falls back by itself, and a list keeps those entries that are strings.
it.each<[string, unknown, Partial<NotificationReadState>]>([
  ["text", "read", {}],
  ["a lacking field", { rb: 5, ri: [], ab: 5 }, {}],
  ["fields of other types", { rb: "5", ri: "x", ab: 7, ai: ["x", 3] }, { ab: 7, ai: ["x"] }],
  ["broken additions", { rb: 5, ri: [], ab: 0, ai: [], rt: { x: [1, 2] }, v: -1 }, { rb: 5 }],
])("makes the best of %s", (_, stored, expected) => {
  expect(parseNotificationReadState(stored)).toEqual({ ...DEFAULT_NOTIFICATION_READ_STATE, ...expected });
});

// Three devices that do anything in any order

type Side = "read" | "archived";

/** What somebody did to one event, and all that their device had heard of by then. */
interface Deed {
  event: string;
  side: Side;
  marked: boolean;
  /**
   * Sets are merged when devices hear of each other, so this holds indirect knowledge too. Two
   * deeds that don't know of each other have no order.
   */
  after: ReadonlySet<Deed>;
}

interface Published extends Dated {
  state: NotificationReadState;
  deeds: ReadonlySet<Deed>;
}

class World {
  now = START;
  events: Dated[] = [];
  /**
   * One slot: a newer version replaces the older, and whatever the older alone said must come back
   * from a device.
   */
  relay: Published | undefined;
  deeds: Deed[] = [];
  published = 0;
}

/**
 * Between calls, `state` equals `base` with the queue replayed on it. The base takes in what was
 * heard or published; the queue holds the changes made since this device last published.
 */
class Device {
  state: NotificationReadState = { ...DEFAULT_NOTIFICATION_READ_STATE };
  queue: ReturnType<typeof shortestPatchStates>[] = [];
  base: NotificationReadState = this.state;
  applied: Published | undefined;
  known: Dated[] = [];
  deeds = new Set<Deed>();

  constructor(
    readonly world: World,
    readonly clockLead: number,
    /** Some only show how many there are, and load the newest. */
    readonly loadsAll: boolean,
  ) {}

  /** Devices keep the times of what they mark. */
  times = new Map<string, number>();
  /**
   * An arrow function, since it is handed on as a callback. It gives undefined for events neither
   * loaded nor marked here.
   */
  timeOf = (id: string) => this.known.find((event) => event.id === id)?.created_at ?? this.times.get(id);

  isMarked(event: Dated, side: Side, state = this.state): boolean {
    return side === "read"
      ? isNotificationRead(event, state, new Set(state.ri))
      : isNotificationArchived(event, state, new Set(state.ai));
  }

  change(next: NotificationReadState): void {
    // Copied before the loop, so that deeds of one change don't count as made after each other.
    const after = new Set(this.deeds);
    // Goes through the whole world, not just the loaded events, because a moved bound also marks
    // events this device hasn't seen.
    for (const event of this.world.events) {
      for (const side of ["read", "archived"] as const) {
        const marked = this.isMarked(event, side, next);
        if (marked === this.isMarked(event, side)) continue;
        this.times.set(event.id, event.created_at);
        const deed = { event: event.id, side, marked, after };
        this.deeds.add(deed);
        this.world.deeds.push(deed);
      }
    }
    // The patch needs the old state, so it is made before the state is replaced.
    this.queue.push(shortestPatchStates(this.state, next));
    this.state = next;
  }

  replay(): void {
    this.state = this.queue.reduce(
      (state, { before, after }) => readStatePatch(before, after)(state),
      this.base,
    );
  }

  load(): void {
    const newest = [...this.world.events].sort((a, b) => b.created_at - a.created_at);
    this.known = this.loadsAll ? newest : newest.slice(0, 4);
  }

  hear(): void {
    this.load();
    const { relay } = this.world;
    if (!relay || relay === this.applied) return;
    // Merged into the base and not the state: the queued changes must come on top of what others
    // said.
    this.base = mergeReadStates(this.base, relay.state, this.timeOf);
    this.applied = relay;
    for (const deed of relay.deeds) this.deeds.add(deed);
    this.replay();
  }

  /** From what was heard last: others may have published since. */
  publish(): void {
    this.load();
    const { world, applied } = this;
    const seen = applied?.state ?? DEFAULT_NOTIFICATION_READ_STATE;
    // Without this check devices would answer each other's versions for ever.
    if (!saysMoreThan(this.state, seen, this.timeOf)) return;
    const events = this.known.map((event) => sampleEvent({ kind: 1621, pubkey: BEN, ...event }));
    // A device that loads just the newest can't vouch that nothing is missing, so it doesn't
    // compact.
    const state = this.loadsAll
      ? compactReadState(events, this.state, ADA, this.timeOf, () => true, world.now)
      : this.state;
    // The id starts with the count modulo 7, so ids don't sort by age: the sixth is "66", the
    // seventh "07". The time is at least a second past the version last applied, even if this
    // clock runs behind. The JSON copy keeps devices from sharing objects.
    const published: Published = {
      id: String(++world.published % 7) + world.published,
      created_at: Math.max(world.now + this.clockLead, (applied?.created_at ?? 0) + 1),
      state: JSON.parse(JSON.stringify(state)),
      deeds: new Set(this.deeds),
    };
    this.base = state;
    this.applied = published;
    this.queue = [];
    this.replay();
    // A version that loses here is still this device's `applied`, so the next hear() sees another
    // one and merges it.
    if (!world.relay || isNewerEvent(published, world.relay)) world.relay = published;
  }
}

function liveThrough(seed: number, withRestores: boolean): { world: World; devices: Device[] } {
  const nextRandom = seededRandom(seed);
  const random = (below: number) => Math.floor(nextRandom() * below);
  const world = new World();
  // One clock is right, one 90 seconds ahead and one 240 behind; the third device loads only the
  // four newest events.
  const devices = [0, 90, -240].map((lead, i) => new Device(world, lead, i < 2));
  const versions: NotificationReadState[] = [];
  const pick = <T>(list: readonly T[]) => list[random(list.length)];
  for (let step = 0; step < 80; step++) {
    const device = pick(devices);
    if (!device) continue;
    const event = pick(device.known);
    const chosen = event ? [event] : [];
    const deed = random(withRestores ? 13 : 12);
    // Three steps in four take under 20 seconds, less than the clocks differ, so the order of
    // timestamps often contradicts the order of deeds.
    world.now += random(4) === 0 ? random(DAY) : random(20);
    if (deed < 2) {
      const id = (world.events.length + 1).toString(16).padStart(64, "0");
      world.events.push({ id, created_at: world.now - random(DAY) }); // some were offline when they signed
    } else if (deed < 5) device.hear();
    else if (deed < 7) device.publish();
    else if (deed === 7) device.change(withChangedMarks(device.state, (read) => withMarks(read, chosen)));
    else if (deed === 8) device.change(withChangedMarks(device.state, (read) => withoutMarks(read, chosen)));
    else if (deed === 9) {
      const mark: Parameters<typeof withChangedMarks>[1] = (marks) => withMarks(marks, chosen);
      device.change(withChangedMarks(device.state, mark, mark));
    } else if (deed === 10) {
      device.change(
        withChangedMarks(
          device.state,
          (read) => read,
          (archived) => withoutMarks(archived, chosen),
        ),
      );
    } else if (deed === 11 && random(4) === 0) {
      const mark: Parameters<typeof withChangedMarks>[1] = (marks) =>
        withAllMarked(marks, world.now - 10 * DAY, device.known);
      device.change(withChangedMarks(device.state, mark, mark));
    } else if (deed === 12) {
      // Versions of all devices go into one list, so a device may bring back another's. The queue
      // is emptied, or its patches would change the restored version again.
      versions.push(device.state);
      device.base = broughtBack(pick(versions) ?? device.state, device.state);
      device.queue = [];
      device.replay();
    }
  }
  // No more changes now: the devices just hear and publish in turn until they have settled.
  for (let round = 0; round < 6; round++) {
    for (const device of devices) {
      device.hear();
      device.publish();
    }
  }
  return { world, devices };
}

const everyMark = (device: Device) =>
  device.world.events.map((event) => [device.isMarked(event, "read"), device.isMarked(event, "archived")]);

it("ends with the same on all devices, and with what somebody last did to each event", () => {
  for (let seed = 1; seed <= 400; seed++) {
    const { world, devices } = liveThrough(seed, false);
    const [first, ...others] = devices.map(everyMark);
    for (const other of others) expect(other, `seed ${seed}`).toEqual(first);
    for (const event of world.events) {
      for (const side of ["read", "archived"] as const) {
        const deeds = world.deeds.filter((deed) => deed.event === event.id && deed.side === side);
        // Keeps the deeds that no other was made after. If one device marks an event and another
        // unmarks it unheard, both stay and either result will do; with no deed at all, the event
        // must be unmarked.
        const last = deeds.filter((deed) => !deeds.some(({ after }) => after.has(deed)));
        const possible = last.length > 0 ? last.map(({ marked }) => marked) : [false];
        expect(possible, `seed ${seed}, ${side} ${event.id}`).toContain(devices[0]?.isMarked(event, side));
      }
    }
  }
});

it("agrees on one version when several are brought back at once", () => {
  for (let seed = 1; seed <= 150; seed++) {
    // Restores leave no deed behind, so only agreement can be checked here, not who acted last.
    const [first, ...others] = liveThrough(seed, true).devices;
    for (const other of others) expect(other.state.v, `seed ${seed}`).toBe(first?.state.v);
    for (const other of others) expect(everyMark(other), `seed ${seed}`).toEqual(first && everyMark(first));
  }
});

it("lets no clock that is ahead, and no event dated ahead, mark what is still to come", () => {
  // The real time, since mergeReadStates is given no clock and START would lie far in the past.
  const now = unixNow();
  const own = { ...DEFAULT_NOTIFICATION_READ_STATE, rb: now - DAY };
  const ahead = { ...DEFAULT_NOTIFICATION_READ_STATE, rb: now + 300 * DAY };
  expect(mergeReadStates(own, ahead, () => undefined).rb).toBe(own.rb);
  const ids = Array.from({ length: 400 }, (_, i) => i.toString(16).padStart(64, "0"));
  const named = { ...own, ri: ids };
  // Gives every id the same age, whatever its event says, and lets the device's clock differ from
  // the real one.
  const compact = (timeOfAll: number, clock: number) => {
    const events = [sampleEvent({ kind: 1621, pubkey: BEN, created_at: now - 60 })];
    const marked = { ...named, ri: [...ids, ...events.map(({ id }) => id)] };
    const timeOf = () => timeOfAll;
    return compactReadState(events, marked, ADA, timeOf, () => true, clock).rb;
  };
  // First the ids are dated a day ahead, then the clock runs ten days ahead. In neither case may
  // the bound reach the present.
  expect(compact(now + DAY, now)).toBeLessThan(now);
  expect(compact(now - DAY, now + 10 * DAY)).toBeLessThan(now - 3600); // others may arrive late
});

it("says in one event that everything is archived, right after a flood of hundreds of issues", () => {
  const now = unixNow();
  // One a second, so all 900 lie within the last 15 minutes.
  const flood = Array.from({ length: 900 }, (_, i) =>
    sampleEvent({ kind: 1621, pubkey: BEN, created_at: now - i }),
  );
  const timeOf = (id: string) => flood.find((event) => event.id === id)?.created_at;
  const mark: Parameters<typeof withChangedMarks>[1] = (marks) => withMarks(marks, flood);
  const archived = withChangedMarks(DEFAULT_NOTIFICATION_READ_STATE, mark, mark);
  const compact = compactReadState(flood, archived, ADA, timeOf, () => true, now);
  const published = publishableState(compact, timeOf);
  // Equal means that the compacted state already fit, and nothing had to be cut.
  expect(published).toEqual(compact);
  const ids = new Set(published.ai);
  expect(flood.every((event) => isNotificationArchived(event, published, ids))).toBe(true);
  expect(published.ab).toBeLessThanOrEqual(now);
});

// "Mark all" doesn't make anybody forget what was marked unread before.
it("keeps within one event, whatever is marked, and never leaves out what nobody has seen", () => {
  const named = (first: number, count: number) =>
    Array.from({ length: count }, (_, i) => (first + i).toString(16).padStart(64, "0"));
  const turnsTo = (level: number, ids: readonly string[]) =>
    Object.fromEntries(ids.map((id, i) => [id, [level, START + i] as const]));
  const untouched = named(0, 150);
  const turns = { ...turnsTo(0, untouched), ...turnsTo(2, named(1000, 1000)) };
  const ids = named(2000, 1001);
  // An id takes 67 characters in JSON with its quotes and comma, so the two lists alone come to
  // about 134,000, twice what is allowed.
  const state = { rb: START + DAY, ri: ids, ab: START + DAY, ai: ids, rt: turns, at: turns };
  // Times rise with the number in the id, which makes the last id the youngest: it has to survive
  // the cut.
  const published = publishableState(state, (id) => START + 2 * DAY + Number.parseInt(id, 16));
  expect(JSON.stringify(published).length).toBeLessThan(65_530);
  expect(untouched.filter((id) => published.rt?.[id]?.[0] !== 0)).toEqual([]);
  expect(published.ri.length).toBeGreaterThan(100);
  expect(published.ri).toContain(ids.at(-1));
});

it("counts lists as equal whatever their order", () => {
  const [x, y] = ["1".repeat(64), "2".repeat(64)];
  const state = { ...DEFAULT_NOTIFICATION_READ_STATE, ri: [x, y] };
  // The doubled x must not count either.
  expect(readStatesEqual(state, { ...state, ri: [y, x, x] })).toBe(true);
  expect(readStatesEqual(state, { ...state, ai: [x] })).toBe(false);
});
