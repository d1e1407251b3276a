/*
 * Shows somebody's banner, picture, name, address and description in short, with follow buttons
 * for others who are signed in. The profile and both follow states come from hooks and may be
 * undefined at first; the card then leaves out what it lacks and fills in as they arrive. The
 * hover card loads this module on demand and imports just its props type directly, which keeps the
 * component out of the first load.
 */
import { Link } from "react-router";
import { useActivePubkey } from "../accounts/use-signer-account";
import { useUserPath } from "../names/use-verified-nip05";
import { CardFollowButtons, type RunFollowing } from "./card-follow-buttons";
import { ClaimedAddress } from "./claimed-address";
import { useIsFollowing, useIsGitAuthorFollowed } from "./follow-checks";
import { AvatarFollowBadges, ProfilePicture } from "./profile-picture";
import { useDisplayName } from "./use-display-name";
import { usePrefetchProfile, useProfile } from "./use-profile";

export interface ProfileCardProps {
  pubkey: string;
  /**
   * Where the picture and the name lead; when undefined, the card works out the path from the key.
   */
  profilePath: string | undefined;
  /**
   * Owned by the hover card around this one, so that a failure can still be shown after the card
   * has closed.
   */
  run: RunFollowing;
}

/** Somebody in short, for those who point at their name. */
export function ProfileCard({ pubkey, profilePath, run }: ProfileCardProps) {
  usePrefetchProfile(pubkey);
  const profile = useProfile(pubkey);
  const { name } = useDisplayName(pubkey);
  // Called even when a path was passed in, since hooks must run in the same order on each render.
  const userPath = useUserPath(pubkey);
  const path = profilePath ?? userPath;
  const activePubkey = useActivePubkey();
  // Undefined while unknown. The badges treat that as not followed, while the buttons get the
  // value as it is.
  const followsSocially = useIsFollowing(pubkey);
  const followsForGit = useIsGitAuthorFollowed(pubkey);
  // The banner's strip keeps its height without an image, because the picture is pulled up over
  // it: by 1.75rem, half of its own 3.5rem. The follow buttons are left out when nobody is signed
  // in and on one's own card.
  return (
    <>
      <div className="h-14 bg-raised">
        {profile?.banner && (
          <img src={profile.banner} alt="" loading="lazy" className="size-full object-cover" />
        )}
      </div>
      <div className="flex flex-col gap-1 p-3 pt-0">
        <Link to={path} className="-mt-7 w-fit rounded-full ring-2 ring-surface">
          <AvatarFollowBadges
            size="lg"
            showSocial={followsSocially ?? false}
            showGit={followsForGit ?? false}
          >
            <ProfilePicture pubkey={pubkey} profile={profile} alt={name} className="size-14 text-lg" />
          </AvatarFollowBadges>
        </Link>
        <Link to={path} className="truncate font-semibold hover:underline">
          {name}
        </Link>
        {profile?.nip05 && (
          <p className="text-sm text-muted">
            <ClaimedAddress pubkey={pubkey} address={profile.nip05} />
          </p>
        )}
        {profile?.about && (
          <p className="bidi-paragraphs line-clamp-3 text-sm whitespace-pre-line">{profile.about}</p>
        )}
        {activePubkey !== undefined && activePubkey !== pubkey && (
          <div className="mt-2 min-h-7 max-md:min-h-9">
            <CardFollowButtons
              pubkey={pubkey}
              followsSocially={followsSocially}
              followsForGit={followsForGit}
              run={run}
            />
          </div>
        )}
      </div>
    </>
  );
}
