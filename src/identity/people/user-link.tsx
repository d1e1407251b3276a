/*
 * Shows people by name: UserName is the name alone, UserLink the picture and name together, with
 * an address or key beside them if asked. Both take the name and whether it is only a shortened
 * key from useDisplayName, and set such a placeholder in its own style. The profile is requested
 * once per component, by UserName itself or by the avatar inside UserLink.
 */
import { Link } from "react-router";
import { mergeClassNames } from "@/ui/class-names";
import { useUserPath } from "../names/use-verified-nip05";
import { AddressOrKey } from "./address-or-key";
import { ProfileHoverCard } from "./profile-hover-card";
import type { AvatarSize } from "./profile-picture";
import { PLACEHOLDER_NAME_CLASSES, useDisplayName } from "./use-display-name";
import { usePrefetchProfile } from "./use-profile";
import { UserAvatar } from "./user-avatar";

interface UserNameProps {
  pubkey: string;
  className?: string;
  linkToProfile?: boolean;
  noHoverCard?: boolean;
}

/**
 * Marked as not to be translated, since a browser's translator would otherwise turn names that are
 * also words into other names.
 */
export function UserName({ pubkey, className, linkToProfile = false, noHoverCard = false }: UserNameProps) {
  // There is no avatar here to ask for the profile, so the name has to do it.
  usePrefetchProfile(pubkey);
  const { name, isPlaceholder } = useDisplayName(pubkey);
  const path = useUserPath(pubkey);
  const classes = mergeClassNames(isPlaceholder && PLACEHOLDER_NAME_CLASSES, className);
  // Wins over noHoverCard, as in UserAvatar. The click is stopped so that a clickable parent
  // doesn't act on it too.
  if (linkToProfile) {
    return (
      <ProfileHoverCard pubkey={pubkey} asChild>
        <Link
          to={path}
          translate="no"
          className={mergeClassNames("hover:underline", classes)}
          onClick={(event) => event.stopPropagation()}
        >
          {name}
        </Link>
      </ProfileHoverCard>
    );
  }
  if (noHoverCard)
    return (
      <span translate="no" className={classes}>
        {name}
      </span>
    );
  return (
    <ProfileHoverCard pubkey={pubkey} asChild>
      <span translate="no" className={classes}>
        {name}
      </span>
    </ProfileHoverCard>
  );
}

interface UserLinkProps {
  pubkey: string;
  className?: string;
  /**
   * Has no effect with the "inline" variant, which uses "xs" shrunk to the size of the text.
   */
  avatarSize?: AvatarSize;
  nameClassName?: string;
  /** "inline" stands in a line of text. */
  variant?: "default" | "inline";
  /**
   * Puts a plain span in place of the link; the hover card stays, and still receives profilePath.
   */
  noLink?: boolean;
  /** Leads there instead of to the profile. */
  profilePath?: string;
  /**
   * Beside it stands what tells them from whoever copied their name and picture; the whole key "in full", where a mistake
   * can't be taken back. For where people choose somebody, or learn whose something is.
   */
  withAddress?: boolean | "in full";
}

/** A person as they are shown everywhere: picture and name, leading to their profile. */
export function UserLink({
  pubkey,
  className,
  avatarSize = "sm",
  nameClassName,
  variant = "default",
  noLink = false,
  profilePath,
  withAddress = false,
}: UserLinkProps) {
  // No request for the profile is needed here, because the UserAvatar in the content makes one.
  const { name, isPlaceholder } = useDisplayName(pubkey);
  const userPath = useUserPath(pubkey);
  const inline = variant === "inline";
  // With withAddress set and no usable name, the name is left out and AddressOrKey alone says who
  // it is. The link then holds only a picture, so it gets the name as its aria-label further down.
  const isNamedBeside = withAddress !== false && isPlaceholder; // their key would be there twice
  const classes = mergeClassNames(
    inline
      ? "inline-flex max-w-full min-w-0 items-baseline gap-1 *:first:self-center"
      : "inline-flex min-w-0 items-center gap-1.5",
    className,
  );
  // The avatar gives up its own hover card because the one below covers picture and name together.
  // It isn't a link either, as it already stands inside one.
  const content = (
    <>
      <UserAvatar
        pubkey={pubkey}
        size={inline ? "xs" : avatarSize}
        className={inline ? "size-3.5" : undefined}
        noHoverCard
      />
      {!isNamedBeside && (
        <span
          translate="no"
          className={mergeClassNames(
            "min-w-0 truncate",
            isPlaceholder && PLACEHOLDER_NAME_CLASSES,
            nameClassName,
          )}
        >
          {name}
        </span>
      )}
    </>
  );
  // The address stands outside the link and the card, so it is not part of what is clicked to
  // reach the profile.
  return (
    <>
      <ProfileHoverCard pubkey={pubkey} profilePath={profilePath} asChild>
        {noLink ? (
          <span className={classes}>{content}</span>
        ) : (
          <Link
            to={profilePath ?? userPath}
            aria-label={isNamedBeside ? name : undefined}
            className={mergeClassNames("hover:underline", classes)}
          >
            {content}
          </Link>
        )}
      </ProfileHoverCard>
      {withAddress && <AddressOrKey pubkey={pubkey} inFull={withAddress === "in full"} className="text-sm" />}
    </>
  );
}
