/*
 * Checks the quorum rules on plain counts, and how the standings of relays are summed up in words.
 * Only the last test needs state: it fills a RelayProgress step by step and reads the summary from
 * it.
 */
import { expect, it } from "vitest";
import { RelayProgress } from "../subscriptions/relay-progress";
import {
  canCreateNotificationKey,
  canReadNotificationState,
  hasPreflightQuorum,
  hasPublicationQuorum,
  meetsRelayQuorum,
} from "./relay-quorum";
import { summarizeProgress, summarizeStandings } from "./relay-standings";

it("knows when enough relays have been read", () => {
  const meets = ([covered, total]: number[]) => meetsRelayQuorum(covered ?? 0, total ?? 0);
  expect(
    [
      [1, 1],
      [2, 2],
      [2, 3],
      [3, 4],
      [3, 10],
    ].map(meets),
  ).not.toContain(false);
  // No relays at all never make a quorum. 2 of 4 falls short because two thirds of four rounds up
  // to 3.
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
  expect([
    hasPreflightQuorum(0, 1, 5),
    hasPreflightQuorum(1, 4, 1),
    hasPreflightQuorum(2, 5, 9),
  ]).not.toContain(true);
  expect([hasPublicationQuorum(0, 0, 2, 3, 9), hasPublicationQuorum(0, 0, 1, 3, 9)]).toEqual([true, false]);
  // A single covered outbox relay needs two backups, and here the fallbacks are those backups.
  expect([canReadNotificationState(1, 1, 2, 4), canReadNotificationState(1, 1, 1, 4)]).toEqual([true, false]);
  expect([
    canCreateNotificationKey(3, 4, 0, 0),
    canCreateNotificationKey(1, 2, 3, 3),
    canCreateNotificationKey(2, 2, 1, 3),
    canCreateNotificationKey(0, 0, 3, 3),
  ]).toEqual([true, false, false, false]);
});

it("sums relays up in words", () => {
  // "closed" and "error" share one word, so they add up to 2 recovering.
  expect(summarizeStandings("Outbox relays", ["silent", "told", "told", "closed", "error"])).toBe(
    "Outbox relays: 2 ready, 1 not responding, 2 recovering.",
  );
  const progress = new RelayProgress();
  const [a, b, c] = ["wss://a.example", "wss://b.example", "wss://c.example"];
  progress.list([a, b, c]);
  for (const relay of [a, b]) progress.tellsAll(relay);
  // Asked again after telling all, b moves from complete to catching up.
  progress.asks(b);
  progress.fails(c, { state: "refused", refusal: "auth" });
  expect(summarizeProgress(progress, [`${a}/`, b, c, "wss://d.example"])).toBe(
    "1 complete, 1 catching up, 1 requiring authentication, 1 not started",
  );
});
