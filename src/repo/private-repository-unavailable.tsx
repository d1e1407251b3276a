/*
 * Tells the reader that a private repository can't be opened and offers what may help. The state
 * of the private relay list decides the actions: logging in when nobody is logged in, otherwise a
 * retry that shows as busy while the list loads. The link to the settings is there in either case.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { LockKeyhole } from "lucide-react";
import { Link } from "react-router";
import { privateGitRelayListState, retryPrivateGitRelayList } from "@/git/access/private-relay-session";
import { forgetWhoWasActive, isSomebodyRemembered } from "@/identity/accounts/saved-accounts";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { Button } from "@/ui/controls/button";
import { StatusPage } from "@/ui/status-page";

export function ReviewPrivateServices() {
  return (
    <Button variant="outline" asChild>
      <Link to="/settings">Review Private Git services</Link>
    </Button>
  );
}

/**
 * An empty `reason` falls back to the general sentence. The retry passes on the `generation` that
 * this render saw, so it refers to the state on screen.
 */
export function PrivateRepoUnavailablePage({ reason }: { reason: string }) {
  const { status, generation } = use$(privateGitRelayListState);
  const { openAuthModal } = useAuthModal();
  return (
    <StatusPage
      icon={LockKeyhole}
      title="Private repository unavailable"
      actions={
        <>
          {status === "logged-out" ? (
            <Button onClick={() => openAuthModal("sign-in")}>Log in</Button>
          ) : (
            <Button busy={status === "loading"} onClick={() => retryPrivateGitRelayList(generation)}>
              Retry now
            </Button>
          )}
          {status === "logged-out" && isSomebodyRemembered() && (
            <Button
              variant="outline"
              onClick={() => {
                // Has to come before the reload, which ends this page's scripts. The button
                // appears only if somebody is remembered, as there is nothing to forget otherwise.
                forgetWhoWasActive();
                window.location.reload();
              }}
            >
              Go on without logging in
            </Button>
          )}
          <ReviewPrivateServices />
        </>
      }
    >
      <p>
        {reason || "Private discovery did not complete safely, so Brambleport did not try public relays."}
      </p>
    </StatusPage>
  );
}
