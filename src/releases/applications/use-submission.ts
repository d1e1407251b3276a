import { useState } from "react";
import { messageOf } from "@/lib/error-message";

export interface Submission {
  readonly busy: boolean;
  /** What has to be changed first. Told from the first attempt on, for as long as it is so. */
  readonly problem: string | undefined;
  /** Why the last attempt failed. The next one may not. */
  readonly error: string | undefined;
  /** Whether the form can be sent as it is. */
  readonly check: () => boolean;
  /** Does the work if the form can be sent. */
  readonly submit: (work: () => Promise<void>) => Promise<void>;
}

/** Sends a form. What keeps it from being sent is told within the form, which stays as it is. */
export function useSubmission(
  unexplained: string,
  findProblem: () => string | undefined = () => undefined,
): Submission {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const [wasTried, setWasTried] = useState(false);
  const check = () => {
    setWasTried(true);
    setError(undefined);
    return findProblem() === undefined;
  };
  const submit = async (work: () => Promise<void>) => {
    if (!check()) return;
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      setError(messageOf(failure, unexplained));
    } finally {
      setBusy(false);
    }
  };
  return { busy, problem: wasTried && !busy ? findProblem() : undefined, error, check, submit };
}
