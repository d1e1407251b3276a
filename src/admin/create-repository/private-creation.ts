import type { NostrEvent } from "nostr-tools/pure";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import {
  createGitAuthorizationProvider,
  type GitAuthorizationProvider,
} from "@/git/access/git-authorization";
import { fetchRelayInformation } from "@/git/access/grasp-server-information";
import { probeMembership } from "@/git/access/membership-probes";
import { privateGitRelayListState } from "@/git/access/private-relay-session";
import { pushInitialCommit } from "@/git/push/push-initial-commit";
import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { anyAbortSignal, throwIfAborted } from "@/lib/abort-signals";
import type { GraspServiceEndpoint } from "@/lib/grasp-service-address";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { publishToGraspRelays } from "@/nostr/outbox/publish-to-each-relay";
import { markIfPrivate } from "@/nostr/private-event-marking";
import { relayPool } from "@/nostr/relay-pool";
import { queryRelayToCompletion } from "@/nostr/subscriptions/query-to-completion";
import type { CreationStep } from "./creation-steps";
import type { InitialCommit } from "./initial-commit";

const INFORMATION_LIMIT_MS = 8000;
const LOOK_UP_LIMIT_MS = 10_000;

/** The one service that is to hold a private repository, and the right to write there. Never stored. */
interface PrivateService {
  readonly relayUrl: string;
  readonly cloneUrl: string;
  /** Of the account's private session: another one means that the account or its list has changed. */
  readonly generation: number;
  readonly provider: GitAuthorizationProvider;
}

/** Whether the person's encrypted list, as it is now, still names the service. */
function isListed({ pubkey }: SignerAccount, relayUrl: string, generation: number): boolean {
  const list = privateGitRelayListState.value;
  return (
    list.status === "ready" &&
    list.pubkey === pubkey &&
    list.generation === generation &&
    list.relayUrls.some((url) => normalizeRelayUrl(url) === normalizeRelayUrl(relayUrl))
  );
}

/** Makes sure that the service keeps secrets, lets the person in and has no such repository yet. */
export async function preparePrivateService(
  account: SignerAccount,
  identifier: string,
  { serviceAddress, wsUrl: relayUrl }: GraspServiceEndpoint,
  cloneUrl: string,
  signal: AbortSignal,
): Promise<PrivateService> {
  const { generation } = privateGitRelayListState.value;
  if (!isListed(account, relayUrl, generation))
    throw new Error("The selected private service is no longer in your encrypted list");
  const limit = anyAbortSignal([signal, AbortSignal.timeout(INFORMATION_LIMIT_MS)]);
  const { supported_grasps = [] } = await fetchRelayInformation(serviceAddress, limit);
  if (!supported_grasps.some((name) => name.trim().toUpperCase() === "GRASP-08"))
    throw new Error(`${serviceAddress} does not advertise GRASP-08 creation support`);

  const { pubkey, signer } = account;
  const provider = createGitAuthorizationProvider(pubkey, signer, [cloneUrl], String(generation));
  await probeMembership(cloneUrl, relayUrl, provider, signer, signal);
  const filter = { kinds: [REPO_ANNOUNCEMENT_KIND], authors: [pubkey], "#d": [identifier] };
  const { events, complete } = await queryRelayToCompletion(relayPool, relayUrl, [filter], LOOK_UP_LIMIT_MS);
  if (!complete) throw new Error(`${serviceAddress} did not answer in time`);
  if (events.length > 0)
    throw new Error("This private repository identifier already exists on the selected service");
  return { relayUrl, cloneUrl, generation, provider };
}

export interface PrivateRepositoryCreation extends InitialCommit {
  readonly identifier: string;
  readonly service: PrivateService;
  readonly announcement: NostrEvent;
  readonly state: NostrEvent;
}

/** Brings a private repository into being; only its own service ever hears of it. */
export async function publishAndPushPrivateRepository(
  account: SignerAccount,
  creation: PrivateRepositoryCreation,
  signal: AbortSignal,
  onStep: (step: CreationStep) => void,
): Promise<void> {
  const { relayUrl, cloneUrl, generation, provider } = creation.service;
  if (!isListed(account, relayUrl, generation))
    throw new Error("The private service list changed while the repository was being created");
  const publish = async (event: NostrEvent) => {
    await publishToGraspRelays(event, [relayUrl], signal);
    throwIfAborted(signal);
    // Before the store could write it to the device, or a list that shows it ask other relays about it.
    markIfPrivate(event, relayUrl);
    eventStore.add(event);
  };
  onStep("publishing-announcement");
  await publish(creation.announcement);
  onStep("publishing-state");
  await publish(creation.state);
  onStep("pushing");
  await pushInitialCommit(cloneUrl, creation, signal, provider);
}
