/*
 * Holds the dialogs for getting started, signing in and making an account, and the greeting after
 * signing in. AuthDialogs keeps two things apart: which view is underneath, and whether the
 * sign-in dialog is shown in its place. Closing sign-in can therefore lead back to where somebody
 * was, with the account draft intact, since that is held here and not in the steps.
 */
import { KeyRound } from "lucide-react";
import { useState } from "react";
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Avatar, AvatarFallback, AvatarImage } from "@/ui/controls/avatar";
import { Button } from "@/ui/controls/button";
import { Dialog, DialogContent } from "@/ui/controls/dialog";
import { useActivePubkey } from "../accounts/use-signer-account";
import { displayNameOf } from "../people/use-display-name";
import { useProfile } from "../people/use-profile";
import type { AuthModalView } from "./auth-modal-context";
import { CreateAccountSteps, EMPTY_ACCOUNT_DRAFT } from "./create-account-steps";
import { DialogHeading, DialogSymbol } from "./dialog-parts";
import { LoginDialog } from "./login-dialog";

const GREETINGS = ["Hey there", "You're in", "Hello"];

/**
 * The two successes are reported separately because AuthModal greets only those who signed in, and
 * goes straight on after an account was made.
 */
export interface AuthDialogsProps {
  initialView: AuthModalView;
  onClose: () => void;
  onLoggedIn: () => void;
  onCreated: () => void;
}

export function AuthDialogs({ initialView, onClose, onLoggedIn, onCreated }: AuthDialogsProps) {
  // The prop counts only at mounting; AuthModal uses it as the key, so another initial view mounts
  // the dialogs anew.
  const [view, setView] = useState(initialView);
  const [loginOpen, setLoginOpen] = useState(initialView === "sign-in");
  /** Outlasts a look at the ways to sign in: its key may be saved already. */
  const [draft, setDraft] = useState(EMPTY_ACCOUNT_DRAFT);

  if (loginOpen) {
    return (
      <LoginDialog
        isOpen
        onLogin={onLoggedIn}
        onClose={() => {
          setLoginOpen(false);
          // If the dialogs began with signing in, nothing lies underneath and all of it closes.
          // Opened from "landing" or "create-account", only the flag is cleared and that view
          // shows again.
          if (view === "sign-in") onClose();
        }}
        onCreateAccount={() => {
          setLoginOpen(false);
          // Changing the view as well means that a later look at signing in closes back to the
          // account steps.
          setView("create-account");
        }}
      />
    );
  }
  // It is open for as long as it is mounted, so closing is up to the parent. Once the key was
  // saved, a click outside no longer closes it, which would lose the draft halfway.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className="max-w-sm"
        aria-describedby={undefined}
        onInteractOutside={(event) => draft.backup.saved && event.preventDefault()}
      >
        {view === "create-account" ? (
          <CreateAccountSteps
            draft={draft}
            onDraft={setDraft}
            onBack={() => setView("landing")}
            onSignIn={() => setLoginOpen(true)}
            onCreated={onCreated}
          />
        ) : (
          <>
            <DialogHeading title="Get started" />
            <DialogSymbol icon={KeyRound} />
            <div className="flex flex-col gap-2">
              <Button onClick={() => setView("create-account")}>Create account</Button>
              <Button variant="outline" onClick={() => setLoginOpen(true)}>
                Sign in with Nostr
              </Button>
            </div>
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}

/** Greets who has just signed in; it goes by itself, and earlier for who presses Escape. */
export function WelcomeDialog({ onClose }: { onClose: () => void }) {
  return (
    <AlertDialog open onOpenChange={onClose}>
      <AlertDialogContent className="max-w-xs items-center text-center">
        <Welcome />
      </AlertDialogContent>
    </AlertDialog>
  );
}

function Welcome() {
  const pubkey = useActivePubkey();
  const profile = useProfile(pubkey);
  // Picked once per mounting, so the greeting doesn't change when the profile arrives. A random
  // 0.5 times 3 is 1.5, rounded down to 1: "You're in".
  const [greeting] = useState(() => GREETINGS[Math.floor(Math.random() * GREETINGS.length)]);
  const { name } = displayNameOf(pubkey ?? "", profile);
  // An empty name is passed over here too, so the letters then come from the key.
  return (
    <>
      <Avatar className="size-24 text-2xl">
        {profile?.picture && <AvatarImage src={profile.picture} alt="" />}
        <AvatarFallback>{(profile?.name || pubkey || "??").slice(0, 2).toUpperCase()}</AvatarFallback>
      </Avatar>
      <AlertDialogTitle>
        {greeting}, {name}! ✨
      </AlertDialogTitle>
      <AlertDialogDescription>You're all set and ready to go.</AlertDialogDescription>
    </>
  );
}
