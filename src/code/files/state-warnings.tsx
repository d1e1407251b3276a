import { TriangleAlert } from "lucide-react";
import { mergeClassNames } from "@/ui/class-names";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { chooseStateNotice, type StateNoticeInput } from "./state-notice";

/** Tells when the files shown are not those that the maintainers signed. */
export function StateWarnings(input: StateNoticeInput) {
  const notice = chooseStateNotice(input);
  if (!notice) return null;
  const isWarning = notice.tone === "warning";
  return (
    <Alert
      role="status"
      className={mergeClassNames(
        "py-2.5",
        isWarning && "border-warning/40 bg-warning-soft [&>svg]:text-warning",
      )}
    >
      <TriangleAlert aria-hidden />
      <AlertTitle>{notice.title}</AlertTitle>
      <AlertDescription className={mergeClassNames(isWarning && "text-ink!")}>{notice.text}</AlertDescription>
    </Alert>
  );
}
