import type { ReactNode } from "react";
import { Link } from "react-router";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "@/ui/controls/hover-card";
import { type RunAction, useAction } from "@/ui/feedback/use-action";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { useActivePubkey } from "../accounts/use-signer-account";
import { useUserPath } from "../names/use-verified-nip05";
import type { CardFollowButtonsProps } from "./card-follow-buttons";
import { ClaimedAddress } from "./claimed-address";
import { useIsFollowing, useIsGitAuthorFollowed } from "./follow-checks";
import { AvatarFollowBadges, ProfilePicture } from "./profile-picture";
import { useDisplayName } from "./use-display-name";
import { usePrefetchProfile, useProfile } from "./use-profile";

const OPEN_DELAY_MS = 300;
const CLOSE_DELAY_MS = 150;

interface ProfileHoverCardProps {
  pubkey: string;
  children: ReactNode;
  /** The child itself is the trigger, in place of a span around it. */
  asChild?: boolean;
  profilePath?: string | undefined;
}

export function ProfileHoverCard({ pubkey, children, asChild = false, profilePath }: ProfileHoverCardProps) {
  // Kept out here: a failure's toast goes with the screen that raised it, and the card closes on the way there.
  const { run } = useAction("An unexpected error occurred.");
  return (
    <HoverCard openDelay={OPEN_DELAY_MS} closeDelay={CLOSE_DELAY_MS}>
      <HoverCardTrigger asChild>
        {asChild ? children : <span className="inline-flex">{children}</span>}
      </HoverCardTrigger>
      <HoverCardContent
        side="bottom"
        align="start"
        sideOffset={8}
        className="w-72 overflow-hidden p-0"
        // Portals pass clicks on to where they stand in the code, which may be a link or a row.
        onClick={(event) => event.stopPropagation()}
      >
        <ProfileHoverCardContent pubkey={pubkey} profilePath={profilePath} run={run} />
      </HoverCardContent>
    </HoverCard>
  );
}

function ProfileHoverCardContent({
  pubkey,
  profilePath,
  run,
}: Pick<ProfileHoverCardProps, "pubkey" | "profilePath"> & { run: RunAction }) {
  usePrefetchProfile(pubkey);
  const profile = useProfile(pubkey);
  const { name } = useDisplayName(pubkey);
  const userPath = useUserPath(pubkey);
  const path = profilePath ?? userPath;
  const activePubkey = useActivePubkey();
  const followsSocially = useIsFollowing(pubkey);
  const followsForGit = useIsGitAuthorFollowed(pubkey);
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
        {profile?.about && <p className="line-clamp-3 text-sm whitespace-pre-line">{profile.about}</p>}
        {activePubkey !== undefined && activePubkey !== pubkey && (
          <div className="mt-2 min-h-7 max-md:min-h-9">
            <FollowButtons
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

/** People stand on every page, and most who read them aren't about to follow anybody. */
const cardFollowButtons = new LazyPart(async () => (await import("./card-follow-buttons")).CardFollowButtons);

function FollowButtons(props: CardFollowButtonsProps) {
  const Buttons = useLazyPart(cardFollowButtons);
  return Buttons && <Buttons {...props} />;
}
