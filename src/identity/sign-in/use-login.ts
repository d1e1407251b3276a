import { useState } from "react";

/** One way to sign in as a screen shows it: running, failed with these words, or done. */
export function useLogin<Args extends unknown[]>(
  login: (...args: Args) => Promise<void>,
  wordsFor: (error: unknown) => string,
  onSignedIn: () => void,
) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const run = async (...args: Args) => {
    setBusy(true);
    setError(undefined);
    try {
      await login(...args);
    } catch (failure) {
      setError(wordsFor(failure));
      return;
    } finally {
      setBusy(false);
    }
    onSignedIn();
  };
  return { busy, error, setError, run };
}

export function messageOf(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback;
}
