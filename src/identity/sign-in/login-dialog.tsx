/*
 * Shows the login dialog, in which one piece of state picks between a landing view, a secret key
 * view and a remote signer view. Extension and Amber logins run on the landing view itself, while
 * the other two ways are components mounted when chosen. Going back unmounts them, which aborts
 * what they wait for. All four ways end in the same callback, which reports the login and then
 * closes the dialog.
 */
import { KeyRound, Puzzle, Smartphone, TabletSmartphone } from "lucide-react";
import { useState } from "react";
import { isAndroid } from "@/device/device-kind";
import { messageOf } from "@/lib/error-message";
import { Alert, AlertDescription } from "@/ui/controls/alert";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent } from "@/ui/controls/dialog";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { hasSignerExtension, loginActions } from "../accounts/login-actions";
import { DialogHeading, DialogSymbol } from "./dialog-parts";
import { RemoteSignerLogin } from "./remote-signer-login";
import { SecretKeyLogin } from "./secret-key-login";
import { useLogin } from "./use-login";

type LoginView = "landing" | "secret-key" | "remote-signer";

/**
 * As a Record over `LoginView`, this fails to type-check when a view is added without a title.
 */
const TITLES: Record<LoginView, string> = {
  landing: "Log in",
  "secret-key": "Secret Key",
  "remote-signer": "Remote Signer",
};

interface LoginDialogProps {
  isOpen: boolean;
  onClose: () => void;
  onLogin: () => void;
  /**
   * Without it, the landing view leaves out the line about creating an account.
   */
  onCreateAccount?: () => void;
}

/** Every way to sign in with an identity one already has. */
export function LoginDialog({ isOpen, onClose, ...rest }: LoginDialogProps) {
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-w-sm" aria-describedby={undefined}>
        {/* Mounted anew at each opening: nothing typed earlier comes back, and closing ends every wait. */}
        <LoginViews onClose={onClose} {...rest} />
      </DialogContent>
    </Dialog>
  );
}

function LoginViews({ onClose, onLogin, onCreateAccount }: Omit<LoginDialogProps, "isOpen">) {
  const [view, setView] = useState<LoginView>("landing");
  // Calls `onLogin` before `onClose`, so a parent hears of the success before it is asked to
  // close. Dismissing the dialog calls `onClose` alone.
  const signedIn = () => {
    onLogin();
    onClose();
  };
  return (
    <>
      <DialogHeading
        title={TITLES[view]}
        onBack={view === "landing" ? undefined : () => setView("landing")}
      />
      {view === "landing" && (
        <WaysToLogIn onSignedIn={signedIn} onChoose={setView} onCreateAccount={onCreateAccount} />
      )}
      {view === "secret-key" && <SecretKeyLogin onSignedIn={signedIn} />}
      {view === "remote-signer" && <RemoteSignerLogin onSignedIn={signedIn} />}
    </>
  );
}

function WaysToLogIn({
  onSignedIn,
  onChoose,
  onCreateAccount,
}: {
  onSignedIn: () => void;
  onChoose: (view: LoginView) => void;
  onCreateAccount: (() => void) | undefined;
}) {
  // Each way has its own `useLogin`, so a failed extension login stays on show while Amber is
  // tried, until the extension is run again.
  const extension = useLogin(
    loginActions.extension,
    (error) => messageOf(error, "Extension login failed"),
    onSignedIn,
  );
  const amber = useLogin(
    loginActions.amber,
    (error) => messageOf(error, "Unable to connect to Amber. Please try again."),
    onSignedIn,
  );
  // While either login runs, both of their buttons are disabled, so the two can't be started side
  // by side. The secret key and remote signer buttons stay usable: choosing one unmounts this
  // view, which aborts the signal of the running login.
  const busy = extension.busy || amber.busy;
  return (
    <div className="flex flex-col gap-2">
      <DialogSymbol icon={KeyRound} />
      {[extension, amber].map(
        ({ error, run }) =>
          error && (
            <Alert key={error} variant="destructive">
              <AlertDescription className="flex flex-col gap-2">
                {error}
                <RetryButton onRetry={run} busy={busy} />
              </AlertDescription>
            </Alert>
          ),
      )}
      {hasSignerExtension() && (
        <Button busy={extension.busy} disabled={busy} onClick={extension.run}>
          <Puzzle aria-hidden />
          {extension.busy ? "Logging in..." : "Log in with Extension"}
        </Button>
      )}
      <Button variant="outline" onClick={() => onChoose("secret-key")}>
        <KeyRound aria-hidden />
        Secret Key
      </Button>
      {isAndroid() && (
        <Button variant="outline" busy={amber.busy} disabled={busy} onClick={amber.run}>
          <Smartphone aria-hidden />
          {amber.busy ? "Opening Amber..." : "Use Amber"}
        </Button>
      )}
      <Button variant="outline" onClick={() => onChoose("remote-signer")}>
        <TabletSmartphone aria-hidden />
        Remote Signer
      </Button>
      {onCreateAccount && (
        <p className="mt-2 text-center text-sm text-muted">
          Don't have an account?{" "}
          <Button variant="link" className="px-0 max-md:px-1" onClick={onCreateAccount}>
            Create account
          </Button>
        </p>
      )}
    </div>
  );
}
