/*
 * Lays out the page of a CI key and the cards on it. The frame looks up name and profile by the
 * pubkey itself and puts them into the page's head and header; what the key does comes from the
 * caller as ready-made nodes for badges, links, figures, main part and side column. The card and
 * the link are exported for filling these places in the same style.
 */
import { type ReactNode, useId } from "react";
import { Link } from "react-router";
import { ClaimedAddress } from "@/identity/people/claimed-address";
import { useDisplayName } from "@/identity/people/use-display-name";
import { usePrefetchProfile, useProfile } from "@/identity/people/use-profile";
import { UserAvatar } from "@/identity/people/user-avatar";
import { buildUserPath } from "@/links/person-identifier";
import { BackLink } from "@/ui/back-link";
import { Card } from "@/ui/controls/card";
import { PageHead } from "@/ui/page-head";
import { CornerDot, type DotTone } from "./dot-badge";

interface CiIdentityFrameProps {
  pubkey: string;
  /** What the key is, after its name in the page's title. */
  titleSuffix: string;
  /**
   * Goes to the page's head only; the text that stands under the name is the subtitle.
   */
  description: string;
  /**
   * Must be given even when there is no state to show; undefined leaves the avatar without its
   * dot.
   */
  dot: { tone: DotTone; label: string } | undefined;
  badges: ReactNode;
  subtitle: string;
  /**
   * Follows the profile link in the same paragraph, so it should be inline content such as further
   * links.
   */
  links?: ReactNode;
  stats?: ReactNode;
  /** Beside the page's main part. */
  aside: ReactNode;
  children: ReactNode;
}

/** The page of a key that runs CI for others: who it is, and what it has signed. */
export function CiIdentityFrame({
  pubkey,
  titleSuffix,
  description,
  dot,
  badges,
  subtitle,
  links,
  stats,
  aside,
  children,
}: CiIdentityFrameProps) {
  usePrefetchProfile(pubkey);
  // May be undefined: the page's head then gets no picture and the claimed address is left out,
  // while the rest of the header still stands.
  const profile = useProfile(pubkey);
  const { name } = useDisplayName(pubkey);
  return (
    <div className="mx-auto max-w-[1280px] space-y-6 px-4 py-5">
      <PageHead
        title={`${name} ${titleSuffix}`}
        description={description}
        image={profile?.picture}
        imageText={name}
      />
      <header className="space-y-4">
        <BackLink to="/" label="All repositories" />
        <div className="flex flex-wrap items-start gap-x-5 gap-y-4">
          <span className="relative">
            <UserAvatar pubkey={pubkey} size="xl" className="size-16 text-xl" noHoverCard />
            {dot && <CornerDot {...dot} />}
          </span>
          <div className="min-w-0 flex-1 basis-72 space-y-1.5">
            <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
              <h1 className="min-w-0 text-2xl font-semibold wrap-anywhere">{name}</h1>
              {badges}
            </div>
            <p className="text-muted">{subtitle}</p>
            <p className="flex flex-wrap gap-x-4 gap-y-1 text-sm">
              {profile?.nip05 && (
                <span className="text-muted">
                  <ClaimedAddress pubkey={pubkey} address={profile.nip05} />
                </span>
              )}
              <IdentityLink to={`${buildUserPath(pubkey)}?tab=overview`}>Nostr profile</IdentityLink>
              {links}
            </p>
          </div>
          {stats}
        </div>
      </header>
      <div className="grid items-start gap-6 lg:grid-cols-[minmax(0,1fr)_20rem]">
        <div className="min-w-0 space-y-6">{children}</div>
        <aside className="min-w-0 space-y-4">{aside}</aside>
      </div>
    </div>
  );
}

/**
 * Gives the frame's own profile link its look; links from callers match it when they are built
 * with this too.
 */
export function IdentityLink({ to, children }: { to: string; children: ReactNode }) {
  return (
    <Link to={to} className="touch-target text-accent hover:underline">
      {children}
    </Link>
  );
}

interface CiIdentityCardProps {
  title: string;
  /** Beside the title. */
  mark?: ReactNode;
  /**
   * Without it the paragraph is left out altogether, so no empty gap stays under the title.
   */
  description?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}

/** One thing that such a page tells. */
export function CiIdentityCard({ title, mark, description, action, children }: CiIdentityCardProps) {
  // Ties the section's label to its heading. Several cards can stand on one page, where a fixed id
  // would occur twice and name sections wrongly.
  const heading = useId();
  return (
    <section aria-labelledby={heading}>
      <Card className="space-y-4 p-4 shadow-none">
        <div className="flex items-start gap-3">
          <div className="min-w-0 flex-1">
            <div className="flex flex-wrap items-center gap-2">
              <h2 id={heading} className="text-lg font-semibold">
                {title}
              </h2>
              {mark}
            </div>
            {description && <p className="mt-0.5 text-sm text-muted wrap-anywhere">{description}</p>}
          </div>
          {action}
        </div>
        {children}
      </Card>
    </section>
  );
}
