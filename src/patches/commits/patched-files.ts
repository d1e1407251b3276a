import type { FileDiff } from "@/diff/file-diff";
import { parseUnifiedDiff } from "@/diff/text/unified-diff-parser";
import type { PatchEvent } from "@/events/items/patch-event";

const ENCODING = /^content-transfer-encoding:(?:[^\n]|\n[ \t])*(?:base64|quoted-printable)/im;
/** How a part of a mail begins, or the next one of several mails. */
const NEXT_HEAD = /^(?:--|From )/m;

/**
 * Whether git finds other texts in the patch than it shows: those that write patches for git encode nothing. Only heads
 * count, which end with an empty line: messages may speak of encodings.
 */
export function isEncodedMail({ event }: Pick<PatchEvent, "event">): boolean {
  const [head = "", ...others] = event.content.trimStart().split(/\n\r?\n/);
  const laterHeads = others.map((text) => text.slice(NEXT_HEAD.exec(text)?.index ?? text.length));
  return [head, ...laterHeads].some((text) => ENCODING.test(text));
}

const known = new WeakMap<PatchEvent, readonly FileDiff[]>();

/** What a patch says of each file that it changes. */
export function patchedFiles(patch: PatchEvent): readonly FileDiff[] {
  const files = known.get(patch) ?? parseUnifiedDiff(patch.patchDiff);
  known.set(patch, files);
  return files;
}
