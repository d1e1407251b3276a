/*
 * Draws the checks of a commit or pull request as a card: a header with the verdict, the runs of
 * the current commit, and the older ones folded away below. ChecksCard decides which rows start
 * open; CheckRunRows orders, keys and draws them bit by bit; CheckRunRow remembers what the reader
 * chose and shows one run's state, links and detail. The trust goes down through all three, and
 * its absence switches the rows' trust badges off and the check for a maintainer's request on.
 */
import { ChevronRight } from "lucide-react";
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react";
import { CoordinatorChip } from "@/ci/coordinators/coordinator-chip";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import { NO_REQUESTS } from "@/ci/trust/maintainer-requests";
import { maintainerRequestBehind } from "@/ci/trust/run-request";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { RepositoryView } from "@/events/authority/repository-view";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import { summarizeJobStatuses } from "@/events/ci/ci-status";
import { findNsitePreview } from "@/events/ci/nsite-preview";
import { briefCommitId } from "@/git/objects/commit-ids";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { ListPart } from "@/ui/list-part";
import { Name } from "@/ui/name";
import { useNowSeconds } from "@/ui/ticking-time";
import { useGrowingCount } from "@/ui/use-growing-count";
import { useLastKnown } from "@/ui/use-last-known";
import type { CiChecks } from "./ci-checks";
import { CiStatusIcon } from "./ci-status-icon";
import { type CiVerdict, splitByOrigin } from "./ci-verdict";
import { NsitePreviewLink } from "./nsite-preview-links";
import { RunAttributionCheck } from "./run-attribution-check";
import { RunDetail } from "./run-detail";
import { RunRefBadge } from "./run-ref";
import { runRowKeys } from "./run-row-keys";
import { HAS_FAILED, pendingRunTimingText, runStatusTimingText } from "./run-timing-text";
import { useCiRequestEvent } from "./use-ci-request-event";

/** Undefined for a private repository: nobody outside is asked who signed its runs. */
type Trust = RunsTrust | undefined;

/** The runs of a commit or pull request. */
export function ChecksCard({
  checks: { currentRuns, olderRuns },
  verdict,
  trust,
  notice,
  expandOnArrival = false,
}: {
  checks: CiChecks;
  /** What the current runs say together. */
  verdict: CiVerdict | undefined;
  trust: Trust;
  /** About the current runs. */
  notice?: ReactNode;
  /** Whoever came for the checks finds them open. */
  expandOnArrival?: boolean;
}) {
  const card = useRef<HTMLElement>(null);
  // Depends on the flag alone, so runs that arrive later don't pull a reader back to the top of
  // the card.
  useEffect(() => {
    if (expandOnArrival) card.current?.scrollIntoView({ block: "start" });
  }, [expandOnArrival]);
  // Membership goes by object identity: the verdict has to be made from the very run objects in
  // currentRuns, or has() misses them and they count. Without a verdict the set is empty and all
  // runs count.
  const others = useMemo(() => new Set(verdict?.others), [verdict]);
  // Two names suffice to tell one from several. One failed run that counts beside three that don't
  // is still the only one; with a second that counts, anotherRun is set and onlyFailure is
  // undefined.
  const [onlyRun, anotherRun] = currentRuns.filter((run) => !others.has(run));
  const onlyFailure =
    anotherRun === undefined && onlyRun && HAS_FAILED.has(onlyRun.status) ? onlyRun.key : undefined;
  // Whoever reads it can go on when others join, as after a retry.
  const openedAlone = useLastKnown(onlyFailure, onlyFailure === undefined, []);
  // A run that isn't counted stays closed even when the reader came for the checks.
  const opensByItself = (run: CiRunGroup) => !others.has(run) && (expandOnArrival || run.key === openedAlone);
  // The id is where the "#checks" links of commit marks lead. Without a verdict the header is the
  // bare title, and the notice is left out while there are no current runs. Older rows get no
  // opensByItself, so they start closed.
  return (
    <section
      ref={card}
      id="checks"
      aria-label="Checks"
      className="scroll-mt-20 overflow-clip rounded-lg border bg-surface"
    >
      <header className="flex flex-wrap items-center gap-x-2 gap-y-1 border-b bg-raised/50 px-4 py-2.5">
        {verdict && <CiStatusIcon status={verdict.status} decorative />}
        <h2 className="font-semibold">Checks</h2>
        {verdict && <span className="text-sm text-muted">{verdict.summary}</span>}
        {verdict && verdict.others.length > 0 && (
          <span className="text-sm text-muted">· Not counted: {summarizeJobStatuses(verdict.others)}</span>
        )}
        {verdict?.trust && <CiTrustBadge resolution={verdict.trust} visibility="exceptions-only" />}
      </header>
      {currentRuns.length === 0 && (
        <p className="px-4 py-3 text-sm text-muted">No checks for the latest commit yet.</p>
      )}
      {currentRuns.length > 0 && notice}
      <ul className="divide-y">
        <CheckRunRows runs={currentRuns} trust={trust} opensByItself={opensByItself} />
      </ul>
      {olderRuns.length > 0 && (
        <Collapsible className="border-t">
          <CollapsibleTrigger className="group flex w-full items-center gap-2 px-4 py-2 text-left text-sm text-muted hover:bg-raised focus-visible:-outline-offset-2 max-md:min-h-11">
            <ChevronRight
              className="size-4 transition-transform group-data-[state=open]:rotate-90"
              aria-hidden
            />
            Checks for previous commits ({olderRuns.length})
          </CollapsibleTrigger>
          <CollapsibleContent>
            <ul className="divide-y border-t bg-page">
              <CheckRunRows runs={olderRuns} trust={trust} />
            </ul>
          </CollapsibleContent>
        </Collapsible>
      )}
    </section>
  );
}

/**
 * A closed row on a wide screen: the trigger's min-h-9 is 36px and py-1 adds 4px above and below,
 * 44 in all. Keep it in step with those classes.
 */
const ROW_HEIGHT = 44;
/**
 * The first count also bounds what is wanted below, so the rows at positions 0 to 11 are marked as
 * wanted.
 */
const ROWS = { first: 12, step: 30 };

/** The project's own first, and only what people come near: strangers may publish thousands. */
function CheckRunRows({
  runs,
  trust,
  opensByItself,
}: {
  runs: readonly CiRunGroup[];
  trust: Trust;
  /** Without it, none does. */
  opensByItself?: (run: CiRunGroup) => boolean;
}) {
  // With 5 own runs and 2000 others, positions 0 to 4 are the project's. The order depends on
  // trust, so a row can move when more becomes known about a signer.
  const shown = useMemo(() => {
    const { own, others } = splitByOrigin(runs, trust);
    return [...own, ...others];
  }, [runs, trust]);
  // Keys are looked up by position, so they must come from the same ordered array as the rows.
  const keys = useMemo(() => runRowKeys(shown), [shown]);
  const drawn = useGrowingCount(shown.length, null, ROWS);
  // The row is given as a function, so a CheckRunRow and its hooks exist only once ListPart calls
  // it.
  return shown.slice(0, drawn).map((run, position) => (
    <ListPart
      key={keys[position]}
      as="li"
      wanted={position < ROWS.first}
      text={run.workflowPath ?? "(workflow)"}
      height={ROW_HEIGHT}
      rowHeight={ROW_HEIGHT}
      className="px-4"
    >
      {() => <CheckRunRow run={run} trust={trust} opensByItself={opensByItself?.(run) ?? false} />}
    </ListPart>
  ));
}

function CheckRunRow({
  run,
  trust,
  opensByItself,
}: {
  run: CiRunGroup;
  trust: Trust;
  opensByItself: boolean;
}) {
  const { repo } = useRepoContext();
  const { workflowPath, trigger, branchRef, commitId, pendingRun, status, pubkey } = run;
  // Undefined until the reader presses the row; from then on the choice wins over opensByItself.
  // It takes ?? for that: a lone failure that was closed gives false, and || would open it again.
  const [chosen, setOpen] = useState<boolean>();
  const open = chosen ?? opensByItself;
  const nowSeconds = useNowSeconds(status === "pending");
  const event = outcomeOf(run)?.event;
  const preview = findNsitePreview([run]);
  const resolution = trust?.ofRun(run);
  // Links and actions stand beside the trigger, not in it, as a button can't hold other controls.
  return (
    <Collapsible asChild open={open} onOpenChange={setOpen}>
      <li className="@container">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-0.5 py-1 pr-2 hover:bg-raised/60">
          <CollapsibleTrigger className="group flex min-h-9 min-w-0 flex-1 basis-64 items-center gap-2 rounded-sm pl-4 text-left focus-visible:-outline-offset-2 max-md:min-h-11">
            <ChevronRight
              className="size-4 shrink-0 text-muted transition-transform group-data-[state=open]:rotate-90"
              aria-hidden
            />
            <CiStatusIcon status={status} />
            <Name className="font-mono text-xs">{workflowPath || "(workflow)"}</Name>
            {trigger && <Name className="max-w-1/2 text-xs text-muted">{trigger}</Name>}
            {!trust && <MaintainerRequestedBadge run={run} repo={repo} />}
            <span className="hidden min-w-0 items-center gap-2 @5xl:flex">
              <RunRefBadge triggerRef={branchRef} />
              {commitId && <span className="font-mono text-xs text-muted">{briefCommitId(commitId)}</span>}
            </span>
          </CollapsibleTrigger>
          <span className="flex min-w-0 items-center gap-x-3 text-xs @max-2xl:w-full @max-2xl:pl-10">
            {resolution && <CiTrustBadge resolution={resolution} visibility="exceptions-only" />}
            {preview && <NsitePreviewLink preview={preview}>nsite preview</NsitePreviewLink>}
            <span className="truncate text-muted tabular-nums">
              {pendingRun ? pendingRunTimingText(pendingRun, nowSeconds) : runStatusTimingText(run)}
            </span>
            <CoordinatorChip pubkey={pubkey} avatarSize="xs" nameClassName="max-w-32 @max-3xl:sr-only" />
            {event && <EventActionBar event={event} className="@max-2xl:ml-auto" />}
            <RunAttributionCheck run={run} repo={repo} />
          </span>
        </div>
        <CollapsibleContent className="border-t bg-page px-4 py-3">
          {resolution && (
            <p className="mb-3 flex items-center gap-2 text-xs text-muted">
              Trust context <CiTrustBadge resolution={resolution} />
            </p>
          )}
          <RunDetail run={run} nowSeconds={nowSeconds} trust={trust} />
        </CollapsibleContent>
      </li>
    </Collapsible>
  );
}

/** Shown only with the maintainer's own signature: a run names its request itself. */
function MaintainerRequestedBadge({ run, repo }: { run: CiRunGroup; repo: RepositoryView }) {
  const named = useCiRequestEvent(run)?.event;
  // At most the one event that the run names is offered; maintainerRequestBehind decides whether
  // it is a maintainer's request, and without its yes no badge shows.
  const requests = named ? new Map([[named.id, named]]) : NO_REQUESTS;
  if (!maintainerRequestBehind(run, repo, { requests, serviceControls: [] })) return null;
  return (
    <Badge variant="secondary">
      <span className="@max-3xl:hidden">Maintainer requested</span>
      <span className="@3xl:hidden">Requested</span>
    </Badge>
  );
}
