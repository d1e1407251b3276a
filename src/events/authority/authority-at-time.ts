import { confirmUntilStable } from "./maintainer-graph";
import type { AuthorRoleHistory, RoleHistory } from "./role-history";
import { isMaintainerRole, type RoleRecord, roleKey, roleRecordStateAt } from "./role-record";

/** Whom one announcement listed at a certain time. */
interface RolesInForce {
  readonly leads: ReadonlySet<string>;
  /** Leads included. */
  readonly maintainers: ReadonlySet<string>;
  readonly moderators: ReadonlySet<string>;
}

interface Authority {
  readonly maintainers: ReadonlySet<string>;
  /** Maintainers and moderators. */
  readonly members: ReadonlySet<string>;
}

const NOBODY: ReadonlySet<string> = new Set();
const NO_ROLES: RolesInForce = { leads: NOBODY, maintainers: NOBODY, moderators: NOBODY };

type RolesByAuthor = (author: string) => RolesInForce;

function rolesInForceAt({ records, disputedKeys }: AuthorRoleHistory, time: number): RolesInForce {
  const disputed = new Set(disputedKeys);
  const inForce = records.filter(
    (record) =>
      !disputed.has(roleKey(record.role, record.subject)) && roleRecordStateAt(record, time) === "active",
  );
  const subjects = (counts: (record: RoleRecord) => boolean) =>
    new Set(inForce.filter(counts).map(({ subject }) => subject));
  return {
    leads: subjects(({ role }) => role === "M"),
    maintainers: subjects(({ role }) => isMaintainerRole(role)),
    moderators: subjects(({ role }) => role === "o"),
  };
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

function maintainersFrom(
  start: string,
  candidates: ReadonlySet<string>,
  rolesOf: RolesByAuthor,
): Set<string> {
  const lead = leadFrom(start, rolesOf);
  if (lead === undefined) return new Set();
  const authorised = new Set([lead]);
  confirmUntilStable(candidates, authorised, (candidate) => {
    const own = rolesOf(candidate).maintainers;
    return (
      own.has(candidate) &&
      [...authorised].some((other) => other !== candidate && own.has(other)) &&
      [...authorised].some((other) => rolesOf(other).maintainers.has(candidate))
    );
  });
  return authorised;
}

function authorityAt(history: RoleHistory, time: number): Authority {
  const roles = new Map(
    history.authorHistories.map((author) => [author.author, rolesInForceAt(author, time)]),
  );
  const rolesOf: RolesByAuthor = (author) => roles.get(author) ?? NO_ROLES;
  const inForce = history.resolvedRecords.filter((record) => roleRecordStateAt(record, time) === "active");
  const subjectsOf = (records: readonly RoleRecord[]) => new Set(records.map(({ subject }) => subject));
  const maintainerCandidates = subjectsOf(inForce.filter(({ role }) => isMaintainerRole(role)));
  const moderatorCandidates = subjectsOf(inForce.filter(({ role }) => role === "o"));

  // Starting points that disagree about who maintained the repository authorise nobody.
  const answers = new Map<string, Set<string>>();
  for (const start of new Set([history.selectedMaintainer, ...history.currentConfirmedMaintainers])) {
    const found = maintainersFrom(start, maintainerCandidates, rolesOf);
    if (found.size > 0) answers.set([...found].sort().join(), found);
  }
  const [answer] = answers.values();
  const maintainers = answers.size === 1 && answer ? answer : NOBODY;

  const members = new Set(maintainers);
  for (const candidate of moderatorCandidates) {
    const own = rolesOf(candidate);
    const isListed = [...maintainers].some((maintainer) => rolesOf(maintainer).moderators.has(candidate));
    const listsMember = [...members].some(
      (member) => member !== candidate && (own.maintainers.has(member) || own.moderators.has(member)),
    );
    if (isListed && listsMember && own.moderators.has(candidate)) members.add(candidate);
  }
  return { maintainers, members };
}

/** Authority changes only where an interval of some record starts or ends, so there is one answer between two. */
class AuthorityTimeline {
  private readonly changes: readonly number[];
  private readonly answers = new Map<number, Authority>();

  constructor(private readonly history: RoleHistory) {
    const records = [
      ...history.resolvedRecords,
      ...history.authorHistories.flatMap((author) => author.records),
    ];
    const times = new Set(
      records.flatMap(({ boundaries }) => boundaries.filter((b) => typeof b === "number")),
    );
    this.changes = [...times].sort((a, b) => a - b);
  }

  at(time: number): Authority {
    const interval = this.intervalOf(time);
    let answer = this.answers.get(interval);
    if (!answer) {
      answer = authorityAt(this.history, time);
      this.answers.set(interval, answer);
    }
    return answer;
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

export function isAuthorisedAt(history: RoleHistory | undefined, pubkey: string, time: number): boolean {
  return history !== undefined && authorisedMembersAt(history, time).has(pubkey);
}

export function isMaintainerAt(history: RoleHistory | undefined, pubkey: string, time: number): boolean {
  return history !== undefined && maintainerAuthorityAt(history, time).has(pubkey);
}
