/*
 * Renders small pieces built around one public key: a button that copies its npub, the two follow
 * buttons, and a card that links to an author, with a placeholder of the same shape. The follow
 * buttons compare the signed-in key with the profile's, read both follow states and send their
 * work through one shared runner.
 */
import { Check, Copy } from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import { Link } from "react-router";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { GitFollowButton, SocialFollowButton } from "@/identity/people/card-follow-buttons";
import { useIsFollowing, useIsGitAuthorFollowed } from "@/identity/people/follow-checks";
import { useDisplayName } from "@/identity/people/use-display-name";
import { UserAvatar } from "@/identity/people/user-avatar";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { useAction } from "@/ui/feedback/use-action";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";

/**
 * The whole npub is copied, while the label shows only its first 12 and last 4 characters. The
 * click doesn't set the tick itself: markCopied goes along with the copy call.
 */
export function CopyNpubButton({ npub }: { npub: string }) {
  const { copied, markCopied } = useCopiedMark();
  const copy = useCopyWithRecovery();
  return (
    <Button variant="outline" title="Copy npub" onClick={() => void copy(npub, markCopied)}>
      {copied ? <Check aria-hidden className="text-open" /> : <Copy aria-hidden />}
      <span className="font-mono text-xs">
        {npub.slice(0, 12)}...{npub.slice(-4)}
      </span>
    </Button>
  );
}

/** For everybody but oneself, once signed in. */
export function ProfileFollowButtons({ pubkey }: { pubkey: string }) {
  const activePubkey = useActivePubkey();
  const followsSocially = useIsFollowing(pubkey);
  const followsForGit = useIsGitAuthorFollowed(pubkey);
  // The work itself is the argument, so both buttons can use this one runner for different
  // changes.
  const { run } = useAction((work: () => Promise<void>) => work(), {
    unexplained: "An unexpected error occurred.",
  });
  // Comes after the hooks, because React needs them to run in the same order on every render.
  if (activePubkey === undefined || activePubkey === pubkey) return null;
  return (
    <>
      <GitFollowButton
        pubkey={pubkey}
        follows={followsForGit}
        run={run}
        labels={{ follow: "Follow for Git", unfollow: "Unfollow for Git" }}
      />
      <SocialFollowButton
        pubkey={pubkey}
        follows={followsSocially}
        run={run}
        labels={{ follow: "Follow for Social", unfollow: "Unfollow for Social" }}
      />
    </>
  );
}

/**
 * Shared by the card and its skeleton, so that nothing shifts when one replaces the other.
 */
const AUTHOR_CARD = "flex items-center gap-3 rounded-lg border bg-surface p-3";

/**
 * The key must be hex, because npubEncode turns it into bytes first.
 */
export function GitAuthorCard({ pubkey }: { pubkey: string }) {
  const { name } = useDisplayName(pubkey);
  return (
    <Link
      to={useUserPath(pubkey)}
      className={`${AUTHOR_CARD} transition-colors hover:border-line-strong hover:bg-raised/60`}
    >
      <UserAvatar pubkey={pubkey} size="lg" noHoverCard />
      <span className="flex min-w-0 flex-col">
        <span className="truncate font-medium">{name}</span>
        <span className="truncate font-mono text-xs text-muted">{npubEncode(pubkey).slice(0, 16)}...</span>
      </span>
    </Link>
  );
}

export function GitAuthorCardSkeleton() {
  return (
    <div className={AUTHOR_CARD}>
      <Skeleton className="size-10 rounded-full" />
      <span className="flex-1 space-y-2">
        <Skeleton className="h-4 w-3/5" />
        <Skeleton className="h-3 w-4/5" />
      </span>
    </div>
  );
}
