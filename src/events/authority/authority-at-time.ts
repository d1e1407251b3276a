import { unixNow } from "@/lib/newest-first";
import { confirmMutually } from "./confirmed-members";
import type { AuthorRoleHistory, RoleHistory } from "./role-history";
import { isMaintainerRole, type Role, roleKey, roleRecordStateAt } from "./role-record";
import { commonSpans, type RoleSpan, spansOf } from "./role-spans";

/** Whom one announcement listed at a certain time. */
interface RolesInForce {
  readonly leads: ReadonlySet<string>;
  /** Leads included. */
  readonly maintainers: ReadonlySet<string>;
  readonly moderators: ReadonlySet<string>;
  /** Whom it names as maintainers today. */
  readonly today: ReadonlySet<string>;
}

interface Authority {
  readonly maintainers: ReadonlySet<string>;
  /** Maintainers and moderators. */
  readonly members: ReadonlySet<string>;
}

const NOBODY: ReadonlySet<string> = new Set();
const NO_ROLES: RolesInForce = { leads: NOBODY, maintainers: NOBODY, moderators: NOBODY, today: NOBODY };

type RolesByAuthor = (author: string) => RolesInForce;

/** Of the maintainers and moderators only those whose own roles are known: nobody else can answer. */
function rolesInForceAt(
  { records, disputedKeys }: AuthorRoleHistory,
  time: number,
  known: ReadonlySet<string>,
): RolesInForce {
  const disputed = new Set(disputedKeys);
  const roles = { leads: new Set<string>(), maintainers: new Set<string>(), moderators: new Set<string>() };
  for (const record of records) {
    const { key, role, subject } = record;
    if ((role !== "M" && !known.has(subject)) || roleRecordStateAt(record, time) !== "active") continue;
    if (disputed.has(key)) continue;
    if (role === "M") roles.leads.add(subject);
    (isMaintainerRole(role) ? roles.maintainers : roles.moderators).add(subject);
  }
  const today = records.filter(({ role, isOpenEnded }) => isMaintainerRole(role) && isOpenEnded);
  return { ...roles, today: new Set(today.map(({ subject }) => subject)) };
}

/** The maintainer from whom the others were authorised: the self-declared lead, or the start where none is named. */
function leadFrom(start: string, rolesOf: RolesByAuthor): string | undefined {
  const visited = new Set<string>();
  let current = start;
  while (!visited.has(current)) {
    visited.add(current);
    const { leads, maintainers } = rolesOf(current);
    const [lead, ...others] = leads;
    if (lead === undefined) return current === start && maintainers.has(current) ? current : undefined;
    if (others.length > 0) return undefined;
    if (lead === current) return current;
    current = lead;
  }
  return undefined;
}

/** Everybody whom the start or somebody found from there lists, and who took the role up: of these, the candidates. */
function maintainersFrom(
  start: string,
  known: ReadonlySet<string>,
  candidates: ReadonlySet<string>,
  today: readonly string[],
  rolesOf: RolesByAuthor,
  wasColleagueOf: (pubkey: string, member: string) => boolean,
  /** No role has begun or ended since. */
  isNow: boolean,
): { readonly maintainers: ReadonlySet<string>; readonly belonged: ReadonlySet<string> } {
  const maintains = (pubkey: string) => rolesOf(pubkey).maintainers.has(pubkey);
  const isLead = (pubkey: string) => rolesOf(pubkey).leads.has(pubkey);
  const belonged = new Set<string>();
  const namesOneOf = (pubkey: string, isMeant: (member: string) => boolean) =>
    [...rolesOf(pubkey).maintainers].some(
      (member) => member !== pubkey && (isMeant(member) || belonged.has(member)),
    );
  let linked: ReadonlySet<string> | undefined; // only where somebody led apart
  const isListedMutually = (pubkey: string) => {
    const listBy = (member: string) => (maintains(member) ? rolesOf(member).maintainers : undefined);
    linked ??= new Set(confirmMutually(start, known, listBy));
    return linked.has(pubkey);
  };
  // Who leads today tells also of the time before they came. Who named nobody from here yet had colleagues without a say here:
  // nobody whom the lead named at that time, nor who belonged through others.
  const listOf = (pubkey: string) => {
    // Of two who led at the same time, one without the other, each brought in people of their own.
    const isLinked = isLead(pubkey)
      ? rolesOf(start).leads.has(pubkey) || isListedMutually(pubkey)
      : namesOneOf(pubkey, (member) => rolesOf(start).maintainers.has(member));
    return pubkey === start || (maintains(pubkey) && isLinked) ? rolesOf(pubkey).maintainers : undefined;
  };
  // Since when somebody names a colleague says nothing of their own role: they may have changed the lead whom they follow.
  const answerOf = (pubkey: string) => {
    const own = rolesOf(pubkey);
    if (!maintains(pubkey)) return undefined;
    // In the past also who led, and who listed that lead or followed somebody of the team, whomever these follow by now.
    const hadAnswered =
      !isNow &&
      ([...rolesOf(start).leads].some((lead) => own.maintainers.has(lead)) ||
        (!isLead(pubkey) && namesOneOf(pubkey, (member) => wasColleagueOf(pubkey, member))));
    const isHere = hadAnswered || today.some((member) => member !== pubkey && own.today.has(member));
    return { has: (member: string) => isHere || own.maintainers.has(member) || own.today.has(member) };
  };
  let before: number;
  // Somebody may be found before the only colleague whom they name.
  do {
    before = belonged.size;
    for (const member of confirmMutually(start, known, listOf, answerOf)) belonged.add(member);
  } while (belonged.size > before);
  // Whom the lead had removed, and a colleague kept, could still be answered, and brought in nobody.
  const hasAnswered = (pubkey: string) => (belonged.has(pubkey) ? belonged : undefined);
  const found = new Set(confirmMutually(start, candidates, listOf, hasAnswered));
  if (!maintains(start)) found.delete(start);
  return { maintainers: found, belonged };
}

/** Who has named somebody of the team at any time. Others were merely invited, also where they name each other. */
function everAnswered(
  { authorHistories }: RoleHistory,
  start: string,
  known: ReadonlySet<string>,
): ReadonlySet<string> {
  const named = new Map(
    authorHistories.map(({ author, records }) => [
      author,
      new Set(records.filter(({ role }) => isMaintainerRole(role)).map(({ subject }) => subject)),
    ]),
  );
  return new Set(confirmMutually(start, known, (pubkey) => named.get(pubkey)));
}

/**
 * Who counted at a time, the list of today's lead tells: whoever else maintains the repository, or led it once, could
 * silence everybody by what they write of the past. Others only say when they held a role themselves, and whom they
 * brought in. At 50 B took the lead from A, who took it back at 80 and removed B at 90:
 *
 *     A   M A 0 50 80 | M B 50 80 | m A 50 80 | m B 10 90 | m C 20
 *     B   M A 10 50 | M B 50 | m B 10
 *     C   M A 20 50 80 | M B 50 80 | m C 20
 *
 * At 60 all three counted. By writing their announcement anew, B takes nobody's decisions back but their own, and those of
 * whom only they had brought in.
 */
function authorityAt(history: RoleHistory, time: number, isNow: boolean): Authority {
  const known = new Set(history.authorHistories.map(({ author }) => author));
  const roles = new Map(
    history.authorHistories.map((author) => [author.author, rolesInForceAt(author, time, known)]),
  );
  const rolesOf: RolesByAuthor = (author) => roles.get(author) ?? NO_ROLES;
  // A copy that leads to nobody any more has no team, not even in the past, until somebody carries the repository on.
  const { selectedMaintainer: selected, currentConfirmedMaintainers: today } = history;
  const start = today.includes(selected) ? selected : (leadFrom(selected, rolesOf) ?? today[0]);
  if (start === undefined) return { maintainers: NOBODY, members: NOBODY };
  // Whom today's lead names at any time counted when that list says so, and whom it doesn't name when a colleague's does.
  const word = history.authorHistories.find(({ author }) => author === start);
  const named = new Set([...(word?.records.map(({ key }) => key) ?? []), ...(word?.disputedKeys ?? [])]);
  const isNamed = (pubkey: string, ...as: Role[]) => as.some((role) => named.has(roleKey(role, pubkey)));
  const candidatesFor = (inForce: ReadonlySet<string>, ...as: Role[]) =>
    new Set([...known].filter((pubkey) => inForce.has(pubkey) || !isNamed(pubkey, ...as)));
  const maintainerCandidates = candidatesFor(rolesOf(start).maintainers, "M", "m");
  const moderatorCandidates = candidatesFor(rolesOf(start).moderators, "o");
  let answering: ReadonlySet<string> | undefined; // most times nobody asks
  const hasAnswered = (pubkey: string) => {
    answering ??= everAnswered(history, start, known);
    return answering.has(pubkey);
  };
  // Whose copy is gone can't tell any more whether they had answered.
  const isOfTeam = (pubkey: string) =>
    isNamed(pubkey, "M", "m") && (!known.has(pubkey) || hasAnswered(pubkey));
  const listedSpans = (pubkey: string) =>
    spansOf(word?.records.filter(({ role, subject }) => isMaintainerRole(role) && subject === pubkey) ?? []);
  // Whom the lead has invited only after somebody had gone answers nobody here by following that one.
  const wasColleagueOf = (pubkey: string, member: string) =>
    isOfTeam(member) &&
    (!isNamed(pubkey, "M", "m") ||
      commonSpans(listedSpans(pubkey), listedSpans(member)).some(([since]) => since <= time));
  const { maintainers, belonged } = maintainersFrom(
    start,
    known,
    maintainerCandidates,
    today,
    rolesOf,
    wasColleagueOf,
    isNow,
  );

  const members = new Set(maintainers);
  // Also whom the lead had removed, and a colleague kept, could be answered.
  const present = new Set([...belonged, ...today]);
  for (const candidate of moderatorCandidates) {
    const own = rolesOf(candidate);
    const isListed = [start, ...maintainers].some((pubkey) => rolesOf(pubkey).moderators.has(candidate));
    const listsMember = [...members, ...present].some(
      (member) =>
        member !== candidate &&
        (own.maintainers.has(member) || own.today.has(member) || own.moderators.has(member)),
    );
    // Who leads a copy of their own, or follows such a lead, moderates that one.
    const lead = leadFrom(candidate, rolesOf);
    const isHere = lead === undefined || present.has(lead);
    if (isListed && listsMember && isHere && own.moderators.has(candidate)) members.add(candidate);
  }
  return { maintainers, members };
}

/** Authority changes only where an interval of some record starts or ends, so there is one answer between two. */
class AuthorityTimeline {
  private readonly changes: readonly number[];
  /** The time now becomes the past as soon as a role begins or ends that was dated ahead. */
  private readonly answers = { past: new Map<number, Authority>(), now: new Map<number, Authority>() };

  constructor(private readonly history: RoleHistory) {
    const records = history.authorHistories.flatMap((author) => author.records);
    const times = new Set(
      records.flatMap(({ boundaries }) => boundaries.filter((b) => typeof b === "number")),
    );
    this.changes = [...times].sort((a, b) => a - b);
  }

  at(time: number): Authority {
    const interval = this.intervalOf(time);
    const isNow = (this.changes[interval] ?? Number.POSITIVE_INFINITY) > unixNow();
    const answers = this.answers[isNow ? "now" : "past"];
    let answer = answers.get(interval);
    if (!answer) {
      answer = authorityAt(this.history, time, isNow);
      answers.set(interval, answer);
    }
    return answer;
  }

  spansOf(pubkey: string, among: keyof Authority): RoleSpan[] {
    const times = [0, ...this.changes.filter((time) => time > 0)];
    const spans: RoleSpan[] = [];
    for (const [position, start] of times.entries()) {
      if (!this.at(start)[among].has(pubkey)) continue;
      const end = times[position + 1] ?? Number.POSITIVE_INFINITY;
      const last = spans.at(-1);
      if (last?.[1] === start) spans.splice(-1, 1, [last[0], end]);
      else spans.push([start, end]);
    }
    return spans;
  }

  /** How many changes lie at or before the time. */
  private intervalOf(time: number): number {
    let low = 0;
    let high = this.changes.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if ((this.changes[middle] ?? 0) <= time) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}

const timelines = new WeakMap<RoleHistory, AuthorityTimeline>();

function timelineOf(history: RoleHistory): AuthorityTimeline {
  let timeline = timelines.get(history);
  if (!timeline) {
    timeline = new AuthorityTimeline(history);
    timelines.set(history, timeline);
  }
  return timeline;
}

/** Everybody who might act for the repository at the time: maintainers and moderators. */
export function authorisedMembersAt(history: RoleHistory, time: number): ReadonlySet<string> {
  return timelineOf(history).at(time).members;
}

export function maintainerAuthorityAt(history: RoleHistory, time: number): ReadonlySet<string> {
  return timelineOf(history).at(time).maintainers;
}

/** When somebody truly had the rights of a role, whatever they or a colleague write about it. */
export function provenSpans(history: RoleHistory, role: Role, pubkey: string): readonly RoleSpan[] {
  return timelineOf(history).spansOf(pubkey, isMaintainerRole(role) ? "maintainers" : "members");
}

export function isAuthorisedAt(history: RoleHistory | undefined, pubkey: string, time: number): boolean {
  return history !== undefined && authorisedMembersAt(history, time).has(pubkey);
}

export function isMaintainerAt(history: RoleHistory | undefined, pubkey: string, time: number): boolean {
  return history !== undefined && maintainerAuthorityAt(history, time).has(pubkey);
}
