/*
 * Draws somebody's picture with a two-character fallback, and lays up to two follow dots over the
 * lower right corner of an avatar. The dots go around whatever is passed in as children, so the
 * picture itself knows nothing about follows. AvatarSize ties the parts together: it picks the
 * size of a dot, the place of the second one, and whether a check mark is drawn inside.
 */
import { Check } from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import type { ReactNode } from "react";
import type { Profile } from "@/events/profile";
import { isHex64 } from "@/lib/identifier-patterns";
import { mergeClassNames } from "@/ui/class-names";
import { Avatar, AvatarFallback, AvatarImage } from "@/ui/controls/avatar";

/** Someone's picture over two letters of theirs, which show until it has loaded or when there is none. */
export function ProfilePicture({
  pubkey,
  profile,
  alt,
  className,
}: {
  pubkey: string | undefined;
  profile: Profile | undefined;
  alt: string;
  className: string;
}) {
  return (
    <Avatar className={className}>
      {profile?.picture && <AvatarImage src={profile.picture} alt={alt} />}
      <AvatarFallback aria-hidden>{fallbackText(pubkey, profile)}</AvatarFallback>
    </Avatar>
  );
}

/**
 * A missing key decides first, whatever the profile holds. Otherwise a name "alice" gives "AL",
 * and without a name the letters come from the key.
 */
function fallbackText(pubkey: string | undefined, profile: Profile | undefined): string {
  if (pubkey === undefined) return "??";
  const afterPrefix = "npub1".length;
  // Each npub begins with the same five characters, which would tell nobody apart, so they are cut
  // off. A key that isn't 64 hex digits is used as it stands instead of going to the encoder.
  const letters = isHex64(pubkey) ? npubEncode(pubkey).slice(afterPrefix) : pubkey;
  // Array.from splits by code point, so an emoji at the start isn't cut in half: "😀bob" gives
  // "😀B".
  return Array.from(profile?.name ?? letters)
    .slice(0, 2)
    .join("")
    .toUpperCase();
}

export type AvatarSize = "xs" | "sm" | "md" | "lg" | "xl";

const DOT_SIZES: Record<AvatarSize, string> = {
  xs: "size-1",
  sm: "size-1.5",
  md: "size-2",
  lg: "size-3",
  xl: "size-5",
};

/** Where the second dot begins: half a dot to the left, partly under the first. */
const SECOND_DOT_PLACES: Record<AvatarSize, string> = {
  xs: "right-0.5",
  sm: "right-[3px]",
  md: "right-1",
  lg: "right-1.5",
  xl: "right-2.5",
};

/** Marks an avatar with how the signed-in person follows its owner. */
export function AvatarFollowBadges({
  size,
  showSocial,
  showGit,
  children,
}: {
  size: AvatarSize;
  showSocial: boolean;
  showGit: boolean;
  children: ReactNode;
}) {
  if (!showSocial && !showGit) return children;
  return (
    <span className="relative inline-flex shrink-0">
      {children}
      {showSocial && (
        <FollowDot
          size={size}
          label="Social follow"
          className={mergeClassNames("bg-open text-page", showGit ? SECOND_DOT_PLACES[size] : "right-0")}
        />
      )}
      {showGit && (
        <FollowDot size={size} label="Git author follow" className="right-0 bg-accent-fill text-on-accent" />
      )}
    </span>
  );
}

function FollowDot({ size, label, className }: { size: AvatarSize; label: string; className: string }) {
  // A check takes 65% of its dot, about 5 of the 8 pixels at "md"; the two smaller dots stay
  // plain.
  const hasRoomForCheck = size !== "xs" && size !== "sm";
  return (
    <span
      role="img"
      aria-label={label}
      className={mergeClassNames(
        "absolute bottom-0 flex items-center justify-center rounded-full ring-1 ring-page",
        DOT_SIZES[size],
        className,
      )}
    >
      {hasRoomForCheck && <Check className="size-[65%]" strokeWidth={size === "xl" ? 2 : 2.5} aria-hidden />}
    </span>
  );
}
