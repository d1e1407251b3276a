/*
 * Lets people choose where a page reads its code from: the default, the signed Nostr state or a
 * single server. The trigger opens the chooser in a popover, and the chooser combines the page's
 * pool state with the repository's published state into rows. A pick goes to the caller as
 * "default", "nostr" or a clone URL, through one of two callbacks depending on whether that source
 * has the shown ref. The selection itself belongs to the page; only the popover's open flag is
 * kept here.
 */
import { ChevronDown } from "lucide-react";
import { type ReactNode, useState } from "react";
import { hasFailed } from "@/git/pool/clone-url-tracker";
import type { ExplorerSource } from "@/git/pool/pool-state";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { formatRelativeTime } from "@/lib/time-text";
import { urlHostname } from "@/lib/url-text";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useMobilePopoverPlacement } from "@/ui/mobile-layout";
import { GraspIcon } from "@/ui/pictures/grasp-icon";
import { isManualSource, sourceLabel } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import { previousStateEvent } from "../refs/ref-verification";
import { AheadIcon, NostrIcon, ServerIcon } from "./server-icons";
import { type ShownRef, serverHasShownRef } from "./server-refs";
import { ServerSourceRow } from "./server-source-row";
import { LACKS_REF } from "./source-notes";
import { useGitAheadDistance } from "./use-git-ahead-distance";

/** The retries of all servers of a page, by hand only. */
export function ServerRetryControls({ pool, poolState }: Pick<GitPage, "pool" | "poolState">) {
  // One failed server is enough to offer a retry, even when the others work.
  const failed = [...poolState.urls.values()].some(hasFailed);
  const recovery = useReadRecovery(pool, {
    subject: "servers",
    failed,
    busy: poolState.loading || poolState.pulling,
    reload: () => {},
  });
  // Tested only after the hook has run, because React needs the same hooks in the same order on
  // each render. Without a pool there is nothing to retry with, so nothing is shown.
  return pool && failed ? <RetryControls recovery={recovery} /> : null;
}

/**
 * A row for a source that isn't a single server. It is a real button with `aria-pressed`, so the
 * selection is conveyed by more than colour.
 */
function SignedRow({
  title,
  text,
  label,
  isSelected,
  tone,
  onSelect,
}: {
  title: string;
  text: string;
  label: string;
  isSelected: boolean;
  /**
   * Colours the icon. When the row is selected, only "warning" changes the frame as well; "muted"
   * and "accent" both get the accent frame.
   */
  tone: "muted" | "warning" | "accent";
  onSelect: () => void;
}) {
  const tones = { muted: "text-muted", warning: "text-warning", accent: "text-accent" };
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={mergeClassNames(
        "flex w-full items-start gap-2 rounded-md border border-transparent px-2 py-1.5 text-left hover:bg-raised max-md:min-h-11",
        isSelected &&
          (tone === "warning" ? "border-warning bg-warning-soft" : "border-accent bg-accent-soft"),
      )}
    >
      <NostrIcon aria-hidden className={`mt-0.5 size-4 shrink-0 ${tones[tone]}`} />
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{title}</span>
        <span className="block text-xs text-muted">{text}</span>
      </span>
      <span className="shrink-0 text-xs leading-5 text-muted">{label}</span>
    </button>
  );
}

function ServerGroup({ heading, children }: { heading: ReactNode; children: ReactNode }) {
  return (
    <section className="border-t pt-2 first:border-t-0">
      <h3 className="flex items-center gap-1.5 px-2 pb-1 text-xs font-medium text-muted">{heading}</h3>
      {children}
    </section>
  );
}

export interface SourceChoice {
  page: GitPage;
  /** The ref that the page shows, if it shows one. */
  currentRef?: ShownRef | undefined;
  /**
   * Called when the source has the shown ref, or isn't known to lack it.
   */
  onSelectSource: (source: ExplorerSource) => void;
  /** For a source that lacks the shown ref: shows the default branch from it. */
  onRefRevertToDefault?: ((source: ExplorerSource) => void) | undefined;
}

/** The choice of what to explore when the servers and the signed state disagree. */
export function ExplorerSourceChooser({
  page,
  currentRef,
  onSelectSource,
  onRefRevertToDefault,
}: SourceChoice) {
  const { pool, poolState, selectedSource, stateBehindGit } = page;
  const { cloneUrls, repo } = useRepoContext();
  const { repoState, stateReading, relayStateMap } = useRepoState();
  const { graspCloneUrls, additionalGitServerUrls } = repo;

  // `repoState` has three meanings: undefined is not known yet, null is none found, and an object
  // is the published state. A state already at hand still counts as loading until the reading
  // ends.
  const isLoading = repoState === undefined || stateReading === "loading";
  // Set only while the default branch on a server is ahead of the signed state. The default row
  // then names that server's host instead of "nostr".
  const aheadUrl = stateBehindGit ? poolState.authoritativeHead?.sourceUrl : undefined;
  const stateCreatedAt = repoState?.event.created_at;
  // The default branch is left out on purpose: reverting to it would change nothing, so while it
  // is shown each pick is a plain change of source.
  const showsOtherRef = currentRef !== undefined && !currentRef.isDefault;
  // True, false or unknown. With "refs/heads/dev" shown and only "refs/heads/main" signed it is
  // false; while the state is loading, or when there is none, it is undefined.
  const currentRefIsSigned = !showsOtherRef
    ? true
    : repoState && stateReading !== "loading"
      ? repoState.refs.some(({ name }) => name === currentRef.fullName)
      : undefined;
  // Compares with false so that an unknown answer is not presented as a missing ref.
  const isUnsigned = showsOtherRef && currentRefIsSigned === false;

  // A caller that passes a `currentRef` other than the default branch should pass
  // `onRefRevertToDefault` too, since without it picking a source that lacks the ref does nothing.
  const choose = (source: ExplorerSource, lacksRef: boolean) =>
    lacksRef ? onRefRevertToDefault?.(source) : onSelectSource(source);
  // The order matters: loading has to come first, because after it `repoState` can only be null or
  // a state. For null, "unread" separates relays that didn't answer from a repository without a
  // published state. The date is read last, when a state is certain to exist.
  const stateText = isLoading
    ? "Checking relays…"
    : repoState === null
      ? stateReading === "unread"
        ? "None of the repository's relays answered"
        : "No Nostr state published"
      : isUnsigned
        ? LACKS_REF
        : `State published ${formatRelativeTime(repoState.event.created_at, { addSuffix: true })}`;
  // Undefined once a state exists, which leaves the label to each row's own fallback.
  const stateLabel = isLoading ? "loading" : repoState === null ? "no state" : undefined;
  // May be without a value, in which case the default row says that the branch is ahead without
  // saying how far.
  const distance = useGitAheadDistance(page);

  const previousState = repoState ? previousStateEvent(relayStateMap, repoState) : undefined;
  // Builds the rows of both server groups, in the order of the URLs given. A URL without a pool
  // state still gets a row. `serverHasShownRef` is compared with false, so a server whose refs are
  // unknown can be picked without reverting to the default branch.
  const rows = (urls: readonly string[], isGrasp: boolean) =>
    urls.map((url) => {
      const state = poolState.urls.get(url);
      return (
        <ServerSourceRow
          key={url}
          url={url}
          state={state}
          isGrasp={isGrasp}
          isSelected={selectedSource === url}
          hasState={stateReading !== "loading" && Boolean(repoState)}
          stateCreatedAt={stateCreatedAt}
          provenRefs={poolState}
          previousState={previousState}
          currentRef={currentRef}
          currentRefIsSigned={currentRef && currentRefIsSigned}
          pool={pool}
          onSelect={() => choose(url, showsOtherRef && serverHasShownRef(state, currentRef) === false)}
        />
      );
    });
  // Both groups filter `cloneUrls`, which keeps its order; a clone URL that is in neither list
  // gets no row.
  const graspUrls = cloneUrls.filter((url) => graspCloneUrls.includes(url));
  const otherUrls = cloneUrls.filter((url) => additionalGitServerUrls.includes(url));

  // The separate "nostr" row appears only when the default means something else, that is, when git
  // is ahead or there is no signed state. Otherwise the first row already stands for the signed
  // state, and so it reverts to the default branch when the shown ref is unsigned. With git ahead,
  // the default row skips that revert and only the "nostr" row applies it.
  return (
    <div className="flex flex-col gap-2">
      <ServerRetryControls pool={pool} poolState={poolState} />
      <div>
        <h2 className="font-medium">Explorer source</h2>
        <p className="text-xs text-muted">
          Choose which server to explore when git and Nostr are out of sync
        </p>
      </div>
      <div className="-mx-2 flex max-h-[min(55dvh,34rem)] flex-col gap-2 overflow-y-auto px-2">
        <div>
          <SignedRow
            title={aheadUrl ? `default (${urlHostname(aheadUrl)})` : "nostr"}
            text={
              stateBehindGit
                ? distance
                  ? `because default branch is ${distance} ahead of nostr`
                  : "default branch is ahead of nostr state"
                : repoState === null
                  ? "Git server (no nostr state)"
                  : stateText
            }
            label={stateLabel ?? (stateBehindGit ? "git ahead" : "authority")}
            tone={stateBehindGit ? "warning" : isLoading || repoState === null ? "muted" : "accent"}
            isSelected={selectedSource === "default"}
            onSelect={() => choose("default", isUnsigned && !stateBehindGit && repoState !== null)}
          />
          {(stateBehindGit || repoState === null) && (
            <SignedRow
              title="nostr"
              text={stateText}
              label={stateLabel ?? "Nostr state"}
              tone={isLoading || repoState === null ? "muted" : "accent"}
              isSelected={selectedSource === "nostr"}
              onSelect={() => choose("nostr", isUnsigned)}
            />
          )}
        </div>
        {graspUrls.length > 0 && (
          <ServerGroup
            heading={
              <>
                <GraspIcon className="size-3.5" /> Grasp Servers
              </>
            }
          >
            {rows(graspUrls, true)}
          </ServerGroup>
        )}
        {otherUrls.length > 0 && (
          <ServerGroup heading={graspUrls.length > 0 ? "Other Git Servers" : "Git Servers"}>
            {rows(otherUrls, false)}
          </ServerGroup>
        )}
      </div>
    </div>
  );
}

/** The button that tells the source of a list of refs, and opens the choice. */
export function ExplorerSourceTrigger({ page, effectiveSource }: { page: GitPage; effectiveSource: string }) {
  // Held here rather than left to the popover, because picking a source has to close it and the
  // chevron and placement depend on it.
  const [open, setOpen] = useState(false);
  const { triggerRef, popoverStyle, avoidCollisions } = useMobilePopoverPlacement({
    open,
    align: "end",
    margin: 8,
  });
  const { repoState, stateReading } = useRepoState();
  const isManual = isManualSource(page.selectedSource);
  // A source picked by hand silences the warning colours, even if the signed state is still
  // behind.
  const isAhead = page.stateBehindGit && !isManual;
  const isLoading = repoState === undefined || stateReading === "loading";
  // The icon follows the effective source, not the selected one. For a server its colour tells
  // why: warning when git is ahead, info when picked by hand, muted otherwise. The chooser gets no
  // `currentRef` here, so each pick goes straight to `onSelectSource`.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          ref={triggerRef}
          variant="outline"
          className={mergeClassNames("min-w-0 shrink", isAhead && "border-warning bg-warning-soft")}
        >
          {effectiveSource === "nostr" ? (
            <NostrIcon aria-hidden className={isLoading ? "text-muted" : "text-accent"} />
          ) : (
            <ServerIcon
              aria-hidden
              className={isAhead ? "text-warning" : isManual ? "text-info" : "text-muted"}
            />
          )}
          <span className="text-muted max-sm:hidden">Source</span>
          <span className="truncate">{sourceLabel(page.selectedSource, effectiveSource)}</span>
          {isAhead && <AheadIcon aria-hidden className="text-warning" />}
          <ChevronDown
            aria-hidden
            className={mergeClassNames("transition-transform", open && "rotate-180")}
          />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        sideOffset={6}
        avoidCollisions={avoidCollisions}
        style={popoverStyle}
        className="w-120"
      >
        <ExplorerSourceChooser
          page={page}
          onSelectSource={(source) => {
            // The buttons in the chooser don't close the popover by themselves, so it is closed
            // after the page has been told.
            page.onSourceChange(source);
            setOpen(false);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}
