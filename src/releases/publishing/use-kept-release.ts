import { useEffect, useMemo, useState } from "react";
import { keepOnDevice } from "@/conversation/drafts/draft-store";
import { isBlankRelease, parseKeptRelease, type ReleaseDraft, releaseToKeep } from "./release-draft";

export function readKeptRelease(key: string): ReleaseDraft {
  try {
    return parseKeptRelease(localStorage.getItem(key));
  } catch {
    return parseKeptRelease(null);
  }
}

export function forgetRelease(key: string): void {
  keepOnDevice(key, undefined);
}

/** Keeps what is being written on the device, with every change. Tells whether that works. */
export function useKeptRelease(key: string, release: ReleaseDraft): boolean {
  const [isKept, setIsKept] = useState(true);
  const { application, chosen, channel, notes, files } = release;
  const written = useMemo(
    () => ({ application, chosen, channel, notes, files }),
    [application, chosen, channel, notes, files],
  );
  useEffect(() => {
    setIsKept(keepOnDevice(key, isBlankRelease(written) ? undefined : releaseToKeep(written)));
  }, [key, written]);
  return isKept;
}
