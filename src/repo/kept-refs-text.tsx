import type { PlacedRef } from "@/events/repository/state-event";
import { shortRefName } from "@/lib/ref-name";
import { Names } from "@/ui/name";

/** For who is about to sign a new state, which names what somebody gone had pushed. */
export function KeptRefsText({ refs, act }: { refs: readonly PlacedRef[]; act: string }) {
  return (
    <p>
      Whoever signed <Names>{refs.map(({ name }) => shortRefName(name))}</Names> doesn’t maintain this
      repository any more. {act} signs that as well, as the git servers have it.
    </p>
  );
}
