import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { useRef, useState } from "react";
import { RepositoryAnnouncementFactory } from "@/events/repository/announcement-builder";
import { RepositoryStateFactory } from "@/events/repository/state-event";
import { type SignerAccount, useSignerAccount } from "@/identity/accounts/use-signer-account";
import { displayNameOf } from "@/identity/people/use-display-name";
import { useActiveProfile } from "@/identity/people/use-profile";
import { throwIfAborted } from "@/lib/abort-signals";
import { messageOf } from "@/lib/error-message";
import { type GraspServiceEndpoint, graspCloneUrl } from "@/lib/grasp-service-address";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringSet } from "@/lib/sets";
import { deletionTombstones } from "@/nostr/event-store";
import type { CreationStep, RepositoryCreationState, ServerWithoutCode } from "./creation-steps";
import { buildInitialCommit } from "./initial-commit";
import {
  findPendingRepositoryCreation,
  type PendingRepositoryCreation,
  removePendingRepositoryCreation,
  savePendingRepositoryCreation,
} from "./pending-creations";
import {
  type PrivateRepositoryCreation,
  preparePrivateService,
  publishAndPushPrivateRepository,
} from "./private-creation";
import { publishAndPushNewRepository } from "./publish-and-push";
import { checkRepositoryIdentifierAvailable } from "./repository-identifier";

export interface RepositoryCreationOptions {
  readonly name: string;
  readonly description: string;
  readonly identifier: string;
  readonly graspServers: readonly GraspServiceEndpoint[];
  readonly isPrivate: boolean;
  /** Keeps the servers for the next repositories. */
  readonly saveDefaults?: (() => Promise<void>) | undefined;
}

/** What is signed and may have to be sent again. */
type SignedCreation =
  | { readonly isPrivate: false; readonly creation: PendingRepositoryCreation }
  | { readonly isPrivate: true; readonly creation: PrivateRepositoryCreation };

interface Run {
  readonly account: SignerAccount;
  readonly signal: AbortSignal;
  readonly onStep: (step: CreationStep) => void;
}

/** Signs what makes the repository, or finds what was signed before a reload. */
async function prepare(
  options: RepositoryCreationOptions,
  authorName: string,
  run: Run,
): Promise<SignedCreation> {
  const { name, description, identifier, graspServers, isPrivate, saveDefaults } = options;
  const { account, signal, onStep } = run;
  const { pubkey } = account;
  const path = [npubEncode(pubkey), encodeURIComponent(identifier)] as const;
  const cloneUrls = graspServers.map(({ serviceAddress }) => graspCloneUrl(serviceAddress, ...path));
  const relayUrls = graspServers.map(({ wsUrl }) => wsUrl);
  onStep("checking-relays");
  // The repository is what was asked for; the list can be saved in the settings at any time.
  await saveDefaults?.().catch((error: unknown) => console.warn("[admin] GRASP defaults not saved:", error));
  throwIfAborted(signal);
  if (!isPrivate) {
    const pending = findPendingRepositoryCreation(pubkey, identifier);
    const isResumable =
      pending !== undefined &&
      sameStringSet(pending.cloneUrls, cloneUrls) &&
      sameStringSet(pending.relayUrls, normalizeRelayUrlList(relayUrls));
    const own = isResumable
      ? { announcementId: pending.announcement.id, stateId: pending.state.id }
      : undefined;
    await checkRepositoryIdentifierAvailable(pubkey, identifier, cloneUrls, relayUrls, own);
    throwIfAborted(signal);
    // Whoever deleted a first try starts over: no relay would take its events again.
    if (isResumable && !deletionTombstones.check(pending.announcement))
      return { isPrivate, creation: pending };
  }

  onStep("building-commit");
  const commit = await buildInitialCommit(name, description, authorName, pubkey);
  throwIfAborted(signal);

  onStep("signing-events");
  const [server, ...others] = graspServers;
  const [cloneUrl] = cloneUrls;
  if (!server || cloneUrl === undefined) throw new Error("Select at least one GRASP server to continue.");
  if (isPrivate && others.length > 0) throw new Error("Select exactly one private GRASP-08 service");
  const service = isPrivate
    ? await preparePrivateService(account, identifier, server, cloneUrl, signal)
    : undefined;
  const announcement = await account.signer.signEvent(
    RepositoryAnnouncementFactory.create({
      identifier,
      name,
      description,
      cloneUrls,
      relayUrls,
      earliestUniqueCommit: commit.commitHash,
      isPrivate,
    }),
  );
  const state: NostrEvent = await account.signer.signEvent(
    await RepositoryStateFactory.create(identifier, commit.commitHash),
  );
  throwIfAborted(signal);
  if (service) return { isPrivate: true, creation: { ...commit, identifier, service, announcement, state } };
  const creation = {
    ...commit,
    pubkey,
    identifier,
    cloneUrls,
    relayUrls,
    announcement,
    state,
    createdAt: Date.now(),
  };
  savePendingRepositoryCreation(creation);
  return { isPrivate: false, creation };
}

/** Gives the servers that didn't take the code. */
async function publish(
  signed: SignedCreation,
  { account, signal, onStep }: Run,
): Promise<readonly ServerWithoutCode[]> {
  if (signed.isPrivate) {
    await publishAndPushPrivateRepository(account, signed.creation, signal, onStep);
    return [];
  }
  const withoutCode = await publishAndPushNewRepository(signed.creation, signal, onStep);
  removePendingRepositoryCreation(signed.creation);
  return withoutCode;
}

interface RepositoryCreation {
  readonly state: RepositoryCreationState;
  /** A public one that was interrupted goes on where it stopped. */
  readonly create: (options: RepositoryCreationOptions) => Promise<void>;
  /** Sends the same signed events and the same commit again. */
  readonly retryPush: () => Promise<void>;
  readonly reset: () => void;
}

/** The way from a name to a repository that others can clone. Failures are part of the state. */
export function useRepositoryCreation(): RepositoryCreation {
  const account = useSignerAccount();
  const profile = useActiveProfile();
  const [state, setState] = useState<RepositoryCreationState>({ step: "idle" });
  const running = useRef<AbortController>(undefined);
  const signed = useRef<SignedCreation>(undefined);

  const start = async (find: (run: Run) => Promise<SignedCreation>) => {
    const reached: { step: CreationStep } = { step: "checking-relays" };
    if (!account)
      return setState({
        step: "error",
        failedStep: reached.step,
        error: "Not logged in",
        mayRetryPush: false,
      });
    const controller = new AbortController();
    running.current = controller;
    const { signal } = controller;
    const run: Run = {
      account,
      signal,
      onStep: (next) => {
        reached.step = next;
        if (!signal.aborted) setState({ step: next });
      },
    };
    try {
      signed.current = await find(run);
      throwIfAborted(signal);
      const serversWithoutCode = await publish(signed.current, run);
      const { identifier } = signed.current.creation;
      if (!signal.aborted) setState({ step: "done", identifier, serversWithoutCode });
    } catch (failure) {
      if (signal.aborted) return;
      const error = messageOf(failure, "An unknown error occurred");
      // What a private service has half taken can't be begun anew; a public creation goes on where it stopped.
      const mayRetryPush = reached.step === "pushing" || signed.current?.isPrivate === true;
      setState({ step: "error", failedStep: reached.step, error, mayRetryPush });
    }
  };
  return {
    state,
    create: (options) => {
      signed.current = undefined;
      return start((run) => {
        const { pubkey } = run.account;
        const { name, isPlaceholder } = displayNameOf(pubkey, profile);
        return prepare(options, isPlaceholder ? npubEncode(pubkey).slice(0, 16) : name, run);
      });
    },
    retryPush: () =>
      start(async ({ account: { pubkey } }) => {
        const again = signed.current;
        if (again?.creation.announcement.pubkey !== pubkey)
          throw new Error("The repository creation session changed; start creation again");
        return again;
      }),
    reset: () => {
      running.current?.abort();
      signed.current = undefined;
      setState({ step: "idle" });
    },
  };
}
