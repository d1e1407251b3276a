/*
 * Checks the borders between the time sections, the joining of events into threads and repository
 * groups, and the filter for git activity. The cases share one issue, one status that closes it,
 * and a helper that builds comments on any root.
 */
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { isGitActivityEvent } from "./activity-events";
import { activityBucket, groupActivityByRepository, groupActivityThreads } from "./group-activity";

// Times without a zone are read as local, like the borders, so the rows hold in any time zone. On
// March 31 the month before has no such day, yet must still begin on February 1.
it.each([
  ["2026-03-18T00:00", "2026-03-18T12:00", "today"],
  ["2026-03-17T23:00", "2026-03-18T12:00", "this-week"], // Wednesday
  ["2026-03-15T23:00", "2026-03-16T12:00", "last-week"], // Monday
  ["2026-03-08T23:00", "2026-03-18T12:00", "last-month"],
  ["2026-02-01T00:00", "2026-03-31T12:00", "last-month"],
  ["2026-01-31T23:00", "2026-03-18T12:00", "older"],
])("something of %s shows on %s under %s", (time, now, bucket) => {
  expect(activityBucket(Date.parse(time) / 1000, new Date(now))).toBe(bucket);
});

const repository = `30617:${"a".repeat(64)}:garden`;
const [ISSUE, OTHER] = ["1".repeat(64), "2".repeat(64)];
const issue = sampleEvent({
  id: ISSUE,
  kind: 1621,
  created_at: 1,
  tags: [
    ["a", repository],
    ["subject", "Weeds"],
  ],
});
/**
 * The empty first line makes the title "(empty)". Without a root the comment has no E tag.
 */
const comment = (id: string, root: string | undefined, created_at: number, kind = "1621") =>
  sampleEvent({
    id,
    kind: 1111,
    created_at,
    content: "\nYes",
    tags: [["K", kind], ...(root ? [["E", root]] : [])],
  });
const closed = sampleEvent({
  id: "closed",
  kind: 1632,
  created_at: 3,
  tags: [
    ["k", "1621"],
    ["e", ISSUE, "", "root"],
  ],
});

it("joins what belongs to one issue, and leaves alone what names none", () => {
  const events = [
    issue,
    comment("mine", ISSUE, 2),
    closed,
    comment("theirs", OTHER, 9, "1617"),
    comment("lost", undefined, 5),
    comment("odd", "issue 12", 4),
  ];
  const threads = groupActivityThreads(events).map(({ fallbackTitle, events }) => [
    fallbackTitle,
    ...events.map(({ id }) => id),
  ]);
  // Threads go by their latest event, here 9, 5, 4 and 3. "issue 12" is no event id, so that
  // comment stands alone.
  expect(threads).toEqual([
    ["(patch)", "theirs"],
    ["(empty)", "lost"],
    ["(empty)", "odd"],
    ["Weeds", "closed", "mine", ISSUE],
  ]);
  const pond = `30617:${"a".repeat(64)}:pond`;
  const others = [sampleEvent({ id: OTHER, kind: 1617, tags: [["a", pond]] })];
  const groups = groupActivityByRepository(events, others);
  // The comment on the patch finds the pond only through others; both comments without a root
  // share the undefined group.
  expect(groups.map(({ repoCoord, items }) => [repoCoord, items.length])).toEqual([
    [pond, 1],
    [undefined, 2],
    [repository, 1],
  ]);
});

it("counts comments and statuses only when they are about git", () => {
  expect([issue, closed, comment("", "x", 1), comment("", "x", 1, "30617")].every(isGitActivityEvent)).toBe(
    true,
  );
  // A status without tags names no kind, and kind 1 is an ordinary note.
  expect([{ ...closed, tags: [] }, comment("", "x", 1, "1")].some(isGitActivityEvent)).toBe(false);
});
