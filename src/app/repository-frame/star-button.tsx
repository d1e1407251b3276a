/*
 * Lets a visitor star or unstar a repository and see who else has starred it. `useRepoStars` works
 * out the present state from all announcements, while a new star goes to the target announcement
 * alone. A press opens the sign-in dialog or runs the change through `useAction`, which also
 * supplies the busy state, and `SocialButton` draws it all. A `stargazer` parameter in the address
 * opens the list on arrival with that person marked.
 */
import { Star } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useEffect, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { RepoCoordinate } from "@/events/coordinates";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { deleteEventsAction, reactAction } from "@/identity/actions/react-and-delete-actions";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { countedText } from "@/lib/number-text";
import { useRepoStars } from "@/repo/social/social-counts";
import { useAction } from "@/ui/feedback/use-action";
import { SocialButton } from "./social-button";

/** Whom a link to the stargazers points out. It is taken from the address, so that going back doesn't open them again. */
function useStargazerOfLink(): string | undefined {
  const location = useLocation();
  const navigate = useNavigate();
  // Read once by the state's initialiser, so the value outlives its removal from the address. From
  // `?stargazer=abc&x=1` it keeps `abc`, and the address becomes `?x=1`.
  const [stargazer] = useState(() => new URLSearchParams(location.search).get("stargazer") ?? undefined);
  useEffect(() => {
    const parameters = new URLSearchParams(location.search);
    // Removing the parameter changes `location` and runs the effect again; this test ends it
    // there.
    if (!parameters.has("stargazer")) return;
    parameters.delete("stargazer");
    const { pathname, hash, state } = location;
    navigate({ pathname, search: parameters.toString(), hash }, { replace: true, state });
  }, [location, navigate]);
  return stargazer;
}

interface RepoStarButtonProps {
  /** The one that is starred: the selected maintainer's. */
  targetAnnouncement: NostrEvent | undefined;
  /** All whose stars count. */
  allAnnouncements: readonly NostrEvent[];
  repoCoords: readonly RepoCoordinate[];
}

export function RepoStarButton({ targetAnnouncement, allAnnouncements, repoCoords }: RepoStarButtonProps) {
  const { count, isStarred, myStarEvents, stargazers } = useRepoStars(allAnnouncements);
  const isSignedIn = useActivePubkey() !== undefined;
  const { openAuthModal } = useAuthModal();
  const stargazer = useStargazerOfLink();
  const [open, setOpen] = useState(stargazer !== undefined);

  // `stars` is the state wanted, so nothing is sent if it is already reached. Unstarring hands
  // over all of `myStarEvents`, not just one.
  const change = async (stars: boolean) => {
    if (stars === isStarred) return;
    if (isStarred) await actionRunner.run(deleteEventsAction, myStarEvents, repoCoords);
    else if (targetAnnouncement) await actionRunner.run(reactAction, targetAnnouncement, "+", repoCoords);
  };
  const { busy, run } = useAction(change, { unexplained: "Request failed" });
  // A press while signed out only opens the dialog; the star isn't remembered for afterwards.
  const press = () => {
    if (!isSignedIn) openAuthModal();
    else void run("Could not update repository star", !isStarred);
  };
  return (
    <SocialButton
      icon={Star}
      label="Star"
      title={isStarred ? "Unstar this repository" : "Star this repository"}
      pressed={isStarred}
      busy={busy}
      disabled={!targetAnnouncement}
      onPress={press}
      count={count}
      peopleTitle="Stargazers"
      summary={countedText(count, "stargazer")}
      people={stargazers.map((pubkey) => ({ pubkey }))}
      highlighted={stargazer}
      open={open}
      onOpenChange={setOpen}
    />
  );
}
