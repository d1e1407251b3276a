import type { FileDiff } from "@/diff/file-diff";
import { parseUnifiedDiff } from "@/diff/text/unified-diff-parser";
import type { PatchEvent } from "@/events/items/patch-event";

/** In the head of the mail, or of a part of it. */
const ENCODING = /^content-transfer-encoding:(?:[^\n]|\n[ \t])*(?:base64|quoted-printable)/im;

/** Whether git finds other texts in the patch than it shows: those that write patches for git encode nothing. */
export function isEncodedMail({ event }: Pick<PatchEvent, "event">): boolean {
  return ENCODING.test(event.content);
}

const known = new WeakMap<PatchEvent, readonly FileDiff[]>();

/** What a patch says of each file that it changes. */
export function patchedFiles(patch: PatchEvent): readonly FileDiff[] {
  const files = known.get(patch) ?? parseUnifiedDiff(patch.patchDiff);
  known.set(patch, files);
  return files;
}
