/*
 * Draws one CI run as a row that unfolds into its details. The row takes its name, state, trust
 * and preview from the run and the trust handed in, and holds no state but whether it is open.
 * Parts that depend on the clock are components of their own, so a tick doesn't draw the whole row
 * again. The size variants that start with @ measure the container set by the table around the
 * rows, not the window, and decide which of two places shows the people behind a run.
 */
import { ChevronDown, Clock } from "lucide-react";
import { type MouseEvent, memo, useState } from "react";
import { Link } from "react-router";
import { CoordinatorChip } from "@/ci/coordinators/coordinator-chip";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  type CiRunGroup,
  getRunTiming,
  outcomeOf,
  runDisplayState,
  workflowNameFromPath,
} from "@/events/ci/ci-run-groups";
import { ciStatusLabel, RUN_DISPLAY_STATE_LABELS, type RunDisplayState } from "@/events/ci/ci-status";
import { findNsitePreview } from "@/events/ci/nsite-preview";
import { briefCommitId } from "@/git/objects/commit-ids";
import { UserLink } from "@/identity/people/user-link";
import { formatDuration } from "@/lib/time-text";
import { commitUrl } from "@/links/code-path";
import { EventActionBar } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Name } from "@/ui/name";
import { useNowSeconds, useRelativeTime } from "@/ui/ticking-time";
import { CiStatusIcon } from "./ci-status-icon";
import { NsitePreviewLink } from "./nsite-preview-links";
import { RunDetail } from "./run-detail";
import { runStartedAt } from "./run-filters";
import { RunRefLink } from "./run-ref";

/**
 * The Record type asks for an entry for each display state, so a new state doesn't compile until
 * it has a style here.
 */
const RUN_DISPLAY_STATE_STYLES: Readonly<Record<RunDisplayState, string>> = {
  success: "bg-open-soft text-open",
  failure: "bg-closed-soft text-danger",
  running: "bg-warning-soft text-warning",
  queued: "bg-warning-soft text-warning",
  cancelled: "bg-raised text-muted",
  neutral: "bg-raised text-muted",
  skipped: "bg-raised text-muted",
};

/**
 * The dots pulse a quarter of a second apart. The texts also serve as React keys, so they must
 * differ from each other.
 */
const DOT_DELAYS = ["0ms", "250ms", "500ms"];

function RunStatusIcon({ run }: { run: CiRunGroup }) {
  // Queued is a display state, worked out from the run, and gets dots of its own. The other states
  // go by run.status. The label stands on the outer element, which is why the icon inside is
  // marked as decorative.
  const isQueued = runDisplayState(run) === "queued";
  return (
    <span
      role="img"
      aria-label={isQueued ? "Queued" : ciStatusLabel(run.status)}
      className="flex size-5 shrink-0 items-center justify-center gap-0.5"
    >
      {isQueued ? (
        DOT_DELAYS.map((animationDelay) => (
          <span
            key={animationDelay}
            style={{ animationDelay }}
            className="size-1 rounded-full bg-warning motion-safe:animate-pulse"
          />
        ))
      ) : (
        <CiStatusIcon status={run.status} className="size-5" decorative />
      )}
    </span>
  );
}

/** A press on a row opens it, unless it was meant for something in the row, or marks text. */
function isForRow({ target, currentTarget }: MouseEvent<HTMLElement>): boolean {
  // Links and buttons answer their own presses. Where the browser has no selection object, the
  // last comparison is undefined against false and lets the press through; a selection that spans
  // some text holds it back.
  return (
    target instanceof Element &&
    currentTarget.contains(target) && // what floats above the page reports its presses here as well
    target.closest("a, button") === null &&
    window.getSelection()?.isCollapsed !== false
  );
}

/**
 * The row is memoized and compares these by reference: it rests as long as the table hands over
 * the same run, repo and trust objects.
 */
interface WorkflowRunRowProps {
  run: CiRunGroup;
  /** The maintainer who asked for it. */
  requester: string | undefined;
  repo: RepositoryView;
  basePath: string;
  trust: RunsTrust;
}

/** One of possibly hundreds of runs. */
export const WorkflowRunRow = memo(function WorkflowRunRow({
  run,
  requester,
  repo,
  basePath,
  trust,
}: WorkflowRunRowProps) {
  const { workflowPath, trigger, commitId, pubkey, status } = run;
  const [open, setOpen] = useState(false);
  const name = workflowNameFromPath(workflowPath);
  // The part after the last slash: "ci/build.yml" gives "build.yml". Without a slash lastIndexOf
  // is -1, so the slice starts at 0 and keeps the whole path. A missing path, or one that ends in
  // a slash, falls back to the name.
  const fileName = workflowPath?.slice(workflowPath.lastIndexOf("/") + 1) || name;
  // A run without an outcome event has nothing to act on, so both action bars are left out.
  const event = outcomeOf(run)?.event;
  const state = runDisplayState(run);
  const preview = findNsitePreview([run]);
  const resolution = trust.ofRun(run);
  // While trust is loading, the run counts neither as directed nor as one that names people. The
  // row thus doesn't show a coordinator that it might have to take away a moment later.
  const isLoading = resolution.phase === "loading";
  const isDirected = !isLoading && resolution.classification === "maintainer-directed";
  /** Who is behind a run that no maintainer asked for stands in the row itself, where that is wide enough. */
  const namesPeople = !isLoading && !isDirected;
  // Built once and placed twice: in a column of the row from 70rem on, and in the opened part. The
  // opened part hides it at that width only if the row has the column, so a maintainer's own run
  // still shows its people there.
  const people = (
    <>
      {requester && (
        <span className="flex min-w-0 items-center gap-1.5">
          <span className="shrink-0 text-muted">Requested by</span>
          <UserLink pubkey={requester} avatarSize="xs" />
        </span>
      )}
      <span className="flex min-w-0 items-center gap-1.5">
        <span className="shrink-0 text-muted">Coordinator</span>
        <CoordinatorChip pubkey={pubkey} avatarSize="xs" />
      </span>
    </>
  );
  // The browser may skip the drawing of rows that are off screen. The intrinsic heights, 3.5rem or
  // 6rem on small screens, hold their place until they have been drawn once; after that, auto
  // keeps the height last measured.
  return (
    <div className="[contain-intrinsic-height:auto_3.5rem] max-sm:[contain-intrinsic-height:auto_6rem] [content-visibility:auto]">
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: its last button does the same */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its last button does the same */}
      <div
        onClick={(click) => isForRow(click) && setOpen(!open)}
        className="flex cursor-pointer items-center gap-x-3 gap-y-1 px-4 py-2.5 hover:bg-raised/60 @max-2xl:flex-wrap"
      >
        <span className="@max-[30rem]:hidden">
          <RunStatusIcon run={run} />
        </span>
        <div className="min-w-0 flex-1 @max-2xl:basis-[calc(100%-12rem)]">
          <div className="flex min-w-0 flex-wrap items-center gap-x-2">
            <span title={workflowPath} className="truncate font-medium">
              {name}
            </span>
            <CiTrustBadge resolution={resolution} visibility="exceptions-only" />
          </div>
          <div className="flex min-w-0 flex-wrap items-center gap-x-1.5 text-xs text-muted">
            <Name>{fileName}</Name>
            {trigger && <Name>{`· ${trigger}`}</Name>}
            {namesPeople && !requester && (
              <span className="flex min-w-0 items-center gap-1 @[70rem]:hidden">
                · via <CoordinatorChip pubkey={pubkey} avatarSize="xs" />
              </span>
            )}
            {commitId && (
              <span>
                ·{" "}
                <Link
                  to={`${commitUrl(basePath, commitId)}#checks`}
                  aria-label={`Checks of commit ${briefCommitId(commitId)}`}
                  className="touch-target font-mono text-accent hover:underline"
                >
                  {briefCommitId(commitId)}
                </Link>
              </span>
            )}
            {preview && <NsitePreviewLink preview={preview}>nsite preview</NsitePreviewLink>}
          </div>
        </div>
        {namesPeople && (
          <div className="hidden w-52 min-w-0 shrink-0 flex-col text-xs @[70rem]:flex">{people}</div>
        )}
        <span className="flex min-w-0 shrink-0 justify-end @2xl:w-36 @max-2xl:order-2 @max-2xl:-my-1 @max-2xl:ml-auto">
          <RunRefLink run={run} basePath={basePath} repoRelays={repo.relays} />
        </span>
        <RunTimes run={run} />
        <span className="flex shrink-0 @2xl:w-20">
          <Badge className={RUN_DISPLAY_STATE_STYLES[state]}>{RUN_DISPLAY_STATE_LABELS[state]}</Badge>
        </span>
        {event && <EventActionBar event={event} className="hidden @5xl:flex" />}
        <Button
          variant="ghost"
          size="icon"
          aria-expanded={open}
          aria-label={open ? "Collapse workflow run" : "Expand workflow run"}
          onClick={() => setOpen(!open)}
          className="text-muted @max-2xl:ml-auto"
        >
          <ChevronDown
            className={mergeClassNames("transition-transform", open && "rotate-180")}
            aria-hidden
          />
        </Button>
      </div>
      {open && (
        <div className="space-y-3 border-t bg-page px-4 py-3">
          <div className="flex flex-wrap items-center gap-x-5 gap-y-1 text-xs">
            <span className={mergeClassNames("contents", namesPeople && "@[70rem]:hidden")}>{people}</span>
            <span className="flex items-center gap-2 text-muted">
              Trust context <CiTrustBadge resolution={resolution} />
            </span>
            {event && <EventActionBar event={event} className="ml-auto @5xl:hidden" />}
          </div>
          <OpenRun run={run} isPending={status === "pending"} trust={trust} />
        </div>
      )}
    </div>
  );
});

/** Runs under way count their seconds in a part of their own, so that the rest of the row rests. */
function OpenRun({
  isPending,
  ...detail
}: { isPending: boolean } & Omit<Parameters<typeof RunDetail>[0], "nowSeconds">) {
  // A run that isn't pending passes false, as its details need no running clock.
  return <RunDetail {...detail} nowSeconds={useNowSeconds(isPending)} />;
}

/**
 * A component of its own for the same reason as OpenRun: the seconds of a pending run redraw these
 * two texts and leave the row alone.
 */
function RunTimes({ run }: { run: CiRunGroup }) {
  const startedAt = runStartedAt(run);
  const isPending = run.status === "pending";
  const nowSeconds = useNowSeconds(isPending);
  const started = useRelativeTime(startedAt);
  // A completed run ends at its recorded time and a pending one at the present second. A run that
  // is neither pending nor has a recorded end gets no duration. Started at 1000 and still pending
  // at 1065, it is shown with the duration of 65 seconds.
  const end = getRunTiming(run).completedAt ?? (isPending ? nowSeconds : undefined);
  const duration = end === undefined ? undefined : formatDuration(end - startedAt);
  return (
    <span className="flex shrink-0 flex-col text-xs text-muted tabular-nums @2xl:w-36 @max-2xl:order-1 @max-2xl:flex-row @max-2xl:gap-2">
      <span className="flex items-center gap-1">
        <Clock className="size-3 shrink-0" aria-hidden />
        {started}
      </span>
      {duration && <span className="@2xl:pl-4">{duration}</span>}
    </span>
  );
}
