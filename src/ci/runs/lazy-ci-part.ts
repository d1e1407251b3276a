import type { FunctionComponent } from "react";
import { pageDrawn } from "@/lib/page-drawn";
import { LazyPart } from "@/ui/lazy-part";

/** Pages are complete without it: what knows about CI is fetched once the page stands, and may fail to come. */
export function lazyCiPart<Props>(load: () => Promise<FunctionComponent<Props>>): LazyPart<Props> {
  return new LazyPart(() =>
    pageDrawn()
      .then(load)
      .catch(() => () => null),
  );
}
