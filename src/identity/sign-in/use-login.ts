import { useEffect, useRef, useState } from "react";

/**
 * One way to sign in as a screen shows it: running, failed with these words, or done. Whoever leaves the screen has
 * given it up.
 */
export function useLogin<Args extends unknown[]>(
  login: (abortSignal: AbortSignal | undefined, ...args: Args) => Promise<void>,
  wordsFor: (error: unknown) => string,
  onSignedIn: () => void,
) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const leaving = useRef<AbortController | undefined>(undefined);
  useEffect(() => {
    const screen = new AbortController();
    leaving.current = screen;
    return () => screen.abort();
  }, []);
  const run = async (...args: Args) => {
    setBusy(true);
    setError(undefined);
    try {
      await login(leaving.current?.signal, ...args);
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
