import { CiServiceControlFactory } from "@/events/ci/ci-request-events";
import type { CiServiceControl } from "@/events/ci/coordinator-records";
import type { RepoCoordinate } from "@/events/coordinates";
import { CI_SERVICE_CONTROL_KIND, CI_SERVICE_REQUEST_KIND } from "@/events/event-kinds";
import type { Action } from "@/identity/accounts/action-runner";
import { replacementTime } from "@/lib/newest-first";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";

interface ServiceControlToSend {
  /** Whether the coordinator shall serve the repository, or stop. */
  isRequest: boolean;
  repoCoordinate: RepoCoordinate;
  coordinatorPubkey: string;
  relayHint: string | undefined;
  /** The newest one so far. Another maintainer's clock may be ahead: this one has to be later in any case. */
  latest: CiServiceControl | undefined;
}

export function sendCiServiceControlAction({
  isRequest,
  repoCoordinate,
  coordinatorPubkey,
  relayHint,
  latest,
}: ServiceControlToSend): Action {
  return async ({ self, sign, publish }) => {
    const kind = isRequest ? CI_SERVICE_REQUEST_KIND : CI_SERVICE_CONTROL_KIND;
    const control = CiServiceControlFactory.create(
      kind,
      repoCoordinate,
      coordinatorPubkey,
      relayHint,
    ).created(replacementTime(latest?.event));
    await publish(await sign(await control), buildPublishGroups(self, [repoCoordinate], [coordinatorPubkey]));
  };
}
