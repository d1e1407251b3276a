import type { Role, RoleRecord } from "./role-record";

/** From when to when somebody held a role, in Unix seconds. */
export type RoleSpan = readonly [start: number, end: number];

/** When somebody held a role by these records, together. An end that is left to the records of others is none here. */
export function spansOf(records: readonly RoleRecord[]): RoleSpan[] {
  const spans = records.flatMap(({ boundaries }) =>
    boundaries.length === 0
      ? [[0, Number.POSITIVE_INFINITY] as const]
      : boundaries.flatMap((start, position) => {
          const end = boundaries[position + 1];
          if (position % 2 === 1) return [];
          return [[Number(start), typeof end === "number" ? end : Number.POSITIVE_INFINITY] as const];
        }),
  );
  const joined: RoleSpan[] = [];
  for (const [start, end] of spans.sort(([a], [b]) => a - b)) {
    const last = joined.at(-1);
    if (last && start < last[1]) joined.splice(-1, 1, [last[0], Math.max(last[1], end)]);
    else joined.push([start, end]);
  }
  return joined;
}

/** When both say so. Spans that the others don't contradict stay as they are. */
export function commonSpans(some: readonly RoleSpan[], others: readonly RoleSpan[]): readonly RoleSpan[] {
  const isWithinOthers = ([start, end]: RoleSpan) => others.some(([from, to]) => from <= start && end <= to);
  if (some.every(isWithinOthers)) return some;
  return some.flatMap(([start, end]) =>
    others
      .map(([from, to]) => [Math.max(start, from), Math.min(end, to)] as const)
      .filter(([first, last]) => first < last),
  );
}

/**
 * Whether somebody had joined one of these leads with a repository of their own, and leads that again: by their list, they did all
 * the while.
 */
export function leadsOwnAgain(
  self: string,
  records: readonly RoleRecord[],
  isOfTeam: (lead: string) => boolean = () => true,
): boolean {
  const leads = records.filter(({ role }) => role === "M");
  const own = leads.filter(({ subject, isOpenEnded }) => subject === self && isOpenEnded);
  const joined = leads.filter(({ subject }) => subject !== self && isOfTeam(subject));
  return commonSpans(spansOf(joined), spansOf(own)).length > 0;
}

export function lasts(spans: readonly RoleSpan[]): boolean {
  return spans.at(-1)?.[1] === Number.POSITIVE_INFINITY;
}

/** The role is held from `time` on, if it wasn't already. */
export function heldFrom(spans: readonly RoleSpan[], time: number): readonly RoleSpan[] {
  if (lasts(spans)) return spans;
  return [...spans, [Math.max(time, spans.at(-1)?.[1] ?? 0), Number.POSITIVE_INFINITY]];
}

/** The role is no longer held from `time` on. */
export function heldUntil(spans: readonly RoleSpan[], time: number): readonly RoleSpan[] {
  return spans.map(([start, end]) => [start, Number.isFinite(end) ? end : Math.max(start, time)]);
}

/** As a tag of an announcement; none for a role that was never held. */
export function tagsOfSpans(role: Role, subject: string, spans: readonly RoleSpan[]): string[][] {
  if (spans.length === 0) return [];
  const isSinceAlways = spans.length === 1 && spans[0]?.[0] === 0 && lasts(spans);
  const boundaries = isSinceAlways ? [] : spans.flat().filter(Number.isFinite).map(String);
  return [[role, subject, ...boundaries]];
}
