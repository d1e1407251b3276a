import type { PlacedRef } from "@/events/repository/state-event";
import { shortRefName } from "@/lib/ref-name";
import { Names } from "@/ui/name";

/** For who is about to sign a new state, which names what somebody gone had pushed. */
export function KeptRefsText({ refs, act }: { refs: readonly PlacedRef[]; act: string }) {
  return (
    <p>
      Somebody who no longer maintains this repository pushed{" "}
      <Names>{refs.map(({ name }) => shortRefName(name))}</Names>. {act} signs that in your name, so that it
      stays.
    </p>
  );
}
