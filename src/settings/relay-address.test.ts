/*
 * Pins how typed text becomes a relay URL: a missing scheme means wss, http turns into ws, other
 * schemes such as ftp become wss, and unusable text gives undefined.
 */
import { expect, test } from "vitest";
import { relayUrlFromText } from "./relay-address";

test.each([
  ["relay.example", "wss://relay.example"],
  [" Relay.example:4848/inbox/ ", "wss://relay.example:4848/inbox"],
  ["https://relay.example", "wss://relay.example"],
  ["http://relay.example", "ws://relay.example"],
  ["ws://relay.example", "ws://relay.example"],
  ["ftp://relay.example", "wss://relay.example"],
  ["not a relay", undefined],
  ["", undefined],
])("%j means %s", (text, url) => {
  expect(relayUrlFromText(text)).toBe(url);
});
