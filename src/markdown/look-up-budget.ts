import { useEffect, useState } from "react";

/** As many events as people read in one go. A few comments can mention thousands. */
const MOST_LOOK_UPS = 300;

/** What ends each look-up, the oldest first. */
const lookUps = new Set<() => void>();

/**
 * Whether what a text mentions may be looked up at relays; undefined until that is decided. All texts share one budget.
 * What comes into the page last may always be: the oldest look-up ends for it.
 */
export function useMayLookUp(): boolean | undefined {
  const [mayLookUp, setMayLookUp] = useState<boolean>();
  useEffect(() => {
    const end = () => {
      lookUps.delete(end);
      setMayLookUp(false);
    };
    setMayLookUp(true);
    lookUps.add(end);
    const [oldest] = lookUps;
    if (lookUps.size > MOST_LOOK_UPS) oldest?.();
    return () => void lookUps.delete(end);
  }, []);
  return mayLookUp;
}
