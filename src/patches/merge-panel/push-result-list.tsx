/*
 * Shows how a push went on each git server, with a details popover for those that did not update.
 * The rows are derived from the progress passed in, so a late answer shows as soon as the parent
 * renders with new progress. The one piece of state is in PushServerDetails: the first opening of
 * its popover asks the server's relay which state it serves, and the result is kept for later
 * openings. The published state event and the relays' answers are matched to a server by its clone
 * URL.
 */
import { CircleCheck, LoaderCircle, TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import { formatPushSummary, type PushOutcome, type PushProgress } from "@/git/push/push-to-grasp-servers";
import { UserName } from "@/identity/people/user-link";
import { getGraspCloneUrlNpub } from "@/lib/grasp-clone-url";
import { countedText } from "@/lib/number-text";
import { pubkeyFromIdentifier } from "@/links/classify-identifier";
import { cloneUrlLabel } from "@/links/clone-url-text";
import type { RelayAnswer } from "@/nostr/outbox/publish-to-each-relay";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import {
  describeServedState,
  isInPurgatory,
  readServedState,
  type ServedState,
  type StateOnServer,
  type StatePublication,
  stateOnServer,
} from "./state-relay-check";

interface PushResultListProps {
  progress: PushProgress;
  publication: StatePublication | undefined;
}

/** How each server took a push; those that are late change their row when they answer. */
export function PushResultList({ progress, publication }: PushResultListProps) {
  const { outcomes, successCount, pendingCount, totalCount } = progress;
  // Total failure is declared only when nobody is left to answer. With no success and one server
  // pending the list is still a status; if that one fails too, it becomes an alert in the danger
  // look.
  const hasFailed = successCount === 0 && pendingCount === 0;
  return (
    <div
      role={hasFailed ? "alert" : "status"}
      className={mergeClassNames(
        "rounded-md border px-3 py-2 text-sm",
        hasFailed ? "border-danger/50 bg-closed-soft" : "border-open/40 bg-open-soft",
      )}
    >
      <p className="font-semibold">
        {hasFailed
          ? `Push failed on all ${countedText(totalCount, "Grasp server")}.`
          : formatPushSummary(progress)}
      </p>
      <ul className="mt-1 space-y-1">
        {outcomes.map((outcome) => (
          <PushResultRow
            key={outcome.cloneUrl}
            outcome={outcome}
            publication={publication}
            owner={
              outcomes.some((other) => other !== outcome && isOnSameServer(other, outcome))
                ? pubkeyFromIdentifier(getGraspCloneUrlNpub(outcome.cloneUrl) ?? "")
                : undefined
            }
          />
        ))}
      </ul>
    </div>
  );
}

/**
 * Compares labels and not whole URLs, because the label is what a row shows. If two rows would
 * read the same, both get the owner's name from their clone URL to tell them apart; a server that
 * appears once gets none.
 */
function isOnSameServer(a: PushOutcome, b: PushOutcome): boolean {
  return cloneUrlLabel(a.cloneUrl) === cloneUrlLabel(b.cloneUrl);
}

function PushResultRow({
  outcome,
  publication,
  owner,
}: {
  outcome: PushOutcome;
  publication: StatePublication | undefined;
  /** Whose copy it is, where the server keeps those of several maintainers. */
  owner: string | undefined;
}) {
  const { cloneUrl, ok, pending, message } = outcome;
  // Pending is tested before ok here and in the row's text, so a server that hasn't answered yet
  // is shown as syncing and not as failed. The details are held back for the same reason until the
  // outcome is final.
  const icon = pending ? (
    <LoaderCircle className="size-4 animate-spin text-muted" aria-hidden />
  ) : ok ? (
    <CircleCheck className="size-4 text-open" aria-hidden />
  ) : (
    <TriangleAlert className="size-4 text-warning" aria-hidden />
  );
  return (
    <li className="flex items-start gap-2">
      <span className="mt-0.5 shrink-0">{icon}</span>
      <span className="min-w-0 wrap-anywhere">
        <span className="font-semibold" title={cloneUrl}>
          {cloneUrlLabel(cloneUrl)}
        </span>
        {owner && (
          <>
            {" "}
            (<UserName pubkey={owner} />)
          </>
        )}
        {pending ? ": still syncing" : ok ? `: ${message}` : ": did not update"}
        {!ok && !pending && <PushServerDetails outcome={outcome} publication={publication} />}
      </span>
    </li>
  );
}

/** Why a server did not update: what its relay and its git host said. */
function PushServerDetails({
  outcome,
  publication,
}: {
  outcome: PushOutcome;
  publication: StatePublication | undefined;
}) {
  const { cloneUrl, message, httpStatus, httpStatusText, httpResponseBody } = outcome;
  // Undefined if no relay can be matched to this server. The popover still opens then, but there
  // is nothing to ask.
  const onServer = stateOnServer(cloneUrl, publication);
  // Undefined before the first opening, “reading” while the relay is asked, and the result from
  // then on.
  const [served, setServed] = useState<ServedState | "reading">();
  const open = (isOpen: boolean) => {
    // Closing does nothing, and neither does opening once a read was begun: any value other than
    // undefined blocks a second request. That is why “reading” is set before the request starts.
    if (!isOpen || !onServer || served !== undefined) return;
    setServed("reading");
    void readServedState(onServer).then(setServed);
  };
  return (
    <Popover onOpenChange={open}>
      <PopoverTrigger asChild>
        <Button
          variant="link"
          className="ml-2 h-auto p-0 text-sm max-md:h-auto max-md:p-0 max-md:text-sm"
          aria-label={`Show push details for ${cloneUrlLabel(cloneUrl)}`}
        >
          Details
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-96 max-w-[calc(100vw-1rem)] space-y-3 text-sm">
        <div>
          <p className="font-semibold">Grasp push details</p>
          <p className="font-mono text-xs wrap-anywhere text-muted">{cloneUrl}</p>
        </div>
        <Detail title="State publication">
          {publication ? (
            <PublicationAnswer answer={onServer?.answer} />
          ) : (
            "No state publication result was recorded."
          )}
        </Detail>
        <Detail title="State relay check">
          <StatePublicationCheck onServer={onServer} served={served} />
        </Detail>
        <Detail title="Git push">
          {httpStatus !== undefined && (
            <p>
              HTTP {httpStatus}
              {httpStatusText && ` ${httpStatusText}`}
            </p>
          )}
          <p>{message}</p>
          {httpResponseBody && (
            <>
              <p className="mt-1 text-muted">Server response</p>
              {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by keyboard */}
              <pre tabIndex={0} className="max-h-40 overflow-auto rounded-sm bg-raised p-2 font-mono text-xs">
                {httpResponseBody}
              </pre>
            </>
          )}
        </Detail>
      </PopoverContent>
    </Popover>
  );
}

/**
 * One titled section of the popover. Long text such as ids, URLs and server messages may break
 * anywhere, to stay within the narrow width.
 */
function Detail({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="wrap-anywhere">
      <h4 className="text-xs font-medium text-muted">{title}</h4>
      {children}
    </section>
  );
}

/**
 * Tells three things apart: no recorded answer, a refusal and an acceptance. Silence must not read
 * as a refusal, so the missing answer is handled first.
 */
function PublicationAnswer({ answer }: { answer: RelayAnswer | undefined }) {
  if (!answer) return "No acknowledgement was recorded from this server's relay.";
  const { ok, message } = answer;
  // The relay's message is optional, so the sentence ends with either a colon and that message or
  // a plain full stop.
  if (!ok) return `Rejected by relay${message ? `: ${message}` : "."}`;
  return (
    <>
      <p>
        {isInPurgatory(answer)
          ? "Accepted into purgatory."
          : "Accepted without the standard purgatory response."}
      </p>
      {message && <p>Relay response: {message}</p>}
    </>
  );
}

/** Whether the server's relay announces the new state by now. */
function StatePublicationCheck({
  onServer,
  served,
}: {
  onServer: StateOnServer | undefined;
  served: ServedState | "reading" | undefined;
}) {
  // Comes before the look at served, which stays undefined for good without a relay; the spinner
  // below would otherwise turn for ever.
  if (!onServer) return "The matching relay could not be determined.";
  // Undefined is treated like “reading”, so that the popover shows the spinner from its first
  // render on, even if that comes before the state has changed.
  if (served === undefined || served === "reading") {
    return (
      <p role="status" className="flex items-center gap-1.5">
        <LoaderCircle className="size-3.5 shrink-0 animate-spin" aria-hidden />
        Checking {onServer.relayUrl}…
      </p>
    );
  }
  // From here on served is a finished result, and the text is worked out from it together with
  // what is known of the server.
  const { text, isWarning } = describeServedState(onServer, served);
  return <p className={isWarning ? "text-warning" : undefined}>{text}</p>;
}
