/*
 * Renders the panel about one coordinator's service for a repository: heading, explanation, trust
 * badge, a button for maintainers and the history of controls. The control in force is worked out
 * once and then decides the texts, whether the button asks or stops, and the address and time of
 * the next control. Sending goes through the action runner and changes no state here, so the panel
 * shows a new control only once it comes back in through the props.
 */
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiCoordinatorAdvertisement, CiServiceControl } from "@/events/ci/coordinator-records";
import { actionRunner } from "@/identity/accounts/action-runner";
import { UserLink } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { firstLinkRelay } from "@/links/relay-segment";
import { EventActionBar } from "@/repo/event-action-bar";
import { Badge } from "@/ui/controls/badge";
import { Button, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { useRelativeTime } from "@/ui/ticking-time";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import type { CoordinatorRelationship } from "../trust/coordinator-relationships";
import { type CiTrustResolutionSet, lookupCiTrustResolution } from "../trust/trust-classification";
import { controlInForce, type RepositoryCoordinatorEntry } from "./coordinator-state";
import { sendCiServiceControlAction } from "./service-control-action";
import {
  isOperatorConfigured,
  serviceRequestExplanation,
  serviceRequestHeading,
} from "./service-request-text";

interface ServiceRequestControlsProps {
  /**
   * Both the key for the trust lookup and the service that a new control is addressed to.
   */
  coordinatorPubkey: string;
  /** What maintainers asked of it, newest first. */
  controls: readonly CiServiceControl[];
  /**
   * Supplies the maintainers whose controls count, the address to ask under and the relays from
   * which the hint is taken.
   */
  repo: RepositoryView;
  /**
   * Decides only whether the button is shown; heading, explanation and history are the same for
   * visitors.
   */
  isMaintainer: boolean;
  relationship: CoordinatorRelationship;
  trust: CiTrustResolutionSet;
  /** Both unknown while it is offline. */
  executionPolicy?: CiCoordinatorAdvertisement["executionPolicy"];
  availability?: RepositoryCoordinatorEntry["availability"];
}

/** Who asked the coordinator to work for the repository; maintainers can ask here, and take it back. */
export function ServiceRequestControls({
  coordinatorPubkey,
  controls,
  repo,
  isMaintainer,
  relationship,
  trust,
  executionPolicy,
  availability,
}: ServiceRequestControlsProps) {
  // Only here are confirmed maintainers told from others. The history below gets the whole list,
  // so it can also show controls that have no say in the state.
  const latest = controlInForce(controls, (pubkey) => repo.confirmedMaintainers.includes(pubkey));
  const state = { latest, availability, relationship };
  // This changes the wording of the button and not what it sends: recognising a coordinator is the
  // same signed request as asking for its service. While it is offline the policy is undefined, so
  // the plain request wording is used.
  const canBeRecognised = isOperatorConfigured(state) && executionPolicy === "automatic";
  return (
    <section className="space-y-3 rounded-md border p-3">
      <div className="flex flex-wrap items-start gap-x-4 gap-y-3">
        <div className="min-w-0 flex-1 basis-72 space-y-1">
          <h3 className="flex flex-wrap items-center gap-2 font-semibold">
            {serviceRequestHeading(state)}
            <CiTrustBadge resolution={lookupCiTrustResolution(trust, coordinatorPubkey)} />
          </h3>
          <p className="text-sm text-muted">{serviceRequestExplanation(state)}</p>
        </div>
        {isMaintainer && (
          <ServiceRequestButton
            coordinatorPubkey={coordinatorPubkey}
            latest={latest}
            repo={repo}
            canBeRecognised={canBeRecognised}
          />
        )}
      </div>
      {controls.length > 0 && <RequestHistory controls={controls} />}
    </section>
  );
}

function ServiceRequestButton({
  coordinatorPubkey,
  latest,
  repo,
  canBeRecognised,
}: {
  coordinatorPubkey: string;
  /**
   * Undefined when no control is in force, which the button treats like a stopped request.
   */
  latest: CiServiceControl | undefined;
  repo: RepositoryView;
  canBeRecognised: boolean;
}) {
  const isAsked = latest?.isRequest ?? false;
  // Sends a request for true and a stop for false. A failed run leaves this function at the await,
  // so the success toast below isn't reached.
  const send = async (isRequest: boolean) => {
    // A new request goes under the selected address, even if the last control used another one. If
    // the request in force names address A while B is selected, the stop goes to A. Passing
    // `latest` on lets the action date the new control after it.
    await actionRunner.run(sendCiServiceControlAction, {
      isRequest,
      // It is asked under one of the repository's addresses, and told to stop under the same.
      repoCoordinate: (!isRequest && latest?.repositoryCoordinate) || repo.selectedCoordinate,
      coordinatorPubkey,
      relayHint: firstLinkRelay(repo.relays),
      latest,
    });
    // The texts speak of delivery and of future handoffs, since nothing here waits for the
    // coordinator to react.
    toast(
      isRequest
        ? {
            title: "Coordinator service requested",
            description:
              "The signed Service Request is being delivered to the repository and coordinator relays.",
            variant: "success",
          }
        : {
            title: "Service request stopped",
            description: "The signed Service Stop applies to future workflow handoffs.",
            variant: "success",
          },
    );
  };
  // What follows the text in a call of `run` is handed to `send`: false from the stop button, true
  // from the request button.
  const { busy, run } = useAction(send, { unexplained: "An unexpected error occurred." });
  if (isAsked)
    return (
      <Button
        variant="outline"
        className={LONG_LABEL_CLASSES}
        busy={busy}
        onClick={() => void run("Could not stop the service request", false)}
      >
        Stop service request
      </Button>
    );
  // Reached when nothing was asked yet and also after a stop, so a stopped service can be
  // requested again.
  return (
    <div className="flex max-w-72 flex-col items-start gap-1.5">
      <p className="flex max-w-full flex-wrap items-center gap-x-1.5 text-sm">
        <UserLink pubkey={coordinatorPubkey} avatarSize="xs" nameClassName="font-medium" noLink withAddress />
      </p>
      <Button
        className={LONG_LABEL_CLASSES}
        busy={busy}
        onClick={() => void run("Could not request coordinator service", true)}
      >
        {canBeRecognised ? "Recognise coordinator" : "Request coordinator service"}
      </Button>
      <p className="text-xs text-muted">
        {canBeRecognised
          ? "Did a maintainer arrange this? Recognise it so visitors can distinguish it from unsolicited CI."
          : "Request this service so visitors can see that repository maintainers chose it."}
      </p>
    </div>
  );
}

/**
 * The history starts with this many rows, and the button to show more appears only beyond it: 3
 * controls have no button, 5 have "Show all 5 controls".
 */
const RECENT_CONTROLS = 3;

function RequestHistory({ controls }: { controls: readonly CiServiceControl[] }) {
  // Kept outside the collapsible content, so closing and reopening the history doesn't reset the
  // choice.
  const [showsAll, setShowsAll] = useState(false);
  // The slice takes the newest ones only because `controls` comes newest first. The first row is
  // the same in both views, so the "Latest" badge, which goes by position, stays where it is.
  const shown = showsAll ? controls : controls.slice(0, RECENT_CONTROLS);
  return (
    <Collapsible>
      <CollapsibleTrigger className="group touch-target flex items-center gap-1 text-sm font-medium text-muted hover:text-ink">
        <ChevronRight aria-hidden className="size-4 transition-transform group-data-[state=open]:rotate-90" />
        Request history ({controls.length})
      </CollapsibleTrigger>
      <CollapsibleContent className="pt-2">
        <ol className="divide-y border-t">
          {shown.map((control, position) => (
            <ControlRow key={control.event.id} control={control} isLatest={position === 0} />
          ))}
        </ol>
        {controls.length > RECENT_CONTROLS && (
          <Button variant="ghost" size="sm" onClick={() => setShowsAll(!showsAll)}>
            {showsAll ? "Show recent controls" : `Show all ${controls.length} controls`}
          </Button>
        )}
      </CollapsibleContent>
    </Collapsible>
  );
}

/**
 * A component of its own because `useRelativeTime` is a hook, and hooks may not be called in a
 * loop over a list whose length changes. The exact time is in the title, which is dropped when the
 * formatter returns null.
 */
function ControlRow({ control, isLatest }: { control: CiServiceControl; isLatest: boolean }) {
  const { event, isRequest, pubkey } = control;
  return (
    <li className="flex items-center gap-2 py-1.5">
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-0.5 text-sm">
        <span>{isRequest ? "Coordinator service requested" : "Service request stopped"}</span>
        {isLatest && <Badge variant="secondary">Latest</Badge>}
        <UserLink pubkey={pubkey} variant="inline" />
        <span className="text-muted" title={formatUnixTime(event.created_at, "PPpp") ?? undefined}>
          {useRelativeTime(event.created_at)}
        </span>
      </div>
      <EventActionBar event={event} />
    </li>
  );
}
