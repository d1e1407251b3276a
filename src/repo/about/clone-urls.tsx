/*
 * Shows the addresses a repository can be cloned from and copies one on a click.
 * NostrCloneUrlField and ClonePopover both show the nostr address through NostrUrlCopyButton.
 * Plain git addresses go through RawGitUrlList, which sorts them under two headings and gives each
 * a CloneUrlCopyRow. What a row displays may be shortened, but the full URL is what goes to
 * useCopyValue, and the copied flag that comes back drives the row's colour and icon.
 */
import { Check, ChevronDown, Copy, Info } from "lucide-react";
import type { ReactNode } from "react";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { getGraspCloneUrlNpub } from "@/lib/grasp-clone-url";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { shortenGraspUrlNpub, shortenNpub } from "@/links/clone-url-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { useCopyValue } from "@/ui/copy-field";
import { type ContributorOf, cloneUrlSourceLabel } from "./about-text";

/**
 * Shared by a real button and by a div with a button laid over it, so that both kinds of row look
 * alike. Below the md breakpoint the least height grows from 8 to 11 spacing units, which makes
 * the row easier to tap.
 */
const ROW =
  "flex min-h-8 w-full items-center gap-2 rounded-md border bg-surface px-2.5 text-left transition-colors hover:bg-raised active:bg-pressed max-md:min-h-11";

/**
 * Hidden from screen readers, so the tick is a sign for the eye only.
 */
function CopiedIcon({ copied }: { copied: boolean }) {
  const Icon = copied ? Check : Copy;
  return <Icon className={mergeClassNames("size-3.5 shrink-0", !copied && "text-muted")} aria-hidden />;
}

/**
 * Only CSS cuts the address short here. The title and the accessible name carry it whole, since
 * the end may not be visible.
 */
function NostrUrlCopyButton({ url }: { url: string }) {
  const { copied, copy } = useCopyValue(url);
  return (
    <button
      type="button"
      title={url}
      aria-label={`Copy nostr:// URL: ${url}`}
      onClick={copy}
      className={mergeClassNames(ROW, copied && "border-open text-open")}
    >
      <span className="min-w-0 flex-1 truncate font-mono text-xs">{url}</span>
      <CopiedIcon copied={copied} />
    </button>
  );
}

/**
 * Opens in a new tab. With noreferrer the browser sends no referrer and gives the opened page no
 * handle on this window.
 */
function InstallLink() {
  return (
    <a
      href={DOCUMENTATION_LINKS.install}
      target="_blank"
      rel="noreferrer"
      className="touch-target text-xs text-accent hover:underline"
    >
      Install tavrel
    </a>
  );
}

/** The address that the companion tool clones from. */
export function NostrCloneUrlField({ url }: { url: string }) {
  return (
    <div>
      <div className="mb-1.5 flex items-baseline gap-1.5 text-sm">
        <span className="font-medium">tavrel</span>
        <span className="mr-auto text-muted">(nostr git plugin)</span>
        <InstallLink />
      </div>
      <NostrUrlCopyButton url={url} />
    </div>
  );
}

/** Copies a plain clone URL. One on a GRASP server tells whose copy it is. */
function CloneUrlCopyRow({ url, sourceLabel }: { url: string; sourceLabel: string | undefined }) {
  // Takes the full URL, not the text from shortenGraspUrlNpub that the row displays; copying the
  // displayed text would give an address that doesn't work.
  const { copied, copy } = useCopyValue(url);
  // Decides whether an owner is shown: without an npub in the URL the row has just the address and
  // perhaps a source badge.
  const npub = getGraspCloneUrlNpub(url);
  // The row must be positioned, because the button inside is stretched with absolute inset-0.
  // Without "relative" it would cover some larger ancestor and take clicks meant for other rows.
  return (
    <div className={mergeClassNames(ROW, "relative", copied && "border-open text-open")}>
      <span className="flex min-w-0 flex-1 items-center gap-x-2 gap-y-1 @max-md:flex-wrap @max-md:py-1.5">
        <span className="min-w-0 flex-1 truncate font-mono text-xs @max-md:basis-full">
          {shortenGraspUrlNpub(url)}
        </span>
        {sourceLabel && <Badge variant="outline">{sourceLabel}</Badge>}
        {npub && <UrlOwner npub={npub} />}
      </span>
      <CopiedIcon copied={copied} />
      {/* Over the whole row, whose shortened text is no name for it. */}
      <button
        type="button"
        title={url}
        aria-label={`Copy clone URL: ${url}`}
        onClick={copy}
        className="absolute inset-0 rounded-md"
      />
    </div>
  );
}

function UrlOwner({ npub }: { npub: string }) {
  // An npub that yields no key still gets shown, as shortened text instead of an avatar and a
  // name. In both cases the row's button lies on top, so a click on the owner copies the URL.
  const pubkey = pubkeyFromIdentifier(npub);
  if (!pubkey) return <span className="font-mono text-xs text-muted">{shortenNpub(npub)}</span>;
  return (
    <span className="flex max-w-28 min-w-0 shrink-0 items-center gap-1 text-xs text-muted">
      <UserAvatar pubkey={pubkey} size="xs" className="size-3.5" noHoverCard />
      <UserName pubkey={pubkey} noHoverCard className="truncate" />
    </span>
  );
}

interface RawGitUrlListProps {
  /**
   * The two URL lists are what gets rendered; the two maintainer fields are there because
   * cloneUrlSourceLabel needs them to word a badge.
   */
  repo: Pick<
    RepositoryView,
    "graspCloneUrls" | "additionalGitServerUrls" | "confirmedMaintainers" | "selectedMaintainer"
  >;
  /** Gives each URL the label of the announcement it comes from. */
  contributorOf?: ContributorOf;
}

export function RawGitUrlList({ repo, contributorOf }: RawGitUrlListProps) {
  // An empty list gives false, which React renders as nothing, so no heading stands alone. The URL
  // is the key of its item and so has to be unique within a group. Without contributorOf no row
  // gets a badge; with it, a URL first found under the selected maintainer still gets none, one
  // from another confirmed maintainer reads "accepted co-maintainer", and one from anybody else
  // "invited repository".
  const group = (title: string, urls: readonly string[]): ReactNode =>
    urls.length > 0 && (
      <div>
        <p className="mb-1 text-xs text-muted">{title}</p>
        <ul className="space-y-1">
          {urls.map((url) => (
            <li key={url}>
              <CloneUrlCopyRow
                url={url}
                sourceLabel={contributorOf && cloneUrlSourceLabel(url, contributorOf, repo)}
              />
            </li>
          ))}
        </ul>
      </div>
    );
  return (
    <div className="@container space-y-2">
      {group("Grasp Servers", repo.graspCloneUrls)}
      {group("Other Git Servers", repo.additionalGitServerUrls)}
    </div>
  );
}

export function RawGitUrlsHeading() {
  // The trigger holds just an icon, so aria-label names it, while the popover makes the
  // explanation reachable where there is no hovering.
  return (
    <div className="mb-1.5 flex items-center gap-1 text-sm font-medium">
      Raw git URLs
      <Popover>
        <PopoverTrigger
          title="Git servers act as relays"
          aria-label="About raw git URLs"
          className="touch-target inline-flex size-5 items-center justify-center rounded-sm text-muted transition-colors hover:text-ink"
        >
          <Info className="size-3.5" aria-hidden />
        </PopoverTrigger>
        <PopoverContent className="text-sm font-normal">
          Git servers act as relays — usable as read-only remotes without tavrel.
        </PopoverContent>
      </Popover>
    </div>
  );
}

/** All ways to clone, behind one button. */
export function ClonePopover({ nostrUrl, repo }: { nostrUrl: string } & Pick<RawGitUrlListProps, "repo">) {
  // The raw section, heading included, appears only if the two lists together hold at least one
  // URL. No contributorOf is passed on, so rows here carry no source badge. The popover is as wide
  // as its button but at least min-w-72, and scrolls inside when the window is too low for it.
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button className="group w-full">
          Clone
          <ChevronDown className="transition-transform group-data-[state=open]:rotate-180" aria-hidden />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        className="max-h-(--radix-popover-content-available-height) w-(--radix-popover-trigger-width) min-w-72 space-y-3 overflow-y-auto overscroll-contain"
      >
        <div>
          <div className="mb-1.5 flex items-baseline justify-between gap-2 text-sm font-medium">
            Clone with tavrel
            <InstallLink />
          </div>
          <NostrUrlCopyButton url={nostrUrl} />
        </div>
        {repo.graspCloneUrls.length + repo.additionalGitServerUrls.length > 0 && (
          <div className="border-t pt-3">
            <RawGitUrlsHeading />
            <RawGitUrlList repo={repo} />
          </div>
        )}
      </PopoverContent>
    </Popover>
  );
}
