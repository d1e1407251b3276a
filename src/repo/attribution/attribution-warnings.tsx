/*
 * Warns that an item was addressed to other repositories than the one on view. The coordinates are
 * first narrowed to groups of invited maintainers, and SentOnlyToNotice chooses its sentence by
 * whether there are none, one or several. RepoMismatchBanner shows that sentence in an alert,
 * AttributionCheckPopover in a popover whose open state and closing timer are kept by
 * usePinnablePopover. With several groups both add a hint that links to the copies, since the
 * sentence itself then links to none.
 */
import { TriangleAlert } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import type { MaintainerInvitationGroup } from "@/events/authority/maintainer-invitations";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { RepoCoordinate } from "@/events/coordinates";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { UserLink } from "@/identity/people/user-link";
import { repositoryLink } from "@/nostr/repository-link";
import { mergeClassNames } from "@/ui/class-names";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { RepositoryMaintainersChip } from "../chips/maintainer-repository-chip";
import { RepoChip } from "../chips/repository-chip";
import {
  ATTRIBUTION_ITEM_LABELS,
  type AttributionItem,
  useAddressedMaintainerGroups,
} from "./addressed-maintainers";
import { MaintainerGroupLinks, SwitchMaintainerHint } from "./maintainer-group-links";

const People = ({ pubkeys }: { pubkeys: readonly string[] }) =>
  pubkeys.map((pubkey) => <UserLink key={pubkey} pubkey={pubkey} variant="inline" className="mr-1" />);

interface SentOnlyToNoticeProps {
  repo: RepositoryView;
  itemLabel: AttributionItem;
  plural?: boolean;
  /** The repositories that the item was sent to, the one it belongs to first. */
  repoCoords: readonly RepoCoordinate[];
  /** Those of them that are copies of this one, whose owners were asked to maintain it too. */
  groups: readonly MaintainerInvitationGroup[];
  /**
   * Appended to the repository path as it is, so it has to be empty or begin with a slash.
   */
  pageSuffix: string;
}

/** Says where an item was sent, when it wasn't sent to this repository. */
export function SentOnlyToNotice({
  repo,
  itemLabel,
  plural = false,
  repoCoords,
  groups,
  pageSuffix,
}: SentOnlyToNoticeProps) {
  const words = ATTRIBUTION_ITEM_LABELS[itemLabel];
  const word = plural ? words.plural : words.singular;
  const [group, ...others] = groups;
  // Without a group, none of the coordinates is an invited maintainer's copy of this repository.
  // The first one that decodes is named as the owner; for several items, or when none decodes, the
  // sentence stays general.
  if (!group) {
    const [owner] = repoCoords.flatMap((coordinate) => decodeRepoCoordinate(coordinate) ?? []);
    if (plural || !owner) return <span>{word} sent only to other repositories</span>;
    const to = repositoryLink(owner.pubkey, owner.identifier) + pageSuffix;
    return (
      <span>
        This {word} belongs to <RepoChip {...owner} to={to} />
      </span>
    );
  }
  // The copies aren't listed here, because both callers put SwitchMaintainerHint below the
  // sentence in this same case.
  if (others.length > 0) {
    return (
      <span>
        {word} sent only to <code className="font-mono">{repo.identifier}</code> repositories with pending
        repository join requests
      </span>
    );
  }
  // With exactly one group the whole request can be told: which copy got the item, who asked whom,
  // and which repository they were asked to join.
  return (
    <span>
      {word} sent only to <MaintainerGroupLinks repo={repo} groups={[group]} pageSuffix={pageSuffix} />.{" "}
      <People pubkeys={group.requestingMaintainers} /> sent <People pubkeys={group.recipientMaintainers} /> a
      request to join repositories with <RepositoryMaintainersChip repo={repo} pageSuffix={pageSuffix} />
    </span>
  );
}

interface AttributionProps {
  repo: RepositoryView;
  /** The repositories that the item, or the items of the section, are addressed to. */
  repoCoords: readonly RepoCoordinate[];
  itemLabel: AttributionItem;
  pageSuffix: string;
}

/** Stands over one item, or over a whole section of them when `count` is given. */
export function RepoMismatchBanner({
  repo,
  repoCoords,
  itemLabel,
  pageSuffix,
  count,
  className,
}: AttributionProps & { count?: number; className?: string }) {
  const groups = useAddressedMaintainerGroups(repo, repoCoords);
  // Giving a count only switches the sentence to the plural. The number itself isn't shown.
  return (
    <Alert className={mergeClassNames("border-warning/40 bg-warning-soft", className)}>
      <TriangleAlert className="text-warning" aria-hidden />
      <AlertTitle>
        <SentOnlyToNotice
          repo={repo}
          itemLabel={itemLabel}
          plural={count !== undefined}
          repoCoords={repoCoords}
          groups={groups}
          pageSuffix={pageSuffix}
        />
      </AlertTitle>
      {groups.length > 1 && (
        <AlertDescription>
          <SwitchMaintainerHint repo={repo} groups={groups} pageSuffix={pageSuffix} />
        </AlertDescription>
      )}
    </Alert>
  );
}

/**
 * Leaves time to move the pointer from the mark into the popover.
 */
const CLOSE_DELAY_MS = 150;

/** Opens while pointed at, and stays open after a click. */
function usePinnablePopover() {
  const [open, setOpen] = useState(false);
  // While this is set, leaving with the pointer doesn't close the popover; a second click or
  // dismiss still does.
  const [pinned, setPinned] = useState(false);
  // The timer is kept in a ref because it must survive renders and changing it needs none.
  const closing = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  // Clearing a timer that is unset or has already fired does nothing, so this can be called at any
  // time.
  const keepOpen = useCallback(() => clearTimeout(closing.current), []);
  // Serves as the cleanup on unmount. It relies on keepOpen keeping its identity: with a new
  // function on each render, the cleanup would run every time and cancel a closing that is under
  // way.
  useEffect(() => keepOpen, [keepOpen]);
  return {
    open,
    keepOpen,
    // A closing left from before has to be cancelled, or it would shut the popover just after it
    // was opened again.
    show: () => {
      keepOpen();
      setOpen(true);
    },
    // Clearing first keeps at most one timer running, so the delay counts from the last time the
    // pointer left.
    closeSoon: () => {
      keepOpen();
      if (!pinned) closing.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS);
    },
    // After opening by pointing, pinned is false: the first click sets both states to true and the
    // popover stays, the second sets both to false and it closes.
    togglePin: () => {
      keepOpen();
      setPinned(!pinned);
      setOpen(!pinned);
    },
    // The pin has to go as well, or the popover would stay open after the next time it is merely
    // pointed at.
    dismiss: () => {
      keepOpen();
      setPinned(false);
      setOpen(false);
    },
  };
}

/** The mark on a list row whose item was sent to other copies of the repository. */
export function AttributionCheckPopover({ repo, repoCoords, itemLabel, pageSuffix }: AttributionProps) {
  const groups = useAddressedMaintainerGroups(repo, repoCoords);
  const { open, keepOpen, show, closeSoon, togglePin, dismiss } = usePinnablePopover();
  // Only requests to close are taken from Popover. Opening goes through show and togglePin alone.
  return (
    <Popover open={open} onOpenChange={(isOpen) => !isOpen && dismiss()}>
      <PopoverTrigger
        aria-label={`${ATTRIBUTION_ITEM_LABELS[itemLabel].singular} needs an attribution check`}
        className="touch-target inline-flex size-6 shrink-0 items-center justify-center rounded-md text-warning transition-colors hover:bg-warning-soft active:bg-pressed"
        onPointerEnter={(event) => event.pointerType === "mouse" && show()}
        onPointerLeave={closeSoon}
        onFocus={show}
        onClick={(event) => {
          // Keeps the press from also following a link or reaching a handler around the mark, so
          // that it only toggles the pin.
          event.preventDefault();
          event.stopPropagation();
          togglePin();
        }}
      >
        <TriangleAlert className="size-4" aria-hidden />
      </PopoverTrigger>
      <PopoverContent
        align="end"
        className="w-96 max-w-[calc(100vw-2rem)] space-y-2 text-sm"
        onOpenAutoFocus={(event) => event.preventDefault()}
        onPointerEnter={keepOpen}
        onPointerLeave={closeSoon}
      >
        <p className="flex gap-2">
          <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
          <SentOnlyToNotice
            repo={repo}
            itemLabel={itemLabel}
            repoCoords={repoCoords}
            groups={groups}
            pageSuffix={pageSuffix}
          />
        </p>
        {groups.length > 1 && (
          <p>
            <SwitchMaintainerHint repo={repo} groups={groups} pageSuffix={pageSuffix} />
          </p>
        )}
      </PopoverContent>
    </Popover>
  );
}
