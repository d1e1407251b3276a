import { useState } from "react";
import { messageOf } from "@/lib/error-message";

export interface Submission {
  readonly busy: boolean;
  readonly error: string | undefined;
  readonly refuse: (reason: string) => void;
  readonly submit: (work: () => Promise<void>) => Promise<void>;
}

/** Sends a form. What keeps it from being sent is told within the form, which stays as it is. */
export function useSubmission(unexplained: string): Submission {
  const [busy, setBusy] = useState(false);
  const [error, refuse] = useState<string>();
  const submit = async (work: () => Promise<void>) => {
    setBusy(true);
    refuse(undefined);
    try {
      await work();
    } catch (failure) {
      refuse(messageOf(failure, unexplained));
    } finally {
      setBusy(false);
    }
  };
  return { busy, error, refuse, submit };
}
