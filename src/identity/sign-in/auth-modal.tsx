import { lazy, Suspense, useCallback, useEffect, useState } from "react";
import { useAuthModal } from "./auth-modal-context";

const GREETING_SHOWN_MS = 2_000;

const PRELOAD_AFTER_MS = 3_000;

/** Most visits never open the dialogs, so they stay out of the way of the first picture. */
const loadDialogs = () => import("./auth-dialogs");
const AuthDialogs = lazy(async () => ({ default: (await loadDialogs()).AuthDialogs }));
const WelcomeDialog = lazy(async () => ({ default: (await loadDialogs()).WelcomeDialog }));

/** The dialogs behind `useAuthModal`. Mounted once. */
export function AuthModal() {
  const { isOpen, initialView, onAuthSuccess, closeAuthModal } = useAuthModal();
  /** Set while somebody is greeted: what they signed in for. */
  const [welcome, setWelcome] = useState<{ next: (() => void) | undefined }>();

  useEffect(() => {
    const timer = setTimeout(() => loadDialogs().catch(() => {}), PRELOAD_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  // Closing forgets the callback, so both take it along first.
  const created = () => {
    closeAuthModal();
    onAuthSuccess?.();
  };
  const loggedIn = () => {
    closeAuthModal();
    setWelcome({ next: onAuthSuccess });
  };
  const goOn = useCallback(() => {
    setWelcome(undefined);
    welcome?.next?.();
  }, [welcome]);
  useEffect(() => {
    if (!welcome) return;
    const timer = setTimeout(goOn, GREETING_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [welcome, goOn]);

  return (
    <Suspense>
      {isOpen && (
        // Mounted anew at each opening: no name, key or tick of an earlier one comes back.
        <AuthDialogs
          key={initialView}
          initialView={initialView}
          onClose={closeAuthModal}
          onLoggedIn={loggedIn}
          onCreated={created}
        />
      )}
      {welcome && <WelcomeDialog onClose={goOn} />}
    </Suspense>
  );
}
