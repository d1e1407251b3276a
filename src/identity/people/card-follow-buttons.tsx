/*
 * Draws the buttons that follow somebody socially or for Git, side by side on a card or each on
 * its own. A press picks follow or unfollow from the state passed in and hands the work to the
 * caller's run function, which reports failures. The social button handles one failure itself:
 * when no follow list was found, it asks in a dialog whether to begin a new one.
 */
import { GitBranch, UserCheck, UserPlus } from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { NoFollowListError, useFollowActions, useGitAuthorActions } from "../own-lists/use-follow-actions";

/** The card may stand in a link. */
function pressOnly(action: () => void) {
  return (event: MouseEvent) => {
    // Keeps a link around the button from being followed; stopping the event as well keeps click
    // handlers further up from running.
    event.preventDefault();
    event.stopPropagation();
    action();
  };
}

/** Runs what a button does, and tells people when it fails. */
export type RunFollowing = (failureTitle: string, work: () => Promise<void>) => unknown;

interface CardFollowButtonsProps {
  pubkey: string;
  /** Undefined while the signed-in person's list isn't known. */
  followsSocially: boolean | undefined;
  followsForGit: boolean | undefined;
  run: RunFollowing;
}

export function CardFollowButtons({ pubkey, followsSocially, followsForGit, run }: CardFollowButtonsProps) {
  return (
    <div className="flex gap-2 *:flex-1">
      <SocialFollowButton
        pubkey={pubkey}
        follows={followsSocially}
        run={run}
        size="sm"
        labels={{ follow: "Follow", unfollow: "Following" }}
      />
      <GitFollowButton
        pubkey={pubkey}
        follows={followsForGit}
        run={run}
        size="sm"
        labels={{ follow: "Follow for Git", unfollow: "Git Following" }}
      />
    </div>
  );
}

interface FollowButtonProps {
  pubkey: string;
  /** Undefined while the signed-in person's list isn't known. */
  follows: boolean | undefined;
  /**
   * Comes from outside because the button may be gone before the work ends, and failures still
   * have to be shown.
   */
  run: RunFollowing;
  size?: "sm" | "default";
  /** What the button reads before and after somebody is followed. */
  labels: { readonly follow: string; readonly unfollow: string };
}

/**
 * While it isn't known whether the person is followed, the button reads and acts as if they
 * weren't: a press tries to follow them.
 */
export function SocialFollowButton({ pubkey, follows, run, size, labels }: FollowButtonProps) {
  const { follow, followAnyway, unfollow, pending } = useFollowActions();
  const [asking, setAsking] = useState(false);
  /** A card may close while the relays are asked. */
  const isShown = useRef(false);
  useEffect(() => {
    // Set in the effect and not as the initial value, since React may clean up an effect and run
    // it again for the same component, as Strict Mode does in development; the flag then has to
    // become true again.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  // The list to edit is fetched after the press. What was rendered decides only between following
  // and unfollowing.
  const press = () =>
    void (follows
      ? run("Failed to unfollow", () => unfollow(pubkey))
      : run("Failed to follow", async () => {
          try {
            await follow(pubkey);
          } catch (error) {
            // Other errors go on to run, which reports them. So does a missing list once the
            // button is gone, because no dialog could open any more and the press would end
            // without a word.
            if (!(error instanceof NoFollowListError && isShown.current)) throw error;
            // The error stops here, so run sees success and reports nothing. The question is
            // needed because the newest follow list replaces the earlier ones: going on without
            // the old one can lose whom it named. Going on calls followAnyway, which doesn't raise
            // this error again.
            setAsking(true);
          }
        }));
  return (
    <>
      <Button
        variant={follows ? "secondary" : "default"}
        size={size}
        busy={pending}
        onClick={pressOnly(press)}
      >
        {follows ? <UserCheck aria-hidden /> : <UserPlus aria-hidden />}
        {follows ? labels.unfollow : labels.follow}
      </Button>
      <AlertDialog open={asking} onOpenChange={setAsking}>
        <AlertDialogContent>
          <AlertDialogHeader>
            <AlertDialogTitle>No follow list found</AlertDialogTitle>
            <AlertDialogDescription>
              We couldn't find an existing follow list (kind:3) for your account on any connected relay. Have
              you followed anyone on Nostr before?
              <br />
              If you have an existing follow list on other relays, continuing will create a new list with only
              this person, which may overwrite your previous follows. If this is a brand-new account, it's
              safe to continue.
            </AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogFooter>
            <AlertDialogCancel>Cancel</AlertDialogCancel>
            <AlertDialogAction onClick={() => void run("Failed to follow", () => followAnyway(pubkey))}>
              Follow anyway
            </AlertDialogAction>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </>
  );
}

/**
 * Needs no dialog: adding an author goes ahead without a list and begins one, so whatever fails
 * goes straight to run.
 */
export function GitFollowButton({ pubkey, follows, run, size, labels }: FollowButtonProps) {
  const { addGitAuthor, removeGitAuthor, pending } = useGitAuthorActions();
  const press = () =>
    void (follows
      ? run("Failed to remove git author", () => removeGitAuthor(pubkey))
      : run("Failed to add git author", () => addGitAuthor(pubkey)));
  return (
    <Button variant="outline" size={size} busy={pending} onClick={pressOnly(press)}>
      <GitBranch aria-hidden />
      {follows ? labels.unfollow : labels.follow}
    </Button>
  );
}
