import { useEffect, useState } from "react";

/** As many events as people read in one go. A few comments can mention thousands. */
const MOST_LOOK_UPS = 300;
let lookUps = 0;

/** Whether what a text mentions may be looked up at relays; undefined until that is decided. All texts share one budget. */
export function useMayLookUp(): boolean | undefined {
  const [mayLookUp, setMayLookUp] = useState<boolean>();
  useEffect(() => {
    const isWithin = lookUps < MOST_LOOK_UPS;
    setMayLookUp(isWithin);
    if (!isWithin) return;
    lookUps++;
    return () => {
      lookUps--;
    };
  }, []);
  return mayLookUp;
}
