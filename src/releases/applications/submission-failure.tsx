import { Alert, AlertDescription } from "@/ui/controls/alert";
import { RetryButton } from "@/ui/feedback/retry-controls";

/** Why a form wasn't sent. */
export function SubmissionFailure({
  error,
  onRetry,
  busy,
}: {
  error: string | undefined;
  onRetry: () => unknown;
  busy: boolean;
}) {
  if (error === undefined) return null;
  return (
    <Alert variant="destructive">
      <AlertDescription className="flex flex-col gap-2 wrap-anywhere">
        {error}
        <RetryButton onRetry={onRetry} busy={busy} />
      </AlertDescription>
    </Alert>
  );
}
