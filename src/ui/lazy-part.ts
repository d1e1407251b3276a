import { type FunctionComponent, useEffect, useState } from "react";

/** A part of the app whose code is fetched once, when it is first needed. What failed is tried again at the next need. */
export class LazyPart<Props> {
  /** Undefined until the code is there. */
  component: FunctionComponent<Props> | undefined;
  private loading: Promise<void> | undefined;

  constructor(private readonly fetchComponent: () => Promise<FunctionComponent<Props>>) {}

  load(): Promise<void> {
    this.loading ??= this.fetchComponent().then(
      (component) => {
        this.component = component;
      },
      (error: unknown) => {
        this.loading = undefined;
        throw error;
      },
    );
    return this.loading;
  }

  /** A failure shows when the part is. */
  preload(): void {
    this.load().catch(() => {});
  }
}

/**
 * The component as soon as its code is there. React's own lazy components wait for a pause in the updates of the page
 * as well, and while relays send there is none for seconds.
 */
export function useLazyPart<Props>(part: LazyPart<Props>): FunctionComponent<Props> | undefined {
  const [outcome, setOutcome] = useState<{ part: LazyPart<Props>; error?: unknown }>();
  const { component } = part; // it may come between this picture and the effect
  useEffect(() => {
    if (component) return;
    let isWanted = true;
    part.load().then(
      () => isWanted && setOutcome({ part }),
      (error: unknown) => isWanted && setOutcome({ part, error }),
    );
    return () => {
      isWanted = false;
    };
  }, [part, component]);
  if (outcome?.part === part && !component) throw outcome.error;
  return component;
}
