import type { NostrEvent } from "applesauce-core/helpers/event";
import { isMaintainerAt, provenSpans } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isMaintainerRole, roleRecordStateAt } from "@/events/authority/role-record";
import { repoCoordinate } from "@/events/coordinates";
import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import type { SignedBranches } from "@/events/repository/standing-branches";
import { isDatedAhead, MOST_CLOCK_LEAD_SECONDS, newestEventOf, unixNow } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";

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

/** Whether somebody pushed to this repository, and not to one that they led apart, or that belonged to another lead. */
function wasPushedHere(repo: RepositoryView, { pubkey, created_at }: NostrEvent): boolean {
  const namedBy = (author: string) =>
    recordsBy(repo, author).filter(
      (record) => isMaintainerRole(record.role) && roleRecordStateAt(record, created_at) === "active",
    );
  // Whoever led then may be gone as well: of them, today's lead tells.
  const { leadMaintainer } = repo.leadResolution;
  const formerLeads = namedBy(leadMaintainer ?? "").filter(({ role }) => role === "M");
  const ofTeam = [...repo.confirmedMaintainers, ...formerLeads.map(({ subject }) => subject)];
  const namesNoLead = recordsBy(repo, pubkey).every(({ role }) => role !== "M"); // as before there were roles
  return namesNoLead || namedBy(pubkey).some(({ subject }) => ofTeam.includes(subject));
}

/**
 * What people signed while they maintained the repository, who may be gone by now, and what people did whom somebody has only
 * invited. Whoever left may have taken along that they had accepted: of them their colleagues' lists tell.
 */
export function findEarlierStates(repo: RepositoryView): SignedBranches {
  const { identifier, historyPubkeys, confirmedMaintainers, roleHistory } = repo;
  const addresses = historyPubkeys.map((pubkey) => repoCoordinate(pubkey, identifier));
  const deletions = deletionTombstones.find([{ authors: [...historyPubkeys], "#a": addresses }]);
  const states = [
    ...findRepositoryStates(identifier, historyPubkeys),
    // These say where the branches were if their author had dated them too far ahead.
    ...deletions.filter((deletion) => dateOfBranchesTakenBack(deletion) !== undefined),
  ];

  const listings = roleHistory.authorHistories
    .filter(({ author }) => confirmedMaintainers.includes(author))
    .flatMap(({ records }) => records.filter(({ role }) => isMaintainerRole(role)));
  const isListedAt = (pubkey: string, time: number) =>
    listings.some((record) => record.subject === pubkey && roleRecordStateAt(record, time) === "active");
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
  const isFromBeforeLeaving = ({ pubkey, created_at }: NostrEvent) =>
    created_at <= (leftAt(repo, pubkey) ?? Number.NEGATIVE_INFINITY);
  const isOfTeam = (state: NostrEvent) => {
    const { pubkey } = state;
    if (isCertain(state)) return true;
    if (!isDatedAhead(state))
      return isFromBeforeLeaving(state) && timesOf(state).some((time) => isListedAt(pubkey, time));
    // Such a date doesn't tell when that was. Who leads apart now, and is still listed, may have signed before.
    const end = leftAt(repo, pubkey);
    return isListedAt(pubkey, end ?? unixNow()) && (end !== undefined || hasBelonged(pubkey));
  };
  return {
    ofTeam: states.filter(isOfTeam),
    lastOfGone: newestEventOf(
      states.filter((state) => isFromBeforeLeaving(state) && isCertain(state) && wasPushedHere(repo, state)),
    ),
    ofInvited: states.filter(
      ({ pubkey }) => repo.invitedMaintainers.includes(pubkey) && !hasBelonged(pubkey),
    ),
    leftAt: (pubkey) => leftAt(repo, pubkey),
  };
}
