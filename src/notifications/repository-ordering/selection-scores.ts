/*
 * Turns openings of repositories into scores that fade with time, and sorts lists by them. A
 * document holds, for each repository and device, a pair of hundredths of a score and the second
 * for which it holds. Decay is worked out when a pair is read, and enters the document only with
 * the next opening. Recording goes through the same merge that joins documents, so both keep the
 * same rules. The functions read no clock and leave their arguments unchanged: the caller passes
 * the time in milliseconds.
 */
import {
  EMPTY_SELECTIONS,
  type RepoSelectionDocument,
  type SelectionEntry,
} from "@/events/app-data/repository-ordering-event";
import type { RepoCoordinate } from "@/events/coordinates";
import { sortedUnique } from "@/lib/sets";

const WEEK_MS = 7 * 24 * 3600 * 1000;
/** A score keeps nine tenths of its value a week. */
const REPO_SELECTION_HALF_LIFE_MS = (WEEK_MS * Math.log(0.5)) / Math.log(0.9);
const MIN_REPO_SELECTION_SCORE = 0.01;
/** Who comes back so soon is still at the same thing: it counts for less. */
const REPO_SELECTION_RAMP_MS = 300_000;

interface Score {
  readonly score: number;
  /** In milliseconds. */
  readonly at: number;
}

export type SelectionScores = ReadonlyMap<string, Score>;

/**
 * An entry dated in the future counts in full instead of growing, because its age is held at zero
 * or more. The half-life is about 6.58 weeks, so a score of 1 becomes 0.9 after one week. Below
 * the minimum the result is exactly 0, which lets callers test for it and lets the comparator find
 * ties.
 */
function decayedSelectionScore(entry: Score | undefined, now: number): number {
  if (!entry) return 0;
  const score = entry.score * 0.5 ** (Math.max(0, now - entry.at) / REPO_SELECTION_HALF_LIFE_MS);
  return score < MIN_REPO_SELECTION_SCORE ? 0 : score;
}

/**
 * Converts the stored pair: [110, 1700000000] is a score of 1.1 at 1700000000000 ms.
 */
function decayedEntry(entry: SelectionEntry | undefined, now: number): number {
  return decayedSelectionScore(entry && { score: entry[0] / 100, at: entry[1] * 1000 }, now);
}

/**
 * Picks the same pair whichever way round the two are given: the later second wins, and within one
 * second the higher score.
 */
function laterEntry(a: SelectionEntry, b: SelectionEntry): SelectionEntry {
  return b[1] - a[1] > 0 || (b[1] === a[1] && b[0] > a[0]) ? b : a;
}

/** What either side knows. What has decayed to nothing is left out, and the order is always the same. */
export function mergeRepoSelections(
  a: RepoSelectionDocument,
  b: RepoSelectionDocument,
  now: number,
): RepoSelectionDocument {
  const counts = (entry: SelectionEntry | undefined) => decayedEntry(entry, now) > 0;
  // Sorted keys give equal contents the same JSON text, on which the store relies to notice
  // changes.
  const repositories = sortedUnique([...Object.keys(a.r), ...Object.keys(b.r)]).flatMap((coordinate) => {
    const [ofA = {}, ofB = {}] = [a.r[coordinate], b.r[coordinate]];
    const devices = sortedUnique([...Object.keys(ofA), ...Object.keys(ofB)]).flatMap((device) => {
      const [entry, ...others] = [ofA[device], ofB[device]].filter(
        (known): known is SelectionEntry => known !== undefined && counts(known),
      );
      return entry ? [[device, others.reduce(laterEntry, entry)] as const] : [];
    });
    // A repository goes once its last device has decayed.
    return devices.length > 0 ? [[coordinate, Object.fromEntries(devices)] as const] : [];
  });
  return { v: 3, r: Object.fromEntries(repositories) };
}

/**
 * Surviving entries keep their stored numbers; they aren't rescaled to now.
 */
export const withoutDecayed = (document: RepoSelectionDocument, now: number) =>
  mergeRepoSelections(document, EMPTY_SELECTIONS, now);

/** Counts one opening of the repository on the device. */
export function recordRepoSelection(
  document: RepoSelectionDocument,
  device: string,
  coordinate: RepoCoordinate,
  now: number,
): RepoSelectionDocument {
  const before = document.r[coordinate]?.[device];
  const at = before?.[1] ?? 0;
  const sinceLast = Math.max(0, now - at * 1000);
  // The gain rises from 10 to 100 over the ramp: 150000 ms after the last opening it is 55.
  const gain = before ? Math.round(10 + 90 * Math.min(1, sinceLast / REPO_SELECTION_RAMP_MS)) : 100;
  // The old score is decayed to now before the gain is added, since the new pair carries a new
  // time. That time never goes back, even if the clock does.
  const entry: SelectionEntry = [
    Math.round(decayedEntry(before, now) * 100) + gain,
    Math.max(Math.floor(now / 1000), at),
  ];
  // The new entry wins the merge: its time is later, or equal with a higher score.
  return mergeRepoSelections(document, { v: 3, r: { [coordinate]: { [device]: entry } } }, now);
}

/** What all devices together say of each repository. */
export function summedSelectionScores(document: RepoSelectionDocument, now: number): SelectionScores {
  const scores = new Map<string, Score>();
  for (const [coordinate, devices] of Object.entries(document.r)) {
    const score = Object.values(devices).reduce((sum, entry) => sum + decayedEntry(entry, now), 0);
    // The sum is already decayed, so it is dated now; the comparator decays it only from here on.
    if (score > 0) scores.set(coordinate, { score, at: now });
  }
  return scores;
}

interface ListedRepository {
  readonly selectedCoordinate: RepoCoordinate;
  readonly updatedAt: number;
}

/** What people open most comes first, then what they pinned, then what changed last. */
export function repoSelectionComparator(
  scores: SelectionScores,
  now: number,
  pinned: readonly string[] = [],
): (a: ListedRepository, b: ListedRepository) => number {
  const scoreOf = ({ selectedCoordinate }: ListedRepository) =>
    decayedSelectionScore(scores.get(selectedCoordinate), now);
  const placeOf = ({ selectedCoordinate }: ListedRepository) => {
    const place = pinned.indexOf(selectedCoordinate);
    // What isn't pinned shares the place after the last pin.
    return place < 0 ? pinned.length : place;
  };
  // A difference of 0 falls through to the next criterion, so pins matter only between equal
  // scores, mostly those of 0.
  return (a, b) => scoreOf(b) - scoreOf(a) || placeOf(a) - placeOf(b) || b.updatedAt - a.updatedAt;
}
