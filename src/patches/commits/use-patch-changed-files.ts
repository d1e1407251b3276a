import { useEffect, useState } from "react";
import type { ChangedFile } from "@/diff/file-diff";
import type { PatchEvent } from "@/events/items/patch-event";
import { workInSlices } from "@/lib/hand-back-thread";
import { listPatchChangedFiles } from "./patch-application";
import { patchedFiles } from "./patched-files";

/** A series may hold megabytes of diffs. */
function* readChangedFiles(patches: readonly PatchEvent[]): Generator<void, readonly ChangedFile[]> {
  for (const patch of patches) {
    patchedFiles(patch);
    yield;
  }
  return listPatchChangedFiles(patches);
}

/** The files that a series changes, as far as its patches tell; undefined until they are read. */
export function usePatchChangedFiles(patches: readonly PatchEvent[]): readonly ChangedFile[] | undefined {
  const [known, setKnown] = useState<{ patches: unknown; files: readonly ChangedFile[] }>();
  useEffect(() => {
    const leaving = new AbortController();
    workInSlices(readChangedFiles(patches), leaving.signal).then(
      (files) => !leaving.signal.aborted && setKnown({ patches, files }),
      () => {}, // nobody waits for it any more
    );
    return () => leaving.abort();
  }, [patches]);
  return known?.patches === patches ? known.files : undefined;
}
