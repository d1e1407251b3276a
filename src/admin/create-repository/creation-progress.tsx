/*
 * Draws the steps of a running, failed or finished creation and offers what can be done next.
 * `lookOf` compares each step's place in the ordered step list with the current or failed one, and
 * the result picks icon and colour. After success the servers are split into those that took the
 * code and those that did not; after an error the message appears with either a retry of the push
 * or a way back to the form.
 */
import { CircleAlert, CircleCheck, CircleDashed, CircleX, LoaderCircle } from "lucide-react";
import { shortenNpub } from "@/links/clone-url-text";
import { Button } from "@/ui/controls/button";
import { type CreationStep, REPOSITORY_CREATION_STEPS, type RepositoryCreationState } from "./creation-steps";

interface CreationProgressProps {
  /**
   * The idle state is excluded because no step could then be current.
   */
  state: Exclude<RepositoryCreationState, { step: "idle" }>;
  servers: readonly string[];
  onRetryPush: () => void;
  /** To the form, where a name that is taken can be changed. */
  onBack: () => void;
  onClose: () => void;
}

type Look = "done" | "running" | "failed" | "waiting";

/**
 * Places a step relative to the current one by its index. If "publishing-state" (4) failed,
 * "building-commit" (1) gives -3 and is done, "pushing" (5) gives 1 and is waiting, and the step
 * itself gives 0 and is failed. The order of `REPOSITORY_CREATION_STEPS` therefore carries
 * meaning.
 */
function lookOf(step: CreationStep, state: CreationProgressProps["state"]): Look {
  // Has to come first: "done" is no entry of the step list, so it has no index to compare with.
  if (state.step === "done") return "done";
  const current = state.step === "error" ? state.failedStep : state.step;
  const positionOf = (key: CreationStep) => REPOSITORY_CREATION_STEPS.findIndex((each) => each.key === key);
  const distance = positionOf(step) - positionOf(current);
  if (distance !== 0) return distance < 0 ? "done" : "waiting";
  return state.step === "error" ? "failed" : "running";
}

/**
 * The labels tell a screen reader what the others see from shape and colour. The `Record` type
 * demands an icon for each look.
 */
const ICONS: Record<Look, React.ReactNode> = {
  done: <CircleCheck aria-label="Done" className="mt-0.5 size-4 shrink-0 text-open" />,
  running: (
    <LoaderCircle aria-label="Under way" className="mt-0.5 size-4 shrink-0 animate-spin text-accent" />
  ),
  failed: <CircleX aria-label="Failed" className="mt-0.5 size-4 shrink-0 text-danger" />,
  waiting: (
    <CircleDashed aria-label="Still to come" className="mt-0.5 size-4 shrink-0 text-muted opacity-60" />
  ),
};

/** How far a new repository has come, and what can be done where it stopped. */
export function CreationProgress({ state, servers, onRetryPush, onBack, onClose }: CreationProgressProps) {
  const withoutCode = state.step === "done" ? state.serversWithoutCode : [];
  // Before the end nothing is known to be missing, so the label names all the servers as targets.
  // With a, b and c, of which b did not take the code, the finished label reads "to a, c".
  // Addresses are compared as exact strings.
  const pushedTo = servers.filter((server) => !withoutCode.some(({ address }) => address === server));
  // Joins the addresses of one group. An empty group gives an empty string, which is falsy and
  // hides its paragraph below.
  const addressesOf = (hasRefused: boolean) =>
    withoutCode.flatMap((server) => (server.hasRefused === hasRefused ? server.address : [])).join(", ");
  const [away, refusing] = [addressesOf(false), addressesOf(true)];
  return (
    <div className="space-y-4">
      <ol className="space-y-2.5">
        {REPOSITORY_CREATION_STEPS.map(({ key, label }) => {
          const look = lookOf(key, state);
          return (
            <li key={key} className={`flex items-start gap-2.5 ${look === "waiting" ? "text-muted" : ""}`}>
              {ICONS[look]}
              <span className="min-w-0 wrap-anywhere">
                {label}
                {key === "pushing" && pushedTo.length > 0 && ` to ${pushedTo.join(", ")}`}
              </span>
            </li>
          );
        })}
      </ol>
      {withoutCode.length > 0 && (
        <div role="status" className="space-y-1 rounded-md bg-warning-soft px-3 py-2 text-sm wrap-anywhere">
          {away && <p>{away} didn’t take the code. The next push or merge brings it there.</p>}
          {refusing && (
            <p>
              {refusing} refused the code, and may go on to do so. You can choose other servers in the
              repository’s settings.
            </p>
          )}
        </div>
      )}
      {state.step === "error" ? (
        <>
          <div role="alert" className="flex gap-2 rounded-md bg-closed-soft p-3 text-sm text-danger">
            <CircleAlert aria-hidden className="mt-0.5 size-4 shrink-0" />
            <div className="min-w-0 space-y-2">
              {/* One line for each server, in which the buttons must not drown. */}
              {/* biome-ignore lint/a11y/noNoninteractiveTabindex: without a mouse it can only be scrolled when focused */}
              <p tabIndex={0} className="max-h-48 overflow-y-auto whitespace-pre-line wrap-anywhere">
                {state.error.replace(/npub1\w{58}/g, shortenNpub)}
              </p>
              {state.failedStep === "pushing" && (
                <p className="text-ink">
                  The repository events were accepted before the Git push. Retry promptly: a purgatory-capable
                  server may eventually discard staged events, while a server without purgatory may already be
                  broadcasting them.
                </p>
              )}
            </div>
          </div>
          <div className="flex justify-end gap-2">
            <Button variant="outline" onClick={onClose}>
              Cancel
            </Button>
            {state.mayRetryPush ? (
              <Button onClick={onRetryPush}>Retry Push</Button>
            ) : (
              <Button onClick={onBack}>Back</Button>
            )}
          </div>
        </>
      ) : (
        state.step !== "done" && (
          <p role="status" className="text-center text-sm text-muted">
            This may take a few seconds.
          </p>
        )
      )}
    </div>
  );
}
