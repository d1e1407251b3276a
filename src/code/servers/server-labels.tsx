/*
 * Holds the icons, badges and short texts that the server lists share, so a given standing looks
 * and reads alike in each of them. The functions keep no state and work from a status, an error
 * kind or a clone URL alone. Owner names come from the npub inside a GRASP URL, and what can't be
 * read from a URL is left out or shown as shortened text.
 */
import { CORS_PROXY_URL } from "@/device/built-in-services";
import type { CloneUrlState, ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { getGraspCloneUrlNpub } from "@/lib/grasp-clone-url";
import { urlHostAndPath, urlHostname } from "@/lib/url-text";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { shortenNpub } from "@/links/clone-url-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { AgreementIcon, AheadIcon, DifferenceIcon, NeutralIcon } from "./server-icons";

export interface ServerStanding {
  status: ServerRefStatus;
  /** A server has commits of the default branch that are not announced yet. */
  gitIsAhead: boolean;
  /**
   * Matters only while status is "behind". The status panel's rows leave it out, so the info color
   * never appears there.
   */
  servesOlderState?: boolean;
}

/**
 * The first fitting case wins, so the two special kinds of "behind" must be tested before the
 * plain one. A server that is ahead shows the arrow even if it also serves an older state. With
 * "match", gitIsAhead changes nothing; "connected" and "unknown" fall through to the neutral icon.
 */
export function ServerStatusIcon({ status, gitIsAhead, servesOlderState }: ServerStanding) {
  const size = "size-4 shrink-0";
  if (status === "behind" && gitIsAhead) return <AheadIcon aria-hidden className={`${size} text-warning`} />;
  if (status === "behind" && servesOlderState)
    return <AgreementIcon aria-hidden className={`${size} text-info`} />;
  if (status === "match") return <AgreementIcon aria-hidden className={`${size} text-open`} />;
  if (status === "behind") return <DifferenceIcon aria-hidden className={`${size} text-warning`} />;
  if (status === "error") return <DifferenceIcon aria-hidden className={`${size} text-muted`} />;
  return <NeutralIcon aria-hidden className={`${size} text-muted/60`} />;
}

/**
 * Partial because "not-git" is worded in serverErrorReason, where the text depends on the proxy.
 */
const ERROR_REASONS: Partial<Record<NonNullable<CloneUrlState["lastErrorKind"]>, string>> = {
  "not-http": "SSH/non-HTTP URL — not fetchable in browser",
  "cors-blocked": "CORS blocked — direct and proxy both failed",
  "proxy-error": "proxy error — server unreachable via proxy",
  "http-error": "HTTP error — server returned 4xx/5xx",
  network: "network error — server unreachable",
  transient: "temporarily unreachable",
};

/**
 * A missing kind, or one without an entry in the table, ends as "unreachable". For "not-git"
 * fetched through the proxy the result is "no git data via proxy — wrong path or 404".
 */
export function serverErrorReason(errorKind: CloneUrlState["lastErrorKind"], usesProxy: boolean): string {
  if (errorKind === "not-git") return `no git data${usesProxy ? " via proxy" : ""} — wrong path or 404`;
  return (errorKind && ERROR_REASONS[errorKind]) ?? "unreachable";
}

export function ProxyBadge() {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge variant="outline">proxy</Badge>
      </TooltipTrigger>
      <TooltipContent>
        Fetched via {urlHostname(CORS_PROXY_URL)} — this server does not support cross-origin requests
      </TooltipContent>
    </Tooltip>
  );
}

/** Host and path of a clone URL, as short as they can be told apart. */
export function serverAddress(url: string): string {
  // Without an npub the address stays whole. Otherwise only its first occurrence is replaced by
  // the short form.
  const npub = getGraspCloneUrlNpub(url);
  const address = urlHostAndPath(url);
  return npub ? address.replace(npub, shortenNpub(npub)) : address;
}

/** Whose copy a GRASP clone URL names. */
export function GraspOwnerChip({ url, faded }: { url: string; faded?: boolean }) {
  const npub = getGraspCloneUrlNpub(url);
  if (!npub) return null;
  // An npub that yields no pubkey still shows as shortened text, so the owner isn't dropped
  // silently.
  const pubkey = pubkeyFromIdentifier(npub);
  return (
    <span
      className={mergeClassNames(
        "inline-flex min-w-0 items-center gap-1 text-xs text-muted",
        faded && "grayscale",
      )}
    >
      {pubkey ? (
        <>
          <UserAvatar pubkey={pubkey} size="xs" noHoverCard showFollowIndicator={false} />
          <UserName pubkey={pubkey} noHoverCard className="truncate" />
        </>
      ) : (
        shortenNpub(npub)
      )}
    </span>
  );
}
