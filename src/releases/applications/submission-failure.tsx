import { Alert, AlertDescription } from "@/ui/controls/alert";
import { RetryButton } from "@/ui/feedback/retry-controls";
import type { Submission } from "./use-submission";

/** Why a form wasn't sent. Where it has to be changed first, another attempt would end in the same way. */
export function SubmissionFailure({
  submission: { problem, error },
  onRetry,
  busy,
}: {
  submission: Submission;
  onRetry: () => unknown;
  busy: boolean;
}) {
  const reason = problem ?? error;
  if (reason === undefined) return null;
  return (
    <Alert variant="destructive">
      <AlertDescription className="flex flex-col gap-2 wrap-anywhere">
        {reason}
        {problem === undefined && <RetryButton onRetry={onRetry} busy={busy} />}
      </AlertDescription>
    </Alert>
  );
}
