import type { PatchEvent } from "./patch-event";
import { UNTITLED } from "./patch-message";
import type { SentPatch } from "./patch-thread";

type Series = readonly PatchEvent[];

/**
 * How many patches of a series a patch stands on; undefined when it stands on one that isn't among them. Commits tell;
 * only patches that name none go by numbers, titles and answers.
 */
export function placeOf(
  { patch, answered, previous }: SentPatch,
  series: Series,
  beginsAnew: boolean,
  isSent: (commitId: string) => boolean,
): number | undefined {
  const { commitId, parentCommitId, patchNumber, version } = patch;
  const { number = 1, total = 1 } = patchNumber ?? {};
  const behind = (isPrevious: (other: PatchEvent) => boolean) => {
    const index = series.findLastIndex(isPrevious);
    return index < 0 ? undefined : index + 1;
  };
  if (commitId && parentCommitId) {
    const place = behind((other) => standsOn(patch, other));
    // It may stand on a commit of the branch, but not on patches that were replaced, or never came.
    if (place !== undefined || isSent(parentCommitId)) return place;
    if (series.every((other) => other.commitId)) return number > 1 && !beginsAnew ? undefined : 0;
  }
  if (beginsAnew) return 0;
  if (number > 1)
    return (
      answered && behind((other) => (previous ? other === previous : isNumbered(other, number - 1, total)))
    );

  const isLater = series.every((other) => other.version < version);
  if (isLater && patchNumber) return 0;
  const olderForm = series.findLastIndex((other) => isFormOf(other, patch));
  if (olderForm >= 0) return olderForm;
  // Numbers begin anew with each mailing.
  if (patchNumber) return series.length;
  if (!answered) return undefined;
  const isOfSeveral = (answered.patchNumber?.total ?? 1) > 1;
  if (isLater && !isOfSeveral && series.length === 1 && series[0] === answered) return 0;
  // People add to a numbered mailing in answer to any patch of it.
  return isOfSeveral && !isLater ? series.length : behind((other) => other === answered);
}

/**
 * Whether a patch came in place of the one that stood there, and wasn't only made on the same commit, as one more fix may
 * be, or in answer to the same patch.
 */
export function isInPlace(patch: PatchEvent, series: Series, place: number): boolean {
  const [before, old] = [series[place - 1], series[place]];
  if (!old) return false;
  const { patchNumber: { number, total } = {}, version } = patch;
  if (isFormOf(old, patch) || version > old.version) return true;
  // The one that stood there may have been dropped, or come later now.
  if (before ? standsOn(patch, before) : patch.parentCommitId && old.parentCommitId)
    return series.slice(place).some((other) => isFormOf(other, patch) || areAlike(other, patch));
  return number !== undefined && isNumbered(old, number, total);
}

/** Whether a patch was sent again as one of a numbered series, of which those behind it stay as they are. */
export function isResentAlone({ patch, answered }: SentPatch, [old, next]: Series): boolean {
  const { number = 1, total } = patch.patchNumber ?? {};
  return (
    answered !== undefined &&
    number > 1 &&
    isNumbered(old, number, total) &&
    isNumbered(next, number + 1, total)
  );
}

/**
 * Where a numbered mailing begins that ends with the patch at this place. Infinity when more of it is to come, or some of
 * it never came.
 */
export function beginOfMailing(series: Series, place: number): number {
  const { number, total = 0 } = series[place]?.patchNumber ?? {};
  const begin = place + 1 - total;
  const isWhole =
    number === total &&
    begin >= 0 &&
    series.slice(begin, place).every((patch, i) => isNumbered(patch, i + 1, total));
  return isWhole ? begin : Infinity;
}

/** Whether two patches are forms of one. Several may be called "Fix typo", but hardly in the same file. */
export function isFormOf(patch: PatchEvent, other: PatchEvent): boolean {
  if (patch.commitId !== undefined && patch.commitId === other.commitId) return true;
  if (patch.subject !== other.subject || patch.subject === UNTITLED) return false;
  const [files, others] = [patch.fileLines, other.fileLines];
  return files.length === 0 || others.length === 0 || files.some((file) => others.includes(file));
}

/** Whether two patches add or remove the same line of a file, whatever they are called. */
function areAlike(patch: PatchEvent, other: PatchEvent): boolean {
  const changes = new Set(changesByFile(patch));
  return changesByFile(other).some((change) => changes.has(change));
}

/** The changed lines that have words, each with its file; for one without lines, such as a picture, the file alone. */
function changesByFile({ patchDiff }: PatchEvent): string[] {
  return patchDiff.split(/^(?=diff --git )/m).flatMap((diff) => {
    const [file = ""] = diff.split("\n", 1);
    const start = diff.search(/^@@ /m);
    const lines = start < 0 ? [""] : (diff.slice(start).match(/^[+-].*[\p{L}\p{N}].*$/gmu) ?? []);
    return lines.map((line) => `${file}\n${line}`);
  });
}

/** Whether a patch says and changes what another does. Line numbers, and what stands around, may be others by then. */
export function isUnchanged(patch: PatchEvent, other: PatchEvent): boolean {
  const isMessageSame = patch.subject === other.subject && patch.body === other.body;
  return isMessageSame && changedLines(patch) === changedLines(other);
}

function changedLines({ patchDiff }: PatchEvent): string {
  return patchDiff
    .split("\n")
    .filter((line) => /^[+-]/.test(line))
    .join("\n");
}

function standsOn({ parentCommitId }: PatchEvent, { commitId }: PatchEvent): boolean {
  return parentCommitId !== undefined && parentCommitId === commitId;
}

function isNumbered(patch: PatchEvent | undefined, number: number, total: number | undefined): boolean {
  return patch?.patchNumber?.number === number && patch.patchNumber.total === total;
}
