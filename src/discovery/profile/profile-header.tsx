/*
 * Draws the top of a profile: banner, avatar, name, texts and a row of buttons. The avatar and
 * buttons depend on the key and not on the loaded profile, so they are there from the start, while
 * skeletons stand in for name and texts. Once loading is over the heading becomes visible, and the
 * profile's optional texts follow if there is a profile at all.
 */
import { Globe, Play, Zap } from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import { Link } from "react-router";
import type { Profile } from "@/events/profile";
import { ClaimedAddress } from "@/identity/people/claimed-address";
import { UserAvatar } from "@/identity/people/user-avatar";
import { isHttpUrl } from "@/lib/safe-url";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { FoldedText } from "@/ui/folded-text";
import { CopyNpubButton, ProfileFollowButtons } from "./follow-buttons";

interface ProfileHeaderProps {
  pubkey: string;
  name: string;
  profile: Profile | undefined;
  isLoading: boolean;
  isCiProvider: boolean;
}

/**
 * While loading, the name is still rendered as a heading for screen readers, so the page has its
 * h1 throughout.
 */
export function ProfileHeader({ pubkey, name, profile, isLoading, isCiProvider }: ProfileHeaderProps) {
  // Used for copying and in the address of the provider page.
  const npub = npubEncode(pubkey);
  return (
    <header className="relative overflow-clip rounded-lg border bg-surface">
      {profile?.banner && (
        <img
          key={profile.banner}
          src={profile.banner}
          alt=""
          onError={({ currentTarget }) => {
            // Hides a banner that can't be loaded. This changes the element behind React's back,
            // so the key on the image is needed: another banner address creates a new element,
            // which is visible again.
            currentTarget.hidden = true;
          }}
          className="absolute inset-0 size-full mask-b-from-0% object-cover opacity-25"
        />
      )}
      <div className="relative space-y-4 p-4">
        <BackLink to="/" label="All repositories" />
        <div className="flex flex-wrap items-start gap-x-5 gap-y-3">
          <UserAvatar pubkey={pubkey} size="xl" noHoverCard className="max-sm:size-16" />
          <div className="min-w-0 flex-1 basis-60 space-y-1">
            {isLoading ? (
              <>
                <Skeleton className="h-8 w-52" />
                <Skeleton className="h-4 w-72 max-w-full" />
                <h1 className="sr-only">{name}</h1>
              </>
            ) : (
              <>
                <h1 translate="no" className="line-clamp-3 text-2xl font-semibold wrap-anywhere">
                  {name}
                </h1>
                {profile && <ProfileTexts pubkey={pubkey} profile={profile} name={name} />}
              </>
            )}
          </div>
        </div>
        {/* With large text on a phone, what a button says takes two lines. */}
        <div className="flex flex-wrap gap-2 *:max-w-full *:wrap-anywhere *:whitespace-normal max-md:*:h-auto max-md:*:min-h-11">
          <CopyNpubButton npub={npub} />
          {isCiProvider && (
            <Button variant="outline" asChild>
              <Link to={`/provider/${npub}`}>
                <Play aria-hidden />
                CI provider
              </Link>
            </Button>
          )}
          <ProfileFollowButtons pubkey={pubkey} />
        </div>
      </div>
    </header>
  );
}

function ProfileTexts({ pubkey, profile, name }: { pubkey: string; profile: Profile; name: string }) {
  // Either of the two lud fields is enough for the Lightning mark, which doesn't show their
  // content.
  const { about, nip05, lud16, lud06 } = profile;
  return (
    <>
      {profile.name && profile.name !== name && (
        <p className="line-clamp-1 text-muted wrap-anywhere">@{profile.name}</p>
      )}
      {about && (
        <FoldedText text={about} rows={6}>
          {(shown) => (
            <p className="bidi-paragraphs w-fit max-w-prose whitespace-pre-line wrap-anywhere">{shown}</p>
          )}
        </FoldedText>
      )}
      <p className="flex flex-wrap items-center gap-x-4 gap-y-1 text-sm text-muted">
        {nip05 && <ClaimedAddress pubkey={pubkey} address={nip05} />}
        {profile.website && <Website address={profile.website.trim()} />}
        {(lud16 || lud06) && (
          <span className="inline-flex items-center gap-1">
            <Zap aria-hidden className="size-3.5" />
            Lightning
          </span>
        )}
      </p>
    </>
  );
}

/** Whatever somebody wrote there: only addresses of the web become links. */
function Website({ address }: { address: string }) {
  const target = /^https?:/i.test(address) ? address : `https://${address}`;
  const text = address.replace(/^https?:\/\//i, "").replace(/\/$/, "");
  // Tests the completed target, since an address without a scheme would not parse as a URL by
  // itself. What fails is still shown, as plain text.
  if (!isHttpUrl(target)) return <span className="line-clamp-1 wrap-anywhere">{text}</span>;
  // With noreferrer the opened page learns neither the address it was opened from nor gets a
  // handle to this window.
  return (
    <a
      href={target}
      target="_blank"
      rel="noreferrer"
      className="inline-flex items-center gap-1 text-accent hover:underline"
    >
      <Globe aria-hidden className="size-3.5 shrink-0" />
      <span className="line-clamp-1 wrap-anywhere">{text}</span>
    </a>
  );
}
