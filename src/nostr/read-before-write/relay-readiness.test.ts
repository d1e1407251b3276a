/*
 * Checks the rules by which relay coverage counts as enough, and the states and words made from
 * it. The quorum cases are plain counts on both sides of the limits. The readiness cases start
 * from a connected, healthy relay and vary its coverage or its health, and the summaries are
 * compared as whole strings.
 */
import { expect, it } from "vitest";
import { createRelayCoverageTracker, type RelayCoverage } from "./read-progress";
import {
  canCreateNotificationKey,
  canReadNotificationState,
  hasPreflightQuorum,
  isPublicationCoverageReady,
  meetsRelayQuorum,
} from "./relay-quorum";
import { classifyRelayReadiness, summarizeRelayCoverage, summarizeRelayPhases } from "./relay-readiness";

it("knows when enough relays have been read", () => {
  const meets = ([covered, total]: number[]) => meetsRelayQuorum(covered ?? 0, total ?? 0);
  // Two thirds rounded up, capped at three: 4 relays give 2.67 and so need 3, while 10 would give
  // 7 but need only 3 as well.
  expect(
    [
      [1, 1],
      [2, 2],
      [2, 3],
      [3, 4],
      [3, 10],
    ].map(meets),
  ).not.toContain(false);
  expect(
    [
      [0, 0],
      [1, 2],
      [2, 4],
      [2, 10],
    ].map(meets),
  ).not.toContain(true);

  // outbox relays covered, of how many, and backups covered
  expect([
    hasPreflightQuorum(1, 4, 2),
    hasPreflightQuorum(2, 4, 0),
    hasPreflightQuorum(3, 10, 0),
  ]).not.toContain(false);
  // Nine lookup relays don't help in the last case: they back up a single outbox relay, and 2 of 5
  // is below half.
  expect([
    hasPreflightQuorum(0, 1, 5),
    hasPreflightQuorum(1, 4, 1),
    hasPreflightQuorum(2, 5, 9),
  ]).not.toContain(true);
  expect([isPublicationCoverageReady(0, 0, 2, 3, 9), isPublicationCoverageReady(0, 0, 1, 3, 9)]).toEqual([
    true,
    false,
  ]);
  expect([canReadNotificationState(1, 1, 2, 4), canReadNotificationState(1, 1, 1, 4)]).toEqual([true, false]);
  // Four outbox relays may lack one, two may lack none. The third case fails on its fallbacks, 1
  // covered where 3 need 2; the last has no outbox relays at all.
  expect([
    canCreateNotificationKey(3, 4, 0, 0),
    canCreateNotificationKey(1, 2, 3, 3),
    canCreateNotificationKey(2, 2, 1, 3),
    canCreateNotificationKey(0, 0, 3, 3),
  ]).toEqual([true, false, false, false]);
});

it("judges a relay by its coverage, its connection and its health", () => {
  const well = { connected: true, healthy: true, rateLimitCooldownMs: 0 };
  const judge = (phase: RelayCoverage["phase"], reason?: RelayCoverage["reason"], health = {}) =>
    classifyRelayReadiness(
      { relay: "wss://a.example", generation: 1, phase, reason },
      { ...well, ...health },
    );
  // The order of the checks shows here: a lost connection outranks "covered", and a cooldown of
  // one millisecond outranks "initial". "transport" has no state of its own and falls to
  // "recovering".
  expect([
    judge("covered"),
    judge("covered", undefined, { connected: false }),
    judge("covered", undefined, { healthy: false }),
    judge("initial"),
    judge("initial", undefined, { rateLimitCooldownMs: 1 }),
    judge("not-responding"),
    judge("unavailable", "auth"),
    judge("unavailable", "permanent"),
    judge("unavailable", "transport"),
    judge("stopped"),
    classifyRelayReadiness(undefined, well),
  ]).toEqual([
    "ready",
    "disconnected",
    "unavailable",
    "checking",
    "rate-limited",
    "not-responding",
    "authentication-required",
    "request-rejected",
    "recovering",
    "not-checked",
    "not-checked",
  ]);
});

it("sums relays up in words", () => {
  expect(summarizeRelayPhases("Outbox relays", ["not-responding", "ready", "ready"])).toBe(
    "Outbox relays: 2 ready, 1 not responding.",
  );
  const coverage = createRelayCoverageTracker();
  const relays = ["wss://a.example", "wss://b.example", "wss://c.example"];
  for (const relay of relays.slice(0, 2)) coverage.onLifecycle({ relay, generation: 1, phase: "covered" });
  expect(summarizeRelayCoverage(coverage, relays)).toBe("2 complete, 1 not started");
});
