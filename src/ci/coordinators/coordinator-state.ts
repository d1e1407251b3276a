import type { CiServiceControl } from "@/events/ci/coordinator-records";
import { isNewerEvent } from "@/lib/newest-first";

/** The one that holds, of what maintainers asked of a coordinator for one repository. */
export function newestControl(controls: Iterable<CiServiceControl>): CiServiceControl | undefined {
  let newest: CiServiceControl | undefined;
  for (const control of controls) if (!newest || isNewerEvent(control.event, newest.event)) newest = control;
  return newest;
}
