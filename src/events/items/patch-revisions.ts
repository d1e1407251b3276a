import type { Judge } from "@/events/authority/who-may-change-items";
import { isDatedAhead } from "@/lib/newest-first";
import type { PatchEvent } from "./patch-event";
import { beginOfMailing, isFormOf, isInPlace, isResentAlone, isUnchanged, placeOf } from "./patch-places";
import { patchesOfThread, type SentPatch } from "./patch-thread";

/** One version of a patch series. */
export interface PatchRevisionChain {
  /** What it was begun with: its cover letter, if it has one. */
  readonly rootPatch: PatchEvent;
  /** The patches in the order in which they apply, behind the cover letter. */
  readonly chain: readonly PatchEvent[];
  /** All that was sent for this version, with what newer forms have replaced. */
  readonly sent: readonly PatchEvent[];
  /**
   * Of the newest version, what was sent as well, has no place in the chain, and was withdrawn by nobody: a merge would
   * lose it.
   */
  readonly leftOut: readonly PatchEvent[];
  /**
   * It came in place of an earlier version, doesn't say so, and begins on another commit. Only where that one is on the
   * branch it is sure that the series doesn't stand on patches that were sent before.
   */
  readonly isWholeOnBranchOnly: boolean;
}

interface Version {
  readonly rootPatch: PatchEvent;
  readonly letter: PatchEvent | undefined;
  readonly series: readonly PatchEvent[];
  readonly sent: PatchEvent[];
  readonly isWholeOnBranchOnly: boolean;
}

/** The patches that aren't in the series, or not any more, each with where it stood; 0 for one that never had a place. */
interface Displaced {
  readonly leftOut: Map<PatchEvent, number>;
  /** Others were sent in their place. */
  readonly replaced: Map<PatchEvent, number>;
}

const MAX_SERIES_LENGTH = 500;

/**
 * The versions of a series, oldest first. Each patch changes what was sent before it:
 *
 * | series | then comes | series now |
 * | --- | --- | --- |
 * | A B | C, made on B | A B C |
 * | A B | another form of B, made on A | A B' |
 * | A B | another form of A, made on main | A' in a new version; B is left out until it is sent again as well |
 * | A B | X, made on main, which has nothing in common with them | X, with A and B left out: it may be one more fix |
 * | A B | the same, marked as a new version, or "v2 1/1" | X |
 *
 * While something is left out, nothing can be merged.
 */
export function buildPatchRevisions(
  rootPatch: PatchEvent,
  patchesNaming: (id: string) => readonly PatchEvent[],
  judge: Judge,
): PatchRevisionChain[] {
  const [, ...others] = patchesOfThread(rootPatch, patchesNaming, judge);
  const patches = [rootPatch, ...others.map(({ patch }) => patch)];
  const commits = new Set(patches.map(({ commitId }) => commitId));
  const isSent = (commitId: string) => commits.has(commitId);
  let newest: Version = {
    rootPatch,
    letter: rootPatch.isCoverLetter ? rootPatch : undefined,
    series: rootPatch.isCoverLetter ? [] : [rootPatch],
    sent: [rootPatch],
    isWholeOnBranchOnly: false,
  };
  const versions = new Map([[rootPatch, newest]]);
  const displaced: Displaced = { leftOut: new Map(), replaced: new Map() };
  for (const sent of others) {
    newest = withPatch(newest, displaced, sent, isSent);
    newest.sent.push(sent.patch);
    versions.set(newest.rootPatch, newest);
  }
  // A cover letter may come after its patches, and then holds nothing up.
  const leftOut = [...displaced.leftOut.keys()].filter((patch) => !isLetterOfSome(patch, patches));
  return Array.from(versions.values(), ({ letter, series, ...version }) => ({
    ...version,
    chain: letter ? [letter, ...series] : series,
    leftOut: version.rootPatch === newest.rootPatch ? leftOut : [],
  }));
}

/**
 * What a series is once one more patch was sent. It takes its place behind the patch that it stands on, and displaces
 * what stood there and farther on. That is replaced once it was sent again as well, or once it is clear that the series
 * was told anew without it.
 */
function withPatch(
  version: Version,
  { leftOut, replaced }: Displaced,
  sent: SentPatch,
  isSent: (commitId: string) => boolean,
): Version {
  const { patch, answered } = sent;
  const { series } = version;
  // What a cover letter speaks of is still to come.
  const isLetterDisplaced = answered?.isCoverLetter && (leftOut.has(answered) || replaced.has(answered));
  const letter = isLetterDisplaced ? answered : undefined;
  const isMarked = patch.isRootRevision || letter?.isRootRevision === true;
  // One by a clock that is ahead has no place yet.
  const isPlaced = !patch.isCoverLetter && !isDatedAhead(patch.event);
  const place = isPlaced ? placeOf(sent, series, isMarked, isSent) : undefined;
  if (place === undefined || place >= MAX_SERIES_LENGTH) {
    leftOut.set(patch, 0);
    return version;
  }

  const behind = series.slice(place);
  const [first] = behind;
  const stay = isResentAlone(sent, behind) ? behind.slice(1) : [];
  const next = [...series.slice(0, place), patch, ...stay];
  const beginsVersion = isMarked || (place === 0 && first !== undefined);
  if (beginsVersion) replaced.clear();
  if (letter) for (const patches of [leftOut, replaced]) patches.delete(letter);
  const replace = (old: PatchEvent, from: number) => {
    leftOut.delete(old);
    replaced.set(old, from);
  };
  const gone = behind.slice(0, behind.length - stay.length);
  const isOlderForm = (old: PatchEvent) => isFormOf(old, patch);
  const isFormOfFirst = first !== undefined && isOlderForm(first);
  // Beside the first, another patch may have been left out, of which this is a newer form.
  const besideFirst = isFormOfFirst ? undefined : [...leftOut.keys()].find(isOlderForm);
  const isOfAnother =
    first !== undefined && besideFirst !== undefined && besideFirst.version >= first.version;
  const isInPlaceOfFirst =
    stay.length > 0 || isFormOfFirst || (!isOfAnother && isInPlace(patch, series, place));
  for (const [i, old] of gone.entries())
    (i === 0 && isInPlaceOfFirst ? replaced : leftOut).set(old, place + i);
  const olderForm = isFormOfFirst ? undefined : (besideFirst ?? gone.find(isOlderForm));
  if (olderForm) replace(olderForm, leftOut.get(olderForm) ?? 0);

  // Nobody sends a patch again as it was for its own sake. Without its commit, it may belong elsewhere.
  const isFirstAgain = place === 0 && first !== undefined && isUnchanged(first, patch);
  const isToldAnew = isMarked || (isFirstAgain && patch.parentCommitId !== undefined);
  const begin = isToldAnew ? 0 : beginOfMailing(next, place);
  if (isToldAnew || (begin < Infinity && [...replaced.values()].some((from) => from >= begin)))
    for (const [old, from] of leftOut) if (from >= begin) replace(old, from);
  if (!beginsVersion) return { ...version, series: next };

  const isElsewhere = patch.parentCommitId !== series[0]?.parentCommitId;
  const isWholeOnBranchOnly = !isMarked && place === 0 && (isElsewhere || version.isWholeOnBranchOnly);
  return { rootPatch: letter ?? patch, letter, series: next, sent: [], isWholeOnBranchOnly };
}

/** Whether all patches that a cover letter speaks of are among these: git lists their titles in it. */
function isLetterOfSome(letter: PatchEvent, patches: readonly PatchEvent[]): boolean {
  const { isCoverLetter, patchNumber, version } = letter;
  if (!isCoverLetter || !patchNumber) return false;
  const text = letter.body.replace(/\s+/g, " ");
  const named = patches.filter(
    (patch) => !patch.isCoverLetter && patch.version === version && text.includes(patch.subject),
  );
  return named.length >= patchNumber.total;
}
