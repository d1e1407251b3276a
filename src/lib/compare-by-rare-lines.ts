import { type ChangedLines, findChanges, gapsWithChanges, placeChanges } from "./compare-lines";

/** Lines that stand more often than this in a text say nothing about what belongs together. */
const MOST_OCCURRENCES = 64;

const LOOKS_AT_A_TIME = 20_000;

/** Lines to compare of both texts: from the start up to, but without, the end. */
interface Region {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

/**
 * Which lines of two texts differ, told the way git tells it when it merges: what both texts share is found by its
 * rarest lines. So a moved or repeated bracket isn't taken for something that stayed, which would let two changes of
 * one function pass for changes in different places. Equal lines have equal numbers, all of them below `idCount`.
 */
export function* compareByRareLines(
  oldIds: Int32Array,
  newIds: Int32Array,
  idCount: number,
): Generator<void, ChangedLines> {
  const changed = { old: new Uint8Array(oldIds.length), new: new Uint8Array(newIds.length) };
  const index = new LineIndex(oldIds, idCount);
  const regions: Region[] = [{ oldStart: 0, oldEnd: oldIds.length, newStart: 0, newEnd: newIds.length }];
  for (let region = regions.pop(); region; region = regions.pop()) {
    const { oldStart, oldEnd, newStart, newEnd } = region;
    const shared =
      oldStart < oldEnd && newStart < newEnd ? yield* findSharedPart(index, newIds, region) : "nothing";
    yield;
    if (shared === "nothing") {
      changed.old.fill(1, oldStart, oldEnd);
      changed.new.fill(1, newStart, newEnd);
    } else if (shared === "only common lines") {
      yield* findChanges(oldIds.subarray(oldStart, oldEnd), newIds.subarray(newStart, newEnd), {
        old: changed.old.subarray(oldStart, oldEnd),
        new: changed.new.subarray(newStart, newEnd),
      });
    } else {
      regions.push(
        { oldStart, oldEnd: shared.oldStart, newStart, newEnd: shared.newStart },
        { oldStart: shared.oldEnd, oldEnd, newStart: shared.newEnd, newEnd },
      );
    }
  }
  yield* placeChanges(undefined, oldIds, changed.old, gapsWithChanges(changed.new));
  yield* placeChanges(undefined, newIds, changed.new, gapsWithChanges(changed.old));
  return changed;
}

/** Where each line stands in a part of the older text. */
class LineIndex {
  /** By the line's number: how often it stands there, and its first place. */
  readonly counts: Int32Array;
  readonly first: Int32Array;
  /** By place: the next place of the same line, or -1. */
  readonly next: Int32Array;

  constructor(
    readonly ids: Int32Array,
    idCount: number,
  ) {
    this.counts = new Int32Array(idCount);
    this.first = new Int32Array(idCount);
    this.next = new Int32Array(ids.length);
  }

  countAt(place: number): number {
    return this.counts[this.ids[place] ?? 0] ?? 0;
  }

  fill(start: number, end: number): void {
    for (let place = end - 1; place >= start; place--) {
      const id = this.ids[place] ?? 0;
      const count = this.counts[id] ?? 0;
      this.next[place] = count === 0 ? -1 : (this.first[id] ?? -1);
      this.first[id] = place;
      this.counts[id] = count + 1;
    }
  }

  clear(start: number, end: number): void {
    for (let place = start; place < end; place++) this.counts[this.ids[place] ?? 0] = 0;
  }
}

/** The part around the rarest line that both texts share; of equally rare ones, the longest. */
function* findSharedPart(
  index: LineIndex,
  newIds: Int32Array,
  { oldStart, oldEnd, newStart, newEnd }: Region,
): Generator<void, Region | "nothing" | "only common lines"> {
  const oldIds = index.ids;
  index.fill(oldStart, oldEnd);
  let best: Region | undefined;
  let rarest = MOST_OCCURRENCES + 1;
  let sharesAny = false;
  let looks = 0;
  for (let place = newStart; place < newEnd; ) {
    let nextPlace = place + 1;
    const id = newIds[place] ?? 0;
    const count = index.counts[id] ?? 0;
    if (count > 0) sharesAny = true;
    for (let match = count > 0 && count <= rarest ? (index.first[id] ?? -1) : -1; match >= 0; ) {
      if (++looks % LOOKS_AT_A_TIME === 0) yield;
      let [from, newFrom, to, newTo] = [match, place, match + 1, place + 1];
      let rarity = count;
      while (from > oldStart && newFrom > newStart && oldIds[from - 1] === newIds[newFrom - 1]) {
        from--;
        newFrom--;
        if (rarity > 1) rarity = Math.min(rarity, index.countAt(from));
      }
      while (to < oldEnd && newTo < newEnd && oldIds[to] === newIds[newTo]) {
        if (rarity > 1) rarity = Math.min(rarity, index.countAt(to));
        to++;
        newTo++;
      }
      nextPlace = Math.max(nextPlace, newTo);
      const longest = best ? best.oldEnd - best.oldStart : 1;
      if (to - from > longest || rarity < rarest) {
        best = { oldStart: from, oldEnd: to, newStart: newFrom, newEnd: newTo };
        rarest = rarity;
      }
      do match = index.next[match] ?? -1;
      while (match >= 0 && match < to);
    }
    place = nextPlace;
  }
  index.clear(oldStart, oldEnd);
  if (sharesAny && rarest > MOST_OCCURRENCES) return "only common lines";
  return best ?? "nothing";
}
