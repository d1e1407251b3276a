import type { FileDiff } from "@/diff/file-diff";
import { parseUnifiedDiff } from "@/diff/text/unified-diff-parser";
import type { PatchEvent } from "@/events/items/patch-event";

const known = new WeakMap<PatchEvent, readonly FileDiff[]>();

/** What a patch says of each file that it changes. */
export function patchedFiles(patch: PatchEvent): readonly FileDiff[] {
  const files = known.get(patch) ?? parseUnifiedDiff(patch.patchDiff);
  known.set(patch, files);
  return files;
}
