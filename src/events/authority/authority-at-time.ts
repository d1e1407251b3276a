import { unixNow } from "@/lib/newest-first";
import { confirmMutually } from "./confirmed-members";
import { followLeads } from "./lead-maintainer";
import type { AuthorRoleHistory, RoleHistory } from "./role-history";
import { isMaintainerRole, type Role, roleKey, roleRecordStateAt } from "./role-record";
import { commonSpans, type RoleSpan, spansOf } from "./role-spans";

type People = ReadonlySet<string>;

interface Authority {
  readonly maintainers: People;
  /** Maintainers and moderators. */
  readonly members: People;
}

const NOBODY: People = new Set();
const EVERYBODY = { has: () => true };

/** Whom one announcement listed at a certain time. */
interface ListAt {
  readonly leads: People;
  /** Leads included. */
  readonly maintainers: People;
  readonly moderators: People;
  /** Whom it names as maintainers today. */
  readonly today: People;
}

const EMPTY_LIST: ListAt = { leads: NOBODY, maintainers: NOBODY, moderators: NOBODY, today: NOBODY };

type ListOf = (author: string) => ListAt;

/** Of the maintainers and moderators only those who have a list themselves: nobody else can answer. */
function readListAt({ records, disputedKeys }: AuthorRoleHistory, time: number, authors: People): ListAt {
  const list = { leads: new Set<string>(), maintainers: new Set<string>(), moderators: new Set<string>() };
  for (const record of records) {
    const { key, role, subject } = record;
    if ((role !== "M" && !authors.has(subject)) || roleRecordStateAt(record, time) !== "active") continue;
    if (disputedKeys.includes(key)) continue;
    if (role === "M") list.leads.add(subject);
    (isMaintainerRole(role) ? list.maintainers : list.moderators).add(subject);
  }
  const today = records.filter(({ role, isOpenEnded }) => isMaintainerRole(role) && isOpenEnded);
  return { ...list, today: new Set(today.map(({ subject }) => subject)) };
}

/** The maintainer from whom the others were authorised: the self-declared lead, or the start where none is named. */
function leadFrom(start: string, listOf: ListOf): string | undefined {
  const { lead } = followLeads(start, (author) => [...listOf(author).leads]);
  return lead !== undefined && listOf(lead).maintainers.has(lead) ? lead : undefined;
}

/** Who has named somebody of the team at any time. Others were merely invited, also where they name each other. */
function everAnswered({ authorHistories }: RoleHistory, lead: string, authors: People): People {
  const named = new Map(
    authorHistories.map(({ author, records }) => [
      author,
      new Set(records.filter(({ role }) => isMaintainerRole(role)).map(({ subject }) => subject)),
    ]),
  );
  return new Set(confirmMutually(lead, authors, (author) => named.get(author)));
}

/** What today's lead says of the past: of whom their list never names, colleagues' lists tell. */
function wordOfLead(history: RoleHistory, lead: string, authors: People) {
  const own = history.authorHistories.find(({ author }) => author === lead);
  const keys = new Set([...(own?.records.map(({ key }) => key) ?? []), ...(own?.disputedKeys ?? [])]);
  const names = (person: string, ...as: Role[]) => as.some((role) => keys.has(roleKey(role, person)));
  const spansOfMaintainer = (person: string) =>
    spansOf(own?.records.filter(({ role, subject }) => isMaintainerRole(role) && subject === person) ?? []);
  let answering: People | undefined; // most times nobody asks
  const hasAnswered = (person: string) => {
    answering ??= everAnswered(history, lead, authors);
    return answering.has(person);
  };
  return {
    /** Those whom nothing in the list keeps from having had the role at a time when these had it. */
    allowed: (inForce: People, ...as: Role[]) =>
      new Set([...authors].filter((person) => inForce.has(person) || !names(person, ...as))),
    /** Whether somebody could answer this member, who may have gone since. */
    wasColleagueOf: (person: string, member: string, time: number) =>
      names(member, "M", "m") &&
      // Whose copy is gone can't tell any more whether they had answered.
      (!authors.has(member) || hasAnswered(member)) &&
      // Whom the lead has invited only after somebody had gone answers nobody here by following that one.
      (!names(person, "M", "m") ||
        commonSpans(spansOfMaintainer(person), spansOfMaintainer(member)).some(([since]) => since <= time)),
  };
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
function authorityAt(
  history: RoleHistory,
  time: number,
  /** No role has begun or ended since. */
  isNow: boolean,
): Authority {
  const { authorHistories, selectedMaintainer: selected, currentConfirmedMaintainers: today } = history;
  const authors = new Set(authorHistories.map(({ author }) => author));
  const lists = new Map(authorHistories.map((each) => [each.author, readListAt(each, time, authors)]));
  const listOf: ListOf = (author) => lists.get(author) ?? EMPTY_LIST;
  // A copy that leads to nobody any more has no team, not even in the past, until somebody carries the repository on.
  const lead = today.includes(selected) ? selected : (leadFrom(selected, listOf) ?? today[0]);
  if (lead === undefined) return { maintainers: NOBODY, members: NOBODY };
  const ofLead = listOf(lead);
  const word = wordOfLead(history, lead, authors);

  /** Who belonged here, also whom the lead had removed and a colleague kept. */
  const present = new Set<string>();
  const saysToMaintain = (person: string) => listOf(person).maintainers.has(person);
  const saysToLead = (person: string) => listOf(person).leads.has(person);
  const listsOneOf = (person: string, isMeant: (other: string) => boolean) =>
    [...listOf(person).maintainers].some(
      (other) => other !== person && (isMeant(other) || present.has(other)),
    );
  let mutual: People | undefined; // only where somebody led apart
  const isListedMutually = (person: string) => {
    const listBy = (author: string) => (saysToMaintain(author) ? listOf(author).maintainers : undefined);
    mutual ??= new Set(confirmMutually(lead, authors, listBy));
    return mutual.has(person);
  };

  /** Whether this person brought in others here. Who leads today tells also of the time before they came. */
  const listCounts = (person: string) => {
    if (person === lead || !saysToMaintain(person)) return person === lead;
    // Of two who led at the same time, one without the other, each brought in people of their own.
    if (saysToLead(person)) return ofLead.leads.has(person) || isListedMutually(person);
    // Who listed nobody from here yet had colleagues without a say here.
    return listsOneOf(person, (other) => ofLead.maintainers.has(other));
  };
  const countingListOf = (person: string) => (listCounts(person) ? listOf(person).maintainers : undefined);

  // In the past also who led, and who listed that lead or followed somebody of the team, whomever these follow by now.
  const hadAnswered = (person: string) =>
    [...ofLead.leads].some((former) => listOf(person).maintainers.has(former)) ||
    (!saysToLead(person) && listsOneOf(person, (other) => word.wasColleagueOf(person, other, time)));
  // Since when somebody names a colleague says nothing of their own role: they may have changed the lead whom they follow.
  const answerOf = (person: string) => {
    const own = listOf(person);
    if (!own.maintainers.has(person)) return undefined;
    const isHere = today.some((other) => other !== person && own.today.has(other));
    if (isHere || (!isNow && hadAnswered(person))) return EVERYBODY;
    return { has: (other: string) => own.maintainers.has(other) || own.today.has(other) };
  };
  let before: number;
  // Somebody may be found before the only colleague whom they list.
  do {
    before = present.size;
    for (const person of confirmMutually(lead, authors, countingListOf, answerOf)) present.add(person);
  } while (present.size > before);

  // Whom the lead had removed, and a colleague kept, could still be answered, and brought in nobody.
  const isPresent = (person: string) => (present.has(person) ? EVERYBODY : undefined);
  const maintainers = new Set(
    confirmMutually(lead, word.allowed(ofLead.maintainers, "M", "m"), countingListOf, isPresent),
  );
  if (!saysToMaintain(lead)) maintainers.delete(lead);

  const members = new Set(maintainers);
  for (const person of word.allowed(ofLead.moderators, "o")) {
    const own = listOf(person);
    const isListed = [lead, ...maintainers].some((author) => listOf(author).moderators.has(person));
    const hasAnswered = [...members, ...present, ...today].some(
      (other) =>
        other !== person && (own.maintainers.has(other) || own.today.has(other) || own.moderators.has(other)),
    );
    // Who leads a copy of their own, or follows such a lead, moderates that one.
    const followed = leadFrom(person, listOf);
    const isHere = followed === undefined || present.has(followed) || today.includes(followed);
    if (isListed && hasAnswered && isHere && own.moderators.has(person)) members.add(person);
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
