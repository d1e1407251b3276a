/*
 * Asks for a workflow to be run again, from the result event of an earlier run. A click goes
 * through useAction, which gives the button its busy state, to the action runner, and a toast
 * follows when that has succeeded.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { RotateCw } from "lucide-react";
import type { RepoCoordinate } from "@/events/coordinates";
import { actionRunner } from "@/identity/accounts/action-runner";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { triggerCiWorkflowAction } from "./trigger-workflow";

/** The new run is listed once the coordinator has taken it on. */
export function RetryWorkflowButton({
  workflowResult,
  repositories,
}: {
  workflowResult: NostrEvent;
  /** For which it is run again. */
  repositories: readonly RepoCoordinate[];
}) {
  const request = async () => {
    // Awaited before the toast: if this rejects, the function ends here and nobody is told that
    // the retry was requested.
    await actionRunner.run(triggerCiWorkflowAction, workflowResult, repositories);
    toast({
      title: "Workflow retry requested",
      description: "The CI coordinator is being asked to run this workflow again.",
    });
  };
  // This text has no cause to name; the title of the failure is given with the click below.
  const { busy, run } = useAction(request, { unexplained: "An unexpected error occurred." });
  return (
    <Button variant="outline" size="sm" busy={busy} onClick={() => run("Failed to request workflow retry")}>
      <RotateCw aria-hidden />
      Retry workflow
    </Button>
  );
}
