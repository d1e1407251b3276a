/*
 * Draws the one-line bar that says whose commits a git page shows and how the servers stand to the
 * signed state, with a popover to choose another source. The facts come from the page's pool
 * state, the verified refs handed in and the repo state from context; they are boiled down to a
 * few booleans and counts, which `stateStanding` turns into a text by a fixed order of precedence.
 * A choice is passed up to the parent and not kept here: local state covers just what is open.
 * While the Nostr state is shown and present, a second button opens its event as JSON.
 */
import { Braces, ChevronDown } from "lucide-react";
import { useState } from "react";
import { type CloneUrlState, hasFailed } from "@/git/pool/clone-url-tracker";
import { useRepoState } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { JsonDialog } from "@/ui/json-dialog";
import { useMobilePopoverPlacement } from "@/ui/mobile-layout";
import { isManualSource, sourceLabel } from "../explorer-source";
import { ExplorerSourceChooser, type SourceChoice } from "../servers/explorer-source-chooser";
import { AheadIcon, NostrIcon, ServerIcon } from "../servers/server-icons";
import { type StateStandingInput, stateStanding } from "./state-standing";
import type { VerifiedRefs } from "./use-ref-verification";

/**
 * Holding refs is not enough: a server that counts as failed has not answered, even with
 * `infoRefs` set. One such server is enough to keep "all git servers in sync" from showing.
 */
function hasAnswered(server: CloneUrlState): boolean {
  return server.infoRefs !== undefined && !hasFailed(server);
}

/** The line that tells whose commits are shown and how the servers stand to the signed state; opens the choice. */
export function StateStatusPopover({
  page,
  verified: { effectiveSource, mismatchCount, refs },
  currentRef,
  onSelectSource,
  onRefRevertToDefault,
}: SourceChoice & { verified: Pick<VerifiedRefs, "effectiveSource" | "mismatchCount" | "refs"> }) {
  // `repoState` has three cases: undefined counts as loading, null as no state once the reading is
  // over, and an object carries the event for the JSON dialog.
  const { repoState, stateReading } = useRepoState();
  const [open, setOpen] = useState(false);
  // Separate from `open`, since the dialog sits outside the popover and neither closes the other.
  const [showsEvent, setShowsEvent] = useState(false);
  const { triggerRef, popoverStyle, avoidCollisions } = useMobilePopoverPlacement({
    open,
    margin: 8,
    scrollIntoViewOnMobile: false,
  });

  const showsNostr = effectiveSource === "nostr";
  // Goes by what was selected, while `showsNostr` goes by what is in effect.
  const isManual = isManualSource(page.selectedSource);
  // Either sign of loading holds `allAnswered` back, so the servers are not called in sync before
  // there is a state to hold them against.
  const isLoading = repoState === undefined || stateReading === "loading";
  // Has to agree with `stateStanding`, which sets its own flag for the text. There, too, a choice
  // by hand comes first: with a server chosen and 3 mismatches, the bar has no warning tint and
  // the text is "manual".
  const needsAttention = !isManual && (mismatchCount > 0 || page.stateBehindGit);

  return (
    <div
      className={mergeClassNames("flex items-center gap-1 rounded-md", needsAttention && "bg-warning-soft")}
    >
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverTrigger
          ref={triggerRef}
          className="flex h-8 min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-left text-xs hover:bg-raised max-md:h-11"
        >
          {showsNostr ? (
            <NostrIcon
              aria-hidden
              className={mergeClassNames("size-4 shrink-0", isLoading ? "text-muted" : "text-accent")}
            />
          ) : (
            <ServerIcon
              aria-hidden
              className={mergeClassNames(
                "size-4 shrink-0",
                needsAttention ? "text-warning" : isManual ? "text-info" : "text-muted",
              )}
            />
          )}
          <span className="shrink-0 text-muted">Source</span>
          <span className="min-w-0 truncate font-medium">
            {sourceLabel(page.selectedSource, effectiveSource)}
          </span>
          <ChevronDown
            aria-hidden
            className={mergeClassNames(
              "size-3.5 shrink-0 text-muted transition-transform",
              open && "rotate-180",
            )}
          />
          <Standing
            showsNostr={showsNostr}
            isManual={isManual}
            hasNoState={stateReading !== "loading" && repoState === null}
            allAnswered={!isLoading && [...page.poolState.urls.values()].every(hasAnswered)}
            someAhead={refs.some(({ status }) => status === "state-behind")}
            stateBehindGit={page.stateBehindGit}
            mismatchCount={mismatchCount}
          />
        </PopoverTrigger>
        <PopoverContent
          align="start"
          sideOffset={6}
          avoidCollisions={avoidCollisions}
          style={popoverStyle}
          className="w-120"
        >
          <ExplorerSourceChooser
            page={page}
            currentRef={currentRef}
            onSelectSource={(source) => {
              // The popover is controlled by `open`, so a choice has to close it explicitly.
              onSelectSource(source);
              setOpen(false);
            }}
            onRefRevertToDefault={
              onRefRevertToDefault &&
              ((source) => {
                onRefRevertToDefault(source);
                setOpen(false);
              })
            }
          />
        </PopoverContent>
      </Popover>
      {showsNostr && repoState && (
        <>
          <Button
            variant="ghost"
            size="sm"
            title="View raw Nostr state event"
            aria-label="View raw Nostr state event"
            onClick={() => setShowsEvent(true)}
            className="text-muted"
          >
            <Braces aria-hidden />
          </Button>
          <JsonDialog
            title="Nostr state event JSON"
            value={repoState.event}
            open={showsEvent}
            onOpenChange={setShowsEvent}
          />
        </>
      )}
    </div>
  );
}

/**
 * Draws nothing when no answer applies, for instance while some server has yet to answer. With
 * `stateBehindGit` and `showsNostr` true and 2 mismatches, it says "git servers ahead of nostr":
 * that case is checked first, so the mismatches go unmentioned.
 */
function Standing(input: StateStandingInput) {
  const standing = stateStanding(input);
  if (!standing) return null;
  const { text, explanation, needsAttention } = standing;
  const line = (
    <span
      className={mergeClassNames(
        "ml-auto flex shrink-0 items-center gap-1",
        needsAttention ? "text-warning" : "text-muted",
      )}
    >
      {needsAttention && <AheadIcon aria-hidden className="size-3.5" />}
      {text}
    </span>
  );
  // "manual" and "all git servers in sync" come without an explanation and are drawn bare. For the
  // others, `asChild` makes the span itself the tooltip's trigger; a button of its own would be
  // nested in the popover's button, which HTML forbids.
  if (!explanation) return line;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{line}</TooltipTrigger>
      <TooltipContent>{explanation}</TooltipContent>
    </Tooltip>
  );
}
