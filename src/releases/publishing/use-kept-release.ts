import { useEffect, useMemo, useState } from "react";
import { keepOnDevice } from "@/conversation/drafts/draft-store";
import { isBlankRelease, parseKeptRelease, type ReleaseDraft, releaseToKeep } from "./release-draft";

/** The device's place for a release in the making, as one dialog uses it. */
interface KeptRelease {
  /** What stood there when the dialog opened. */
  readonly begun: ReleaseDraft;
  /** Tells whether that worked. */
  readonly keep: (release: ReleaseDraft) => boolean;
  readonly forget: () => void;
}

/** Windows share the place: what another one has written since is neither replaced nor removed unread. */
export function openKeptRelease(key: string): KeptRelease {
  let known = storedText(key);
  const write = (form: object | undefined): boolean => {
    const stored = storedText(key);
    if (stored !== null && stored !== known) return form === undefined;
    const isKept = keepOnDevice(key, form);
    known = storedText(key);
    return isKept;
  };
  return {
    begun: parseKeptRelease(known),
    keep: (release) => write(isBlankRelease(release) ? undefined : releaseToKeep(release)),
    forget: () => void write(undefined),
  };
}

function storedText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Keeps what is being written on the device, with every change. Tells whether that works. */
export function useKeptRelease({ keep }: KeptRelease, release: ReleaseDraft): boolean {
  const [isKept, setIsKept] = useState(true);
  const { application, chosen, channel, notes, files } = release;
  const written = useMemo(
    () => ({ application, chosen, channel, notes, files }),
    [application, chosen, channel, notes, files],
  );
  useEffect(() => setIsKept(keep(written)), [keep, written]);
  return isKept;
}
