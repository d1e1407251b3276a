import { useEffect, useState } from "react";

/** For so long a page may learn of versions that were there before it was opened. */
const ARRIVAL_MS = 5_000;

interface ReadVersion<Version> {
  readonly version: Version;
  /** A newer one has arrived since. */
  readonly isOld: boolean;
  readonly showNewest: () => void;
}

/**
 * The version that somebody is reading. One that arrives meanwhile doesn't take its place under their eyes: it waits
 * until they ask for it, or come back to where it is shown. The key names the version; what is known of the same one may
 * still grow.
 */
export function useReadVersion<Version>(
  newest: Version,
  key: string | undefined,
  isShown: boolean,
): ReadVersion<Version> {
  const isKnown = key !== undefined;
  const [isReading, setIsReading] = useState(false);
  useEffect(() => {
    if (!isKnown) return;
    const timer = setTimeout(() => setIsReading(true), ARRIVAL_MS);
    return () => clearTimeout(timer);
  }, [isKnown]);

  const [read, setRead] = useState({ key, version: newest });
  const [wasShown, setWasShown] = useState(isShown);
  if (isShown !== wasShown) {
    setWasShown(isShown);
    if (isShown) setRead({ key, version: newest });
  }
  const isOld = isReading && read.key !== key;
  if (!isOld && (read.key !== key || read.version !== newest)) setRead({ key, version: newest });
  return {
    version: isOld ? read.version : newest,
    isOld,
    showNewest: () => setRead({ key, version: newest }),
  };
}
