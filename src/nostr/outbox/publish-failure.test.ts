/*
 * Checks which meaning classifyPublishFailure gives to relay answers, one message per row. Many
 * rows fit several patterns, so together they guard the order in which the prefixes, the
 * permanent, the transient and the remaining patterns are tried. For example, "duplicate: members'
 * events are kept once" stays a duplicate because its prefix is tried before the word "member".
 */
import { expect, test } from "vitest";
import { classifyPublishFailure } from "./publish-failure";

/** What relays of all kinds answer to events that they don't take, or not again. */
test.each([
  ["duplicate: already have this event", "duplicate"],
  ["duplicate: members' events are kept once", "duplicate"],
  ["error: event already exists", "duplicate"],
  ["replaced: have newer event", "outdated"],
  ["invalid: already have a newer event", "outdated"],
  ["blocked: you are banned from posting here", "blocked"],
  ["blocked: please register your pubkey at https://my-expensive-relay.example.com", "blocked"],
  ["blocked: you already have too many events here", "blocked"],
  ["restricted: not allowed to write.", "restricted relay"],
  ["restricted: only for members, see https://relay.example/join", "paid relay"],
  ["pow: difficulty 25 is less than 30", "proof of work required"],
  ["rate-limited: slow down there chief", "rate-limit"],
  ["rate-limited: 10 events a minute, more with a subscription", "rate-limit"],
  ["error: could not connect to the database", "connection-error"],
  ["error: shutting down", "unknown"],
  ["auth-required: we only accept events from registered users", "unknown"],
  ["auth-required: this connection belongs to no member", "unknown"],
  ["invalid: event creation date is too far off from the current time", "unknown"],
  ["invalid: announcement must list this service in its clone and relays tags", "unknown"],
  ["mute: no one was listening to your ephemeral event", "unknown"],
  ["deleted: user requested deletion", "unknown"],
  ["", "unknown"],
])("%j means: %s", (message, meaning) => {
  const failure = classifyPublishFailure(message);
  // Reduces each class to one word: the reason if permanent, the subkind if transient, otherwise
  // the kind itself. "invalid: already have a newer event" has neither, and gives "outdated"
  // because "newer event" is tested before "already have".
  const detail = "reason" in failure ? failure.reason : "subkind" in failure ? failure.subkind : failure.kind;
  expect(detail).toBe(meaning);
});
