import type { NostrEvent } from "applesauce-core/helpers/event";
import { isMaintainerAt, provenSpans } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isMaintainerRole, roleRecordStateAt } from "@/events/authority/role-record";
import { repoCoordinate } from "@/events/coordinates";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import {
  findRefsToKeep,
  mayLackBranches,
  type SignedBranches,
  servedCopies,
} from "@/events/repository/standing-branches";
import type { PlacedRef } from "@/events/repository/state-event";
import { isDatedAhead, MOST_CLOCK_LEAD_SECONDS, newestEventOf, unixNow } from "@/lib/newest-first";
import { shortRefName } from "@/lib/ref-name";
import { deletionTombstones } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import type { GitServerPool } from "../pool/git-server-pool";
import { MOST_COMMITS_APART } from "../pool/history-queries";
import { readRefsNow } from "./push-ref-update";

/** Opens servers for one question; undefined where the repository has none. */
export type OpenServers = (
  cloneUrls: readonly string[],
  signal: AbortSignal,
) => Promise<GitServerPool | undefined>;

const OPENING_MS = 15_000;

/**
 * What the next state has to name beside what the latest one says. Servers are only asked where that may be anything.
 * Fails when none of them answers, or a single one tells what nobody else can confirm: they would drop what the new state
 * leaves out, and must not put anything into it.
 */
export async function readRefsToKeep(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  /** Those of the page, or how to open them. */
  servers: GitServerPool | OpenServers,
): Promise<readonly PlacedRef[]> {
  const { graspCloneUrls } = repo;
  if (graspCloneUrls.length === 0 || !mayLackBranches(repo, latest)) return [];
  if (typeof servers !== "function") return askForRefsToKeep(repo, latest, servers);
  const pool = await servers(graspCloneUrls, AbortSignal.timeout(OPENING_MS));
  return pool ? askForRefsToKeep(repo, latest, pool).finally(() => pool.dispose()) : [];
}

async function askForRefsToKeep(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  pool: GitServerPool,
): Promise<readonly PlacedRef[]> {
  const { graspCloneUrls } = repo;
  const earlier = findEarlierStates(repo);
  const served = await readRefsNow(pool, graspCloneUrls);
  const copies = servedCopies(repo, (_, place) => served[place]);
  if (copies.length > 0 && copies.every(({ refs }) => refs === undefined))
    throw new Error(
      "None of the git servers tells which branches it has. Somebody who is gone may have pushed some, which would be lost, so nothing was changed. Try again when the servers answer, or take those that are gone for good off the list in the settings.",
    );
  const kept: PlacedRef[] = [];
  for (const { ifBuiltOn, isUnconfirmed, ...ref } of findRefsToKeep(latest, copies, earlier)) {
    if (ifBuiltOn !== undefined && !(await isBuiltOn(ref.commitId, ifBuiltOn, pool))) continue;
    if (isUnconfirmed)
      throw new Error(
        `Only one git server answers now. It has ${shortRefName(ref.name)} where no maintainer has signed it: somebody who is gone may have pushed that, or the server is wrong. Nothing was changed. Try again when the other git servers answer, or take those that are gone for good off the list in the settings.`,
      );
    kept.push(ref);
  }
  return kept;
}

export async function isBuiltOn(tip: string, commitId: string, pool: GitServerPool): Promise<boolean> {
  const signal = AbortSignal.timeout(OPENING_MS);
  const history = await pool
    .getCommitHistory(tip, MOST_COMMITS_APART, signal, undefined, commitId)
    .catch(() => undefined);
  return history?.some(({ hash }) => hash === commitId) === true;
}

const recordsBy = ({ roleHistory }: RepositoryView, pubkey: string) =>
  roleHistory.authorHistories.find(({ author }) => author === pubkey)?.records ?? [];

/** When somebody deleted their copy or ended their role. Others may go on listing them, and git servers go by that. */
function leftAt(repo: RepositoryView, pubkey: string): number | undefined {
  const own = recordsBy(repo, pubkey).filter(
    ({ role, subject }) => isMaintainerRole(role) && subject === pubkey,
  );
  const hasEnded = own.length > 0 && own.every(({ isOpenEnded }) => !isOpenEnded);
  const end = hasEnded ? Math.max(...own.map(({ boundaries }) => Number(boundaries.at(-1)))) : undefined;
  return repo.deletedAnnouncementTimestamps.get(pubkey) ?? end;
}

/**
 * What people signed while they maintained the repository, who may be gone by now, and what people did whom somebody has only
 * invited. Whoever left may have taken along that they had accepted: of them their colleagues' lists tell.
 */
export function findEarlierStates(repo: RepositoryView): SignedBranches {
  const { identifier, historyPubkeys, confirmedMaintainers, roleHistory } = repo;
  const listings = roleHistory.authorHistories
    .filter(({ author }) => confirmedMaintainers.includes(author))
    .flatMap(({ records }) => records.filter(({ role }) => isMaintainerRole(role)));
  const isListedAt = (pubkey: string, time: number) =>
    listings.some((record) => record.subject === pubkey && roleRecordStateAt(record, time) === "active");
  const addresses = historyPubkeys.map((pubkey) => repoCoordinate(pubkey, identifier));
  const deletions = deletionTombstones.find([{ authors: [...historyPubkeys], "#a": addresses }]);
  const states = [
    ...findRepositoryStates(identifier, historyPubkeys),
    // These say where the branches were if their author had dated them too far ahead.
    ...deletions.filter((deletion) => dateOfBranchesTakenBack(deletion) !== undefined),
  ];
  const wasHere = (pubkey: string) => {
    const deletedAt = repo.deletedAnnouncementTimestamps.get(pubkey);
    return (
      confirmedMaintainers.includes(pubkey) || (deletedAt !== undefined && isListedAt(pubkey, deletedAt))
    );
  };
  // Whose colleague has deleted the copy that linked them names people of the team all the same.
  const hasAnswered = (pubkey: string) =>
    recordsBy(repo, pubkey).some(({ subject }) => subject !== pubkey && wasHere(subject));
  const hasBelonged = (pubkey: string) =>
    provenSpans(roleHistory, "m", pubkey).length > 0 || hasAnswered(pubkey);
  // Who was invited by a clock that runs ahead may have signed before that time, by their own.
  const timesOf = ({ created_at }: NostrEvent) => [created_at, created_at + MOST_CLOCK_LEAD_SECONDS];
  const isCertain = (state: NostrEvent) =>
    timesOf(state).some((time) => isMaintainerAt(roleHistory, state.pubkey, time));
  const isOfTeam = (state: NostrEvent) => {
    const { pubkey, created_at } = state;
    if (isCertain(state)) return true;
    const end = leftAt(repo, pubkey);
    if (!isDatedAhead(state))
      return (
        end !== undefined && created_at <= end && timesOf(state).some((time) => isListedAt(pubkey, time))
      );
    // Such a date doesn't tell when that was. Who leads apart now, and is still listed, may have signed before.
    return isListedAt(pubkey, end ?? unixNow()) && (end !== undefined || hasBelonged(pubkey));
  };
  const ofInvited = states.filter(
    ({ pubkey }) => repo.invitedMaintainers.includes(pubkey) && !hasBelonged(pubkey),
  );
  // Whoever led apart then, or followed such a lead, pushed to that repository.
  const wasPushedHere = ({ pubkey, created_at }: NostrEvent) => {
    const leads = recordsBy(repo, pubkey).filter(
      (record) => record.role === "M" && roleRecordStateAt(record, created_at) === "active",
    );
    return leads.length === 0 || leads.some(({ subject }) => confirmedMaintainers.includes(subject));
  };
  const ofGone = states.filter((state) => state.created_at <= (leftAt(repo, state.pubkey) ?? 0));
  return {
    ofTeam: states.filter(isOfTeam),
    lastOfGone: newestEventOf(ofGone.filter((state) => isCertain(state) && wasPushedHere(state))),
    ofInvited,
    leftAt: (pubkey) => leftAt(repo, pubkey),
  };
}
