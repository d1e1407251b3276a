import type { NostrEvent } from "nostr-tools/pure";
import { isMaintainerAt, provenSpans } from "@/events/authority/authority-at-time";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isMaintainerRole, type RoleRecord, roleRecordStateAt } from "@/events/authority/role-record";
import { leadsOwnAgain } from "@/events/authority/role-spans";

import { dateOfBranchesTakenBack } from "@/events/discussion/deletion-request";
import { getGraspCloneUrlHost } from "@/lib/grasp-clone-url";
import { groupBy } from "@/lib/group-by";
import {
  isDatedAhead,
  isNewerEvent,
  MOST_CLOCK_LEAD_SECONDS,
  newestEventOf,
  unixNow,
} from "@/lib/newest-first";
import { isBranchOrTag, type RefName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { unique, without } from "@/lib/sets";
import { getRepoCloneUrls } from "./announcement";
import { getStateRefs, type PlacedRef } from "./state-event";

// The state that counts may know nothing of what somebody had pushed who is gone, and git servers drop what the next one doesn't
// name. Whatever signs a new state asks here what stands on the servers beside it.

/** What a GRASP server has for one maintainer's copy; undefined when it doesn't tell. */
interface ServedCopy {
  readonly cloneUrl: string;
  readonly refs: ReadonlyMap<RefName, Omit<PlacedRef, "name">> | undefined;
  readonly isOfLead: boolean;
}

/** Without the servers that moderators bring along: these are read from, and have no say about branches. */
export function servedCopies(
  { graspCloneUrls, cloneUrlProvenance, confirmedModerators, leadResolution }: RepositoryView,
  refsAt: (cloneUrl: string, place: number) => ServedCopy["refs"],
): ServedCopy[] {
  const urlsOf = (people: readonly (string | undefined)[]) =>
    new Set(cloneUrlProvenance.flatMap(({ pubkey, value }) => (people.includes(pubkey) ? value : [])));
  const ofLead = urlsOf([leadResolution.leadMaintainer]);
  const ofModerators = urlsOf(confirmedModerators);
  return graspCloneUrls.flatMap((cloneUrl, place) =>
    ofModerators.has(cloneUrl)
      ? []
      : { cloneUrl, refs: refsAt(cloneUrl, place), isOfLead: ofLead.has(cloneUrl) },
  );
}

/**
 * The signed branches and tags that the git servers of one maintainer have, who takes them along, and those of the other
 * maintainers lack. Nothing while one of these hasn't told.
 */
export function findRefsOnlyAt(
  owner: string,
  state: NostrEvent | undefined,
  { confirmedAnnouncements, confirmedMaintainers, cloneUrls, leadResolution }: RepositoryView,
  refsAt: (cloneUrl: string) => ServedCopy["refs"],
): RefName[] {
  // Several people may name the same server.
  const urlsOf = (announcement: NostrEvent) =>
    getRepoCloneUrls(announcement).filter((url) => cloneUrls.includes(url));
  const ofOthers = confirmedAnnouncements
    .filter(({ pubkey }) => pubkey !== owner && confirmedMaintainers.includes(pubkey))
    .map(urlsOf)
    .filter((urls) => urls.length > 0);
  if (!state || ofOthers.flat().some((url) => refsAt(url) === undefined)) return [];
  const commitsAt = (urls: readonly string[]) =>
    new Set(urls.flatMap((url) => Array.from(refsAt(url)?.values() ?? [], ({ commitId }) => commitId)));
  // Without their lead, each goes on with their own copy: what a single one of them lacks, they lose.
  const isEachAlone = leadResolution.leadMaintainer === owner && ofOthers.length > 0;
  const remaining = (isEachAlone ? ofOthers : [ofOthers.flat()]).map(commitsAt);
  const here = commitsAt(confirmedAnnouncements.filter(({ pubkey }) => pubkey === owner).flatMap(urlsOf));
  return getStateRefs(state).flatMap(({ name, commitId }) =>
    here.has(commitId) && remaining.some((commits) => !commits.has(commitId)) ? name : [],
  );
}

type SignersOf = Pick<
  RepositoryView,
  "confirmedMaintainers" | "deletedAnnouncementTimestamps" | "roleHistory"
>;

/**
 * Whether others may have pushed what the latest state doesn't name: a deleted copy takes along what its owner signed, and who
 * has just come knew nothing of what was pushed at the same moment.
 */
export function mayLackBranches(repo: SignersOf, latest: NostrEvent | undefined): boolean {
  if (!latest || isDatedAhead(latest)) return true; // nobody knows when it was signed
  const since = latest.created_at - MOST_CLOCK_LEAD_SECONDS;
  if ([...repo.deletedAnnouncementTimestamps.values()].some((time) => time >= since)) return true;
  const records = repo.roleHistory.authorHistories
    .flatMap((author) => author.records)
    .filter(({ role }) => isMaintainerRole(role));
  const isHere = (pubkey: string) => repo.confirmedMaintainers.includes(pubkey);
  return records.some(({ author, subject, role, boundaries, isOpenEnded }) => {
    const isOwnRole = author === latest.pubkey && (role === "M" || subject === author);
    // The first time is that of an invitation. After it they were gone, if only for a while.
    if (boundaries.slice(isOwnRole ? 0 : 1).some((time) => time === "defer" || time >= since)) return true;
    // Who is listed, and maintains another copy, goes on alone; since when, nobody says.
    const isApart = isOpenEnded && isHere(author) && !isHere(subject);
    return (
      isApart && records.some((own) => own.author === subject && own.subject === subject && own.isOpenEnded)
    );
  });
}

/** A branch or tag that somebody who is gone had signed. */
interface RefToKeep extends PlacedRef {
  /**
   * Kept only where some server has its commit, and that is built on this one: what the latest state has for it, and some
   * servers as well, or may, which lag behind or are ahead. Where no server has the ref any more, that is its own commit.
   */
  readonly ifBuiltOn?: string;
  /** Only one server says so, and others that could contradict it don't answer. */
  readonly isUnconfirmed?: boolean;
}

/** What people signed of the branches, beside the latest state. */
export interface SignedBranches {
  /** Those of people who belonged here as they signed. */
  readonly ofTeam: readonly NostrEvent[];
  /** The newest of these whose author has left since, and maintained the repository then without a doubt. */
  readonly lastOfGone?: NostrEvent | undefined;
  /**
   * Of whom somebody lists who never belonged here, or leads a repository of their own again. Many git servers go by the lists
   * alone, and follow them.
   */
  readonly ofInvited: readonly NostrEvent[];
  /** When somebody deleted their copy or ended their role. */
  readonly leftAt: (pubkey: string) => number | undefined;
}

/**
 * Which of these states somebody signed who belonged here then. Of whoever has left, and taken along that they had accepted,
 * their colleagues' lists tell: git servers go by these, too.
 */
export function sortSignedBranches(repo: RepositoryView, states: readonly NostrEvent[]): SignedBranches {
  const { roleHistory, confirmedMaintainers, deletedAnnouncementTimestamps: deletedAt } = repo;
  const listOf = (author: string) =>
    roleHistory.authorHistories.find((each) => each.author === author)?.records ?? [];
  const maintainersOn = (author: string, time: number) =>
    listOf(author).filter(
      (record) => isMaintainerRole(record.role) && roleRecordStateAt(record, time) === "active",
    );

  const leftAt = (pubkey: string) => {
    const own = listOf(pubkey).filter(({ role, subject }) => isMaintainerRole(role) && subject === pubkey);
    const hasEnded = own.length > 0 && own.every(({ isOpenEnded }) => !isOpenEnded);
    const end = hasEnded ? Math.max(...own.map(({ boundaries }) => Number(boundaries.at(-1)))) : undefined;
    return deletedAt.get(pubkey) ?? end;
  };
  const isListedAt = (pubkey: string, time: number) =>
    confirmedMaintainers.some((author) =>
      maintainersOn(author, time).some(({ subject }) => subject === pubkey),
    );
  // Whose colleague has deleted the copy that linked them names people of the team all the same.
  const wasHere = (pubkey: string) => {
    const end = deletedAt.get(pubkey);
    return confirmedMaintainers.includes(pubkey) || (end !== undefined && isListedAt(pubkey, end));
  };
  const hasBelonged = (pubkey: string) =>
    provenSpans(roleHistory, "m", pubkey).length > 0 ||
    listOf(pubkey).some(({ subject }) => subject !== pubkey && wasHere(subject));

  // Who was invited by a clock that runs ahead may have signed before that time, by their own.
  const timesOf = ({ created_at }: NostrEvent) => [created_at, created_at + MOST_CLOCK_LEAD_SECONDS];
  const isProven = (state: NostrEvent) =>
    timesOf(state).some((time) => isMaintainerAt(roleHistory, state.pubkey, time));
  const isFromBeforeLeaving = ({ pubkey, created_at }: NostrEvent) =>
    created_at <= (leftAt(pubkey) ?? Number.NEGATIVE_INFINITY);
  const isOfTeam = (state: NostrEvent) => {
    const { pubkey } = state;
    if (isProven(state)) return true;
    if (!isDatedAhead(state))
      return isFromBeforeLeaving(state) && timesOf(state).some((time) => isListedAt(pubkey, time));
    // Such a date doesn't tell when that was. Who leads apart now, and is still listed, may have signed before.
    const end = leftAt(pubkey);
    return isListedAt(pubkey, end ?? unixNow()) && (end !== undefined || hasBelonged(pubkey));
  };
  /** And not to a repository that they led apart, or that belonged to another lead. */
  const wasPushedHere = ({ pubkey, created_at }: NostrEvent) => {
    // Whoever led then may be gone as well: of them, today's lead tells.
    const leads = maintainersOn(repo.leadResolution.leadMaintainer ?? "", created_at).filter(isLead);
    const ofTeam = [...confirmedMaintainers, ...leads.map(({ subject }) => subject)];
    const namesNoLead = !listOf(pubkey).some(isLead); // as before there were roles
    return namesNoLead || maintainersOn(pubkey, created_at).some(({ subject }) => ofTeam.includes(subject));
  };
  return {
    ofTeam: states.filter(isOfTeam),
    lastOfGone: newestEventOf(
      states.filter((state) => isFromBeforeLeaving(state) && isProven(state) && wasPushedHere(state)),
    ),
    ofInvited: states.filter(
      ({ pubkey }) =>
        (repo.invitedMaintainers.includes(pubkey) && !hasBelonged(pubkey)) ||
        (!confirmedMaintainers.includes(pubkey) && leadsOwnAgain(pubkey, listOf(pubkey))),
    ),
    leftAt,
  };
}

const isLead = ({ role }: RoleRecord) => role === "M";

/** Whether the latest state may have been signed without knowing of another one. Of two in the same second, neither knew. */
function mayBeUnknownTo(latest: NostrEvent, state: NostrEvent, leftAt: number | undefined): boolean {
  const takenBack = dateOfBranchesTakenBack(state);
  const signed = { created_at: takenBack ?? state.created_at };
  const isLater = signed.created_at >= latest.created_at;
  if (isDatedAhead(latest)) return isLater || !isDatedAhead(signed);
  // Such a date doesn't tell when that was, but for whoever has gone since.
  const end = takenBack === undefined ? leftAt : state.created_at;
  const isFromBefore = end !== undefined && end + MOST_CLOCK_LEAD_SECONDS < latest.created_at;
  return isLater && !(isDatedAhead(signed) && isFromBefore);
}

/** Whether a git server has nothing but what a state names, some of which may never have been pushed. */
function hasOnly(refs: ServedCopy["refs"], state: NostrEvent): boolean {
  const signed = new Map(getStateRefs(state).map((ref) => [ref.name, objectIdOf(ref)]));
  return Array.from(refs ?? []).every(
    ([name, place]) => !isBranchOrTag(name) || signed.get(name) === objectIdOf(place),
  );
}

const keyOf = ({ name, ...place }: PlacedRef) => `${name} ${objectIdOf(place)}`;

const hostsOf = (copies: readonly ServedCopy[]) =>
  unique(copies.map(({ cloneUrl }) => getGraspCloneUrlHost(cloneUrl)));

/** Which git servers tell of the branches of this team, and whether that can be believed. */
function hearServers(
  copies: readonly ServedCopy[],
  ofTeam: readonly NostrEvent[],
  ofInvited: readonly NostrEvent[],
) {
  const telling = copies.filter(({ refs }) => refs?.size); // nobody has pushed to a new server yet
  const witnesses = telling.filter(({ refs }) => {
    const isAsIn = (state: NostrEvent) => hasOnly(refs, state);
    return ofTeam.some(isAsIn) || !ofInvited.some(isAsIn);
  });
  return {
    telling,
    witnesses,
    isSomeSilent: hostsOf(copies.filter(({ refs }) => refs)).length < hostsOf(copies).length,
    /**
     * On one server, the copy of who has just come may still be what they had before, or lack what others had pushed. That of
     * the lead never was anybody else's.
     */
    isPushed: (saying: readonly ServedCopy[]) =>
      2 * hostsOf(saying).length > hostsOf(telling).length &&
      (2 * saying.length > telling.length || saying.some(({ isOfLead }) => isOfLead)),
  };
}

/**
 * The state whose branches and tags servers may have dropped: one that follows somebody else has, and others go back to what
 * counts as soon as whoever signed last is gone.
 */
function findDroppedState(
  latest: NostrEvent | undefined,
  since: readonly NostrEvent[],
  lastOfGone: NostrEvent | undefined,
  isFollowingOthers: boolean,
): NostrEvent | undefined {
  if (isFollowingOthers) return newestEventOf(since);
  const isLast = latest && lastOfGone && !isDatedAhead(lastOfGone) && isNewerEvent(lastOfGone, latest);
  return isLast ? lastOfGone : undefined;
}

/**
 * What the next state has to name though the latest one doesn't, or has it elsewhere. GRASP servers take only what was
 * signed, but each of them may lie, or sleep: what more than half of them have was pushed, unless they follow somebody who
 * never belonged here or leads their own again, and what somebody signed after the latest state. What was signed before it
 * and isn't in it was deleted.
 */
export function findRefsToKeep(
  latest: NostrEvent | undefined,
  copies: readonly ServedCopy[],
  { ofTeam, lastOfGone, ofInvited, leftAt }: SignedBranches,
): RefToKeep[] {
  const since = ofTeam.filter((state) => !latest || mayBeUnknownTo(latest, state, leftAt(state.pubkey)));
  const wasSigned = new Set(since.flatMap(getStateRefs).map(keyOf));
  // Servers may not have heard yet of what was signed just now, or wait for its push.
  const isUnderWay =
    latest && !isDatedAhead(latest) && latest.created_at > unixNow() - MOST_CLOCK_LEAD_SECONDS;

  const own = latest ? [latest, ...ofTeam] : ofTeam;
  const { telling, witnesses, isSomeSilent, isPushed } = hearServers(copies, own, ofInvited);
  const served = telling.flatMap((copy) =>
    Array.from(copy.refs ?? [], ([name, place]) => ({ ref: { name, ...place }, copy })),
  );
  const droppedState = findDroppedState(latest, since, lastOfGone, witnesses.length < telling.length);
  const dropped = (droppedState ? getStateRefs(droppedState) : []).map((ref) => ({ ref, copy: undefined }));
  const agreeing = groupBy(
    [...served, ...dropped].filter(({ ref }) => isBranchOrTag(ref.name)),
    ({ ref }) => keyOf(ref),
  );

  const signed = new Map((latest ? getStateRefs(latest) : []).map((ref) => [ref.name, ref]));
  const asSigned = new Set(Array.from(signed.values(), keyOf));
  const others = [...agreeing].filter(([key]) => !asSigned.has(key));
  // The lead's copy has the last word.
  const ofLead = others.filter(([, group]) => group.some(({ copy }) => copy?.isOfLead));
  const kept = new Map<RefName, RefToKeep>();
  for (const [key, group] of [...without(others, ofLead), ...ofLead]) {
    const { ref } = group[0];
    const other = signed.get(ref.name);
    const saying = group.flatMap(({ copy }) => (copy && witnesses.includes(copy) ? copy : []));
    const isProven = wasSigned.has(key);
    const isBelieved = isPushed(saying) && !(isUnderWay && !other);
    if (!isBelieved && (kept.has(ref.name) || !isProven)) continue;
    const isContested = other && (isSomeSilent || isUnderWay || agreeing.has(keyOf(other)));
    const isServed = group.some(({ copy }) => copy);
    const ifBuiltOn = isContested ? other.commitId : isServed ? undefined : ref.commitId;
    kept.set(ref.name, {
      ...ref,
      ...(ifBuiltOn !== undefined && { ifBuiltOn }),
      ...(isSomeSilent && hostsOf(saying).length === 1 && !isProven && { isUnconfirmed: true }),
    });
  }
  return [...kept.values()];
}
