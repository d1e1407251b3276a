import { useCallback, useEffect, useState } from "react";
import { prepareForSecrets } from "@/device/secret-storage";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { MissingDialog } from "@/ui/missing-dialog";
import type { AuthDialogsProps } from "./auth-dialogs";
import { useAuthModal } from "./auth-modal-context";

const GREETING_SHOWN_MS = 2_000;

const PRELOAD_AFTER_MS = 3_000;

/** Most visits never open the dialogs, so they stay out of the way of the first picture. */
const authDialogs = new LazyPart(
  async () => (await import("./auth-dialogs")).AuthDialogs,
  (recovery, { onClose }) => <MissingDialog recovery={recovery} onClose={onClose} />,
);
const welcomeDialog = new LazyPart(
  async () => (await import("./auth-dialogs")).WelcomeDialog,
  () => null,
);

function OpenAuthDialogs(props: AuthDialogsProps) {
  const Dialogs = useLazyPart(authDialogs);
  useEffect(() => {
    prepareForSecrets();
    welcomeDialog.preload(); // it is gone after two seconds, in which a slow device may not get to it
  }, []);
  return Dialogs && <Dialogs {...props} />;
}

function Welcome(props: { onClose: () => void }) {
  const Dialog = useLazyPart(welcomeDialog);
  return Dialog && <Dialog {...props} />;
}

/** The dialogs behind `useAuthModal`. Mounted once. */
export function AuthModal() {
  const { isOpen, initialView, onAuthSuccess, closeAuthModal } = useAuthModal();
  /** Set while somebody is greeted: what they signed in for. */
  const [welcome, setWelcome] = useState<{ next: (() => void) | undefined }>();

  useEffect(() => {
    const timer = setTimeout(() => authDialogs.preload(), PRELOAD_AFTER_MS);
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
    <>
      {isOpen && (
        // Mounted anew at each opening: no name, key or tick of an earlier one comes back.
        <OpenAuthDialogs
          key={initialView}
          initialView={initialView}
          onClose={closeAuthModal}
          onLoggedIn={loggedIn}
          onCreated={created}
        />
      )}
      {welcome && <Welcome onClose={goOn} />}
    </>
  );
}
