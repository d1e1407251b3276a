import { useEffect, useState } from "react";
import type { PrVersion } from "./use-pr-code";

/** For so long after its first code shows, a page may learn of versions that were there before it was opened. */
const ARRIVAL_MS = 5_000;

interface ReadVersion {
  readonly version: PrVersion;
  /** A newer one has arrived since. */
  readonly isOld: boolean;
  readonly showNewest: () => void;
}

/**
 * The version that somebody is reading. One that arrives meanwhile doesn't take its place under their eyes: it waits
 * until they ask for it, or come back to where it is shown. What is known of the same one may still grow, but not its
 * commits: those of a pull request that it stood on belong to it once that one is closed, and nobody has read them here.
 * Where git servers are slow, there is nothing to read before `showsCode`.
 */
export function useReadVersion(newest: PrVersion, isShown: boolean, showsCode: boolean): ReadVersion {
  const isKnown = showsCode && newest.id !== undefined;
  const [isReading, setIsReading] = useState(false);
  useEffect(() => {
    if (!isKnown) return;
    const timer = setTimeout(() => setIsReading(true), ARRIVAL_MS);
    return () => clearTimeout(timer);
  }, [isKnown]);

  const [read, setRead] = useState(newest);
  const [wasShown, setWasShown] = useState(isShown);
  if (isShown !== wasShown) {
    setWasShown(isShown);
    if (isShown) setRead(newest);
  }
  const isOld = isReading && (read.id !== newest.id || bringsMore(newest, read));
  if (!isOld && read !== newest) setRead(newest);
  return { version: isOld ? read : newest, isOld, showNewest: () => setRead(newest) };
}

/** Whether more commits belong to it than when it was read. */
function bringsMore(newest: PrVersion, read: PrVersion): boolean {
  if (newest.ownCount === undefined || !read.range) return false;
  if (read.ownCount !== undefined) return newest.ownCount > read.ownCount;
  return newest.range?.bases.join() !== read.range.bases.join();
}
