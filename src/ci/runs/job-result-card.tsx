/*
 * Shows the result of one job as a card: status, executor and duration on top, then the allocating
 * coordinator and runner labels, artifacts, public outputs and, on demand, the log. Nearly
 * everything comes from the job's result; the trust in its signer is worked out by the parent and
 * passed in. The sole state is whether the log is open. Addresses in the result go through
 * `parseSafeHttpUrl` before they become links here.
 */
import { ChevronDown, ExternalLink } from "lucide-react";
import { useState } from "react";
import { CoordinatorChip } from "@/ci/coordinators/coordinator-chip";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import type { CiTrustResolution } from "@/ci/trust/trust-classification";
import type { CiRunJob } from "@/events/ci/ci-run-groups";
import type { CiJobResult } from "@/events/ci/workflow-records";
import { relaysToName } from "@/events/relay-hints";
import { UserLink } from "@/identity/people/user-link";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { parseSafeHttpUrl } from "@/lib/safe-url";
import { formatDuration } from "@/lib/time-text";
import { buildUserPath } from "@/links/person-identifier";
import { EventActionBar } from "@/repo/event-action-bar";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { nameText } from "@/ui/name";
import { CiStatusIcon } from "./ci-status-icon";
import { JobArtifacts } from "./job-artifacts";
import { JobLogViewer } from "./job-log-viewer";

const MOST_RELAY_HINTS = 3;

/** The page of whoever ran the job, with relays that know of them. */
function executorPath({ event, allocationRef }: CiJobResult): string {
  // Joins the relays named for the event with the one in the job's allocation, if it has any.
  const relays = uniqueWebSocketRelayUrls([...relaysToName(event), allocationRef?.relay ?? ""]);
  // Pairs instead of an object, since an object could hold the name `relay` just once. Five relays
  // give three `relay` parameters, each encoded for use in an address.
  const hints = new URLSearchParams(relays.slice(0, MOST_RELAY_HINTS).map((relay) => ["relay", relay]));
  const path = `/provider${buildUserPath(event.pubkey)}`;
  return relays.length > 0 ? `${path}?${hints}` : path;
}

/** What became of one job: its log, and what it left behind. */
export function JobResultCard({
  job: { jobId, result },
  trustResolution,
}: {
  job: CiRunJob;
  trustResolution: CiTrustResolution | undefined;
}) {
  const { event, status, name, exitCode, logUrl, runsOn, allocationRef, artifacts, log } = result;
  // The viewer is mounted only while this is true, so a page with many jobs doesn't load their
  // full logs until somebody opens them. Hiding the log unmounts the viewer, and its state goes
  // with it.
  const [showsLog, setShowsLog] = useState(false);
  // A log of nothing but white space counts as none and gets no button. The link to the full log
  // doesn't depend on this and may still appear.
  const hasLog = log.trim() !== "";
  // Null both for a missing link and for one that was refused; either way the button is left out.
  // The viewer below gets the raw `logUrl` instead.
  const logLink = logUrl ? parseSafeHttpUrl(logUrl) : null;
  const duration = formatDuration(result.duration);
  // Undefined when the result refers to no allocation, and then "allocated by" disappears as well.
  const allocator = allocationRef?.coordinatorPubkey;
  // Whoever signed the result counts as its executor. This piece is placed twice, in the header
  // for wide cards and in the row below for narrow ones, and CSS hides one of them. Both are
  // mounted, so anything added here runs twice.
  const executor = (
    <>
      <span className="shrink-0 text-muted">Executed by</span>
      <UserLink pubkey={event.pubkey} avatarSize="xs" profilePath={executorPath(result)} />
      {trustResolution && <CiTrustBadge resolution={trustResolution} visibility="exceptions-only" />}
    </>
  );
  return (
    <article className="@container overflow-clip rounded-md border bg-surface text-sm">
      <header className="flex flex-wrap items-center gap-x-3 gap-y-1 py-1 pr-1 pl-3">
        <span className="flex min-w-0 flex-auto items-center gap-2">
          <CiStatusIcon status={status} />
          <span className={mergeClassNames("truncate font-medium", !name && "font-mono text-xs")}>
            {name || jobId}
          </span>
          {exitCode !== undefined && exitCode !== 0 && (
            <span className="shrink-0 text-xs text-danger">exit {exitCode}</span>
          )}
        </span>
        <span className="hidden min-w-0 items-center gap-1.5 text-xs @3xl:flex">{executor}</span>
        <span className="ml-auto flex shrink-0 items-center">
          {duration && <span className="mr-2 text-xs text-muted tabular-nums">{duration}</span>}
          {hasLog && (
            <Button variant="ghost" size="sm" aria-expanded={showsLog} onClick={() => setShowsLog(!showsLog)}>
              {showsLog ? "Hide log" : "Show log"}
              <ChevronDown
                className={mergeClassNames("transition-transform", showsLog && "rotate-180")}
                aria-hidden
              />
            </Button>
          )}
          {logLink && (
            <Button asChild variant="ghost" size="icon" className="text-muted">
              <a
                href={logLink.href}
                target="_blank"
                rel="noreferrer"
                title="Open full log"
                aria-label="Open full log"
              >
                <ExternalLink aria-hidden />
              </a>
            </Button>
          )}
          <EventActionBar event={event} />
        </span>
      </header>
      <div
        className={mergeClassNames(
          "flex flex-wrap items-center gap-x-3 gap-y-1 px-3 pb-2 text-xs",
          !allocator && runsOn.length === 0 && "@3xl:hidden",
        )}
      >
        <span className="flex min-w-0 items-center gap-1.5 @3xl:hidden">{executor}</span>
        {allocator && (
          <span className="flex min-w-0 items-center gap-1.5">
            <span className="shrink-0 text-muted">allocated by</span>
            <CoordinatorChip pubkey={allocator} avatarSize="xs" />
          </span>
        )}
        {runsOn.length > 0 && <span className="font-mono text-muted">{runsOn.join(" · ")}</span>}
      </div>
      {artifacts.length > 0 && <JobArtifacts artifacts={artifacts} />}
      <PublicOutputs result={result} />
      {hasLog && showsLog && <JobLogViewer key={event.id} log={log} logUrl={logUrl} />}
    </article>
  );
}

/** What a job tells everybody by name. */
function PublicOutputs({ result: { outputs, omittedOutputs } }: { result: CiJobResult }) {
  // Outputs that were left out count too: a job with nothing else still gets the section, with the
  // reason beside each name.
  if (outputs.length === 0 && omittedOutputs.length === 0) return null;
  // `contents` takes the box of each `div` out of the layout, so that name and value become cells
  // of the grid's two columns, while React still has one keyed element per pair. The two lists are
  // separate arrays, so equal positions in them don't clash.
  return (
    <section className="border-t px-3 py-2 text-xs">
      <h4 className="mb-1 font-medium">Public outputs</h4>
      <dl className="grid grid-cols-[minmax(0,auto)_minmax(0,1fr)] gap-x-4 gap-y-1">
        {outputs.map(({ name, value }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a name may come twice
          <div key={position} className="contents">
            <dt className="truncate font-mono text-muted">{nameText(name)}</dt>
            <dd className="min-w-0 wrap-anywhere">
              <OutputValue value={value} />
            </dd>
          </div>
        ))}
        {omittedOutputs.map(({ name, reason }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a name may come twice
          <div key={position} className="contents">
            <dt className="truncate font-mono text-muted">{nameText(name)}</dt>
            <dd className="text-muted">unavailable ({reason})</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

function OutputValue({ value }: { value: string }) {
  // Without this an empty value would leave a blank cell that looks like a mistake.
  if (value === "") return <span className="text-muted italic">empty string</span>;
  const url = parseSafeHttpUrl(value);
  // Returned as a plain string, which React escapes: markup in an output appears as it was
  // written.
  if (!url) return value;
  // The text is the value as the job gave it, while the link uses the parsed address, which may be
  // spelled slightly differently.
  return (
    <a
      href={url.href}
      target="_blank"
      rel="noopener noreferrer"
      className="inline-flex items-center gap-1 text-accent hover:underline"
    >
      {value}
      <ExternalLink className="size-3 shrink-0" aria-hidden />
    </a>
  );
}
