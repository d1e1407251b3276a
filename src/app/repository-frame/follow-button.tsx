import { Heart } from "lucide-react";
import { useMemo } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useFollowRepo, useIsFollowingRepo } from "@/identity/own-lists/use-follow-repo";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { countedText } from "@/lib/number-text";
import { useRepoFollowers } from "@/repo/social/social-counts";
import { useAction } from "@/ui/feedback/use-action";
import { SocialButton } from "./social-button";

export function RepoFollowButton({ repoCoord }: { repoCoord: RepoCoordinate }) {
  const coordinates = useMemo(() => [repoCoord], [repoCoord]);
  const { count, followers } = useRepoFollowers(coordinates);
  const isFollowing = useIsFollowingRepo(coordinates) ?? false;
  const { followRepo, unfollowRepo, pending } = useFollowRepo();
  const isSignedIn = useActivePubkey() !== undefined;
  const { openAuthModal } = useAuthModal();
  const { run } = useAction((follows: boolean) => (follows ? followRepo : unfollowRepo)(repoCoord), {
    unexplained: "An unexpected error occurred.",
  });
  const press = () => {
    if (!isSignedIn) openAuthModal();
    else if (isFollowing) void run("Failed to unfollow repository", false);
    else void run("Failed to follow repository", true);
  };
  return (
    <SocialButton
      icon={Heart}
      label={isFollowing ? "Following" : "Follow"}
      title={isFollowing ? "Unfollow this repository" : "Follow this repository"}
      pressed={isFollowing}
      busy={pending}
      onPress={press}
      count={count}
      peopleTitle="Followers"
      summary={countedText(count, "follower")}
      people={followers.map((pubkey) => ({ pubkey }))}
    />
  );
}
