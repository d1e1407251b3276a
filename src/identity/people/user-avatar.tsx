/*
 * Shows the avatar of a public key, with its follow dots, in one of four wrappings: a link with a
 * hover card, a hover card alone, a tooltip, or nothing. UserAvatar sorts out the case without a
 * key, and KnownUserAvatar does the loading and the choosing. The profile is requested and read
 * separately, so the fallback letters stand until it arrives.
 */
import { Link } from "react-router";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { useUserPath } from "../names/use-verified-nip05";
import { useIsFollowing, useIsGitAuthorFollowed } from "./follow-checks";
import { ProfileHoverCard } from "./profile-hover-card";
import { AvatarFollowBadges, type AvatarSize, ProfilePicture } from "./profile-picture";
import { displayNameOf } from "./use-display-name";
import { usePrefetchProfile, useProfile } from "./use-profile";

/**
 * The text size is for the fallback letters. A caller's className is merged in after these.
 */
const AVATAR_SIZE_CLASSES: Record<AvatarSize, string> = {
  xs: "size-4 text-[8px]",
  sm: "size-6 text-[10px]",
  md: "size-8 text-xs",
  lg: "size-10 text-sm",
  xl: "size-24 text-2xl",
};

interface UserAvatarProps {
  pubkey: string | undefined;
  className?: string;
  size?: AvatarSize;
  linkToProfile?: boolean;
  showFollowIndicator?: boolean;
  noHoverCard?: boolean;
}

/**
 * Without a key there is only the "??" picture, and the link, follow and hover settings have no
 * effect. The split lets the hooks of KnownUserAvatar count on a key without being called
 * conditionally.
 */
export function UserAvatar({ pubkey, ...rest }: UserAvatarProps) {
  if (pubkey !== undefined) return <KnownUserAvatar pubkey={pubkey} {...rest} />;
  const { size = "md", className } = rest;
  return (
    <ProfilePicture
      pubkey={undefined}
      profile={undefined}
      alt=""
      className={mergeClassNames(AVATAR_SIZE_CLASSES[size], className)}
    />
  );
}

function KnownUserAvatar({
  pubkey,
  className,
  size = "md",
  linkToProfile = false,
  showFollowIndicator = true,
  noHoverCard = false,
}: UserAvatarProps & { pubkey: string }) {
  // useProfile only reads the event store; this call is what asks relays for a profile that isn't
  // there.
  usePrefetchProfile(pubkey);
  const profile = useProfile(pubkey);
  const path = useUserPath(pubkey);
  // The hooks below must run on each render, so the indicator is turned off by giving them no key
  // rather than by skipping them.
  const watched = showFollowIndicator ? pubkey : undefined;
  const followsSocially = useIsFollowing(watched) ?? false;
  const followsForGit = useIsGitAuthorFollowed(watched) ?? false;
  const { name } = displayNameOf(pubkey, profile);

  const avatar = (
    <AvatarFollowBadges size={size} showSocial={followsSocially} showGit={followsForGit}>
      <ProfilePicture
        pubkey={pubkey}
        profile={profile}
        alt={name}
        className={mergeClassNames(AVATAR_SIZE_CLASSES[size], className)}
      />
    </AvatarFollowBadges>
  );
  // This comes before the check of noHoverCard, so a linked avatar has its card either way.
  // Stopping the click keeps a clickable parent from reacting as well; the link itself still
  // navigates.
  if (linkToProfile) {
    return (
      <ProfileHoverCard pubkey={pubkey} asChild>
        <Link
          to={path}
          aria-label={name}
          className="inline-flex rounded-full"
          onClick={(event) => event.stopPropagation()}
        >
          {avatar}
        </Link>
      </ProfileHoverCard>
    );
  }
  if (!noHoverCard) return <ProfileHoverCard pubkey={pubkey}>{avatar}</ProfileHoverCard>;
  // The hover card says how its owner is followed; without one a tooltip does.
  const words = followWords(followsSocially, followsForGit);
  if (words === undefined) return avatar;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span className="inline-flex">{avatar}</span>
      </TooltipTrigger>
      <TooltipContent side="bottom">{words}</TooltipContent>
    </Tooltip>
  );
}

/**
 * The case of both has to come first, or it would be answered as Git alone.
 */
function followWords(socially: boolean, forGit: boolean): string | undefined {
  if (socially && forGit) return "You follow for Git and Social";
  if (forGit) return "You follow for Git";
  return socially ? "You follow for Social" : undefined;
}
