import type { NostrEvent } from "nostr-tools/pure";
import { type BehaviorSubject, merge, skip } from "rxjs";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { getRepoRelays } from "@/events/repository/announcement";
import { normalizeRelayUrlList, relayDisplayText } from "@/lib/relay-url";
import { type ExplainedAssessment, waitUntil } from "@/lib/wait-until";
import { eventStore } from "@/nostr/event-store";
import { currentReplaceableEvent } from "@/nostr/loaders/current-replaceable";
import { waitForMailboxes } from "@/nostr/loaders/find-mailboxes";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/stored-replaceable";
import { isMost } from "@/nostr/read-before-write/relay-quorum";
import { summarizeProgress } from "@/nostr/read-before-write/relay-standings";
import { newestVersion } from "@/nostr/read-before-write/replace-event";
import { assessRelays } from "@/nostr/read-before-write/writer-relays";
import { PATIENCE_MS, type RelayProgress } from "@/nostr/subscriptions/relay-progress";
import type { ResolvedRepository } from "../finding/repository-resolution";
import { checkRepositoryCollisions } from "./repository-collisions";

export interface ReplaceableWriteRequest {
  /** An announcement or a state. */
  readonly kind: number;
  readonly actorPubkey: string;
  /** The version that the person saw; null when there was none. */
  readonly expectedEventId: string | null;
  /**
   * How much of the repository has to be read before. What another device saved may be on a single relay, so settings
   * wait for most of the person's relays. Where roles are written, they need "most"; all else goes on with "some" that
   * answer in time. Without these they fail with an `UnreadRelaysError`. "nothing" is for who saves all the same: relays may
   * be gone for good. For branches "one" relay is enough, since git servers tell of newer commits.
   */
  readonly needs?: "most" | "some" | "one" | "nothing";
  /** Those that the new version of an announcement names: nobody waits for one that it takes off the list. */
  readonly relaysToCome?: readonly string[] | undefined;
  /** Keeps other writes away until this one is done. */
  readonly holdWriteWindow?: boolean;
}

/** What a write may rely on. */
export interface CheckedReplaceables {
  /** The person's own version. */
  readonly actorEvent: NostrEvent | undefined;
  /** The version that counts: of a state the newest of all maintainers. */
  readonly winner: NostrEvent | undefined;
  readonly repositoryRelays: readonly string[];
  /** Where the person publishes, when that had to be looked through as well. */
  readonly focusedOutboxRelays: readonly string[];
}

/** The relays whose word on the current announcement and state counts. */
function repositoryWriteRelays({ repo, repoRelayGroup }: ResolvedRepository): string[] {
  const declared = normalizeRelayUrlList(repo.relays);
  return repo.isPrivate || declared.length === 0 ? normalizeRelayUrlList(repoRelayGroup.value) : declared;
}

/** Of these the ones that the person's own announcement names, and goes on naming: every version of it is sent there. */
function ownWriteRelays(
  resolved: ResolvedRepository,
  { actorPubkey, relaysToCome }: ReplaceableWriteRequest,
): string[] {
  const own = resolved.repo.discoveredAnnouncements.find(({ pubkey }) => pubkey === actorPubkey);
  const named = new Set(own && normalizeRelayUrlList(getRepoRelays(own)));
  const relays = repositoryWriteRelays(resolved);
  const ownRelays = relays.filter((relay) => named.has(relay));
  if (ownRelays.length === 0) return relays;
  const staying = relaysToCome && normalizeRelayUrlList(relaysToCome);
  return staying ? ownRelays.filter((relay) => staying.includes(relay)) : ownRelays;
}

/** The repository as it is now: what relays have told, maintainers and candidates are replaced while a check waits. */
type CurrentRepository = BehaviorSubject<ResolvedRepository | undefined>;

function getRepository({ value }: CurrentRepository): ResolvedRepository {
  if (!value) throw new Error("Repository preflight is not ready.");
  return value;
}

/** Waits until a relay of the repository has told its latest events, or the deletions that name the candidate. */
async function waitForRelays(
  current: CurrentRepository,
  deadline: number,
  candidateId?: string,
): Promise<string[]> {
  interface Snapshot {
    relays: string[];
    progress: RelayProgress;
    isChecked: boolean;
  }
  const { relays } = await waitUntil<Snapshot, ExplainedAssessment>({
    timeoutMs: Math.max(0, deadline - Date.now()),
    getSnapshot: () => {
      const resolved = getRepository(current);
      const relays = repositoryWriteRelays(resolved);
      if (relays.length === 0)
        throw new Error(
          "No admitted repository relay or route hint can confirm the current repository state.",
        );
      const { replaceableProgress, replaceableDeletionProgress, replaceableDeletionCandidateIds } = resolved;
      return {
        relays,
        progress: candidateId === undefined ? replaceableProgress : replaceableDeletionProgress,
        isChecked: candidateId === undefined || replaceableDeletionCandidateIds.includes(candidateId),
      };
    },
    assess: ({ relays, progress, isChecked }) => ({
      met: !isChecked || relays.some(progress.isUpToDate),
      possible: relays.some(progress.mayBeUpToDateSoon),
      summary: summarizeProgress(progress, relays),
    }),
    changes: ({ progress }) => merge(progress.changes$, current.pipe(skip(1))),
    error: ({ summary }) => {
      const what =
        candidateId === undefined
          ? "the latest repository announcement and state"
          : "whether the current repository announcement or state was deleted";
      return new Error(`Couldn't finish checking ${what}. Relay checks: ${summary}. Retry to check again.`);
    },
  });
  return relays;
}

/** People have to decide whether to go on without these relays. */
export class UnreadRelaysError extends Error {
  constructor(relays: readonly string[], needs: ReplaceableWriteRequest["needs"]) {
    const consequence = needs === "most" ? ": who was removed there would be back" : "";
    super(
      `These relays could not be read: ${relays.map(relayDisplayText).join(", ")}. What was saved on another device may be there only, and would be overwritten${consequence}. If one is gone for good, take it off the list.`,
    );
  }
}

async function waitForOwnRelays(current: CurrentRepository, request: ReplaceableWriteRequest): Promise<void> {
  const getSnapshot = () => {
    const resolved = getRepository(current);
    return { relays: ownWriteRelays(resolved, request), progress: resolved.replaceableProgress };
  };
  await waitUntil({
    timeoutMs: PATIENCE_MS,
    getSnapshot,
    assess: ({ relays, progress }) => ({
      ...assessRelays(progress, (counts) => isMost(relays.filter(counts).length, relays.length)),
      unread: relays.filter((relay) => !progress.isUpToDate(relay)),
    }),
    changes: ({ progress }) => merge(progress.changes$, current.pipe(skip(1))),
    error: ({ unread }) => new UnreadRelaysError(unread, request.needs),
  }).catch((error: unknown) => {
    const { relays, progress } = getSnapshot();
    if (request.needs === "most" || !relays.some(progress.isUpToDate)) throw error;
  });
}

/**
 * Lets an announcement or state be rewritten once the repository's relays have shown its latest version. Several
 * maintainers write them, and each write replaces the whole.
 */
export async function runRepositoryPreflight<Result>(
  current: CurrentRepository,
  request: ReplaceableWriteRequest,
  write: (checked: CheckedReplaceables) => Promise<Result>,
  onNoDeclaredRelay: () => void,
): Promise<Result> {
  const { kind, actorPubkey, expectedEventId, relaysToCome, holdWriteWindow = false } = request;
  const { repo, replaceableWriteWindow, readAllStates } = getRepository(current);
  const refuseDuringOtherWrite = () => {
    if (replaceableWriteWindow.isHeld()) {
      throw new Error(
        "Another repository state transition is still in progress. Please wait for it to finish.",
      );
    }
  };
  refuseDuringOtherWrite();
  if (kind === REPO_STATE_KIND) readAllStates();
  const { identifier, isPrivate } = repo;
  const actorEvent = () => eventStore.getReplaceable(kind, actorPubkey, identifier);
  const winner = () =>
    currentReplaceableEvent(kind, actorPubkey, identifier, getRepository(current).repo.confirmedMaintainers);

  const isMovingAway = relaysToCome && ownWriteRelays(getRepository(current), request).length === 0;
  const needs = isMovingAway ? "nothing" : (request.needs ?? "one");
  if (needs === "most" || needs === "some") await waitForOwnRelays(current, request);
  let deadline = Date.now() + PATIENCE_MS;
  const read = async (candidateId?: string) =>
    needs === "nothing"
      ? repositoryWriteRelays(getRepository(current))
      : waitForRelays(current, deadline, candidateId);
  let repositoryRelays: readonly string[] = [];
  let focusedOutboxRelays: readonly string[] = [];
  const checked = await newestVersion({
    address: { kind, pubkey: actorPubkey, identifier },
    current: winner,
    expected: {
      id: expectedEventId,
      otherwise:
        "The repository announcement or state changed after this operation began. Review the latest value and try again.",
    },
    enough: async () => {
      await read();
      if (!isPrivate && repo.relays.length === 0) onNoDeclaredRelay();
      await fetchReplaceableIfMissing(kind, actorPubkey, identifier);
      if (!isPrivate && !actorEvent() && !(kind === REPO_STATE_KIND && winner())) {
        focusedOutboxRelays = (await waitForMailboxes(actorPubkey))?.outboxes ?? [];
        await checkRepositoryCollisions(
          [{ kinds: [kind], authors: [actorPubkey], "#d": [identifier] }],
          [{ name: "current NIP-65 outbox relays", relays: focusedOutboxRelays }],
        );
        deadline = Date.now() + PATIENCE_MS;
      }
      repositoryRelays = await read();
    },
    enoughDeletions: async (version) => {
      if (version) await read(version.id);
    },
  });
  refuseDuringOtherWrite(); // both may have been checked at the same time
  const release = holdWriteWindow ? replaceableWriteWindow.hold() : undefined;
  try {
    return await write({ actorEvent: actorEvent(), winner: checked, repositoryRelays, focusedOutboxRelays });
  } finally {
    release?.();
  }
}

/** Starts again what every relay has given up on. */
export function retryRepositoryReading(resolved: ResolvedRepository | undefined): void {
  if (!resolved || resolved.replaceableWriteWindow.isHeld()) return;
  const relays = repositoryWriteRelays(resolved);
  if (relays.length === 0) return;
  const queries = [
    ["base", resolved.replaceableProgress],
    ["deletions", resolved.replaceableDeletionProgress],
  ] as const;
  for (const [kind, progress] of queries) {
    const isAnyUseful = (relay: string) => progress.isUpToDate(relay) || progress.mayBeUpToDateSoon(relay);
    if (!relays.some(isAnyUseful)) resolved.restartReplaceables(kind);
  }
}
