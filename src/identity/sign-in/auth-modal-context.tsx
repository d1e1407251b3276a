/*
 * Shares through a context whether the sign-in dialogs are open, where they start and what to do
 * afterwards. Any component under the provider can open them, and AuthModal draws them from the
 * same state.
 */
import { createContext, type ReactNode, useCallback, useContext, useMemo, useState } from "react";

export type AuthModalView = "landing" | "sign-in" | "create-account";

interface AuthModalState {
  isOpen: boolean;
  initialView: AuthModalView;
  /** Continues what was interrupted because nobody was signed in. */
  onAuthSuccess?: () => void;
}

interface AuthModalControl extends AuthModalState {
  openAuthModal: (view?: AuthModalView, onSuccess?: () => void) => void;
  closeAuthModal: () => void;
}

const AuthModalContext = createContext<AuthModalControl | undefined>(undefined);

export function AuthModalProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState<AuthModalState>({ isOpen: false, initialView: "landing" });
  // Opening replaces the whole state, so a callback left from an earlier call can't run after this
  // one.
  const openAuthModal = useCallback((initialView: AuthModalView = "landing", onAuthSuccess?: () => void) => {
    setState({ isOpen: true, initialView, onAuthSuccess });
  }, []);
  const closeAuthModal = useCallback(() => {
    // Drops the callback but keeps the view. Whoever still needs the callback must have taken it
    // before closing.
    setState(({ initialView }) => ({ isOpen: false, initialView }));
  }, []);
  const control = useMemo(
    () => ({ ...state, openAuthModal, closeAuthModal }),
    [state, openAuthModal, closeAuthModal],
  );
  return <AuthModalContext value={control}>{children}</AuthModalContext>;
}

/** Opens the dialog in which people sign in or make an account, from any screen. */
export function useAuthModal(): AuthModalControl {
  const control = useContext(AuthModalContext);
  if (control === undefined) throw new Error("useAuthModal must be used within an AuthModalProvider");
  return control;
}
