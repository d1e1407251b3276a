import { type FunctionComponent, type ReactNode, useEffect, useState } from "react";
import { Button } from "./controls/button";
import { RetryControls } from "./feedback/retry-controls";
import { type RecoveryState, useAutoRetry } from "./feedback/use-auto-retry";

const LONGEST_SILENCE_MS = 5_000;

/** Whether the client's own server answers: only then would a reload bring a page. */
export async function isSiteInReach(): Promise<boolean> {
  const signal = AbortSignal.timeout(LONGEST_SILENCE_MS);
  return fetch("/", { method: "HEAD", cache: "no-store", signal }).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** Whether the server has another version by now: this page can't use the parts of that. */
let isOutdated = false;

/** Whether somebody has typed what a reload might lose; what they only search for is soon typed again. */
function isTextWritten(): boolean {
  const fields = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    "input:read-write:not([type=search]), textarea:read-write",
  );
  return [...fields].some(({ value }) => value.trim() !== "");
}

/** What stands in the place of a part that couldn't be fetched. */
type DrawMissing<Props> = (recovery: RecoveryState, props: Props) => ReactNode;

/** A part of the app whose code is fetched once, when it is first needed. What failed is tried again at the next need. */
export class LazyPart<Props> {
  /** Undefined until the code is there. */
  component: FunctionComponent<Props> | undefined;
  /** Offers to fetch the part again, and becomes the part when that works. */
  readonly StandIn: FunctionComponent<Props>;
  private loading: Promise<void> | undefined;

  constructor(
    private readonly fetchComponent: () => Promise<FunctionComponent<Props>>,
    drawMissing: DrawMissing<Props> = (recovery) => <MissingPart recovery={recovery} />,
  ) {
    this.StandIn = (props) => {
      const recovery = useRecovery(this);
      return this.component ? <this.component key="part" {...props} /> : drawMissing(recovery, props);
    };
  }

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

  /**
   * Whether it came. It throws if it doesn't although the server answers: then the server has another version, and the
   * page is loaded anew, unless somebody is writing on it.
   */
  async loadIfInReach(): Promise<boolean> {
    try {
      await this.load();
    } catch {
      if (!(await isSiteInReach())) return false;
      try {
        await this.load();
      } catch (error) {
        if (!isTextWritten()) throw error;
        isOutdated = true;
        return false;
      }
    }
    return true;
  }
}

function useRecovery<Props>(part: LazyPart<Props>): RecoveryState {
  const [failure, setFailure] = useState<{ error: unknown }>();
  const [, setIsThere] = useState(false);
  if (failure) throw failure.error;
  return useAutoRetry({
    resourceKey: part,
    failed: part.component === undefined,
    busy: false,
    onRetry: () => part.loadIfInReach().then(setIsThere, (error: unknown) => setFailure({ error })),
    policy: { mode: "read", requiresSigning: false, context: "connection" },
  });
}

/** Made of spans: it may stand within a text. A dialog has its own space around it. */
export function MissingPart({ recovery }: { recovery: RecoveryState }) {
  return (
    <span role="alert" className="flex flex-col items-start gap-3 p-4 text-sm in-[.p-5]:p-0">
      {isOutdated ? (
        <>
          This part of Brambleport couldn't be fetched: there is a new version. Send or save what you are
          writing, then reload the page.
          <Button variant="outline" size="sm" onClick={() => window.location.reload()}>
            Reload page
          </Button>
        </>
      ) : (
        <>
          This part of Brambleport couldn't be fetched: its server can't be reached.
          <RetryControls recovery={recovery} />
        </>
      )}
    </span>
  );
}

/**
 * The component as soon as its code is there, or what stands in for it while the server is out of reach. React's own
 * lazy components wait for a pause in the updates of the page as well, and while relays send there is none for seconds.
 */
export function useLazyPart<Props>(part: LazyPart<Props>): FunctionComponent<Props> | undefined {
  const [outcome, setOutcome] = useState<{ part: LazyPart<Props>; isMissing?: boolean; error?: unknown }>();
  const { component } = part; // it may come between this picture and the effect
  useEffect(() => {
    if (component) return;
    let isWanted = true;
    part.loadIfInReach().then(
      (isThere) => isWanted && setOutcome({ part, isMissing: !isThere }),
      (error: unknown) => isWanted && setOutcome({ part, error }),
    );
    return () => {
      isWanted = false;
    };
  }, [part, component]);
  if (outcome?.part !== part) return component;
  // It stays when the part has come: what people do in it would be lost with another component.
  if (outcome.isMissing) return part.StandIn;
  if (!component) throw outcome.error;
  return component;
}
