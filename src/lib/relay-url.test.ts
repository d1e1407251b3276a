import { expect, test } from "vitest";
import {
  normalizeRelayUrl,
  relayUrlFromText,
  sortedRelayUrlSet,
  uniqueWebSocketRelayUrls,
} from "./relay-url";

test.each([
  ["WSS://Relay.Example:443//inner//path//", "wss://relay.example/inner/path"],
  ["ws://relay.example:80", "ws://relay.example"],
  ["wss://relay.example:8443/", "wss://relay.example:8443"],
  ["https://Media.example/", "https://media.example"],
  ["wss://relay.example/?a=b//", "wss://relay.example/?a=b"],
  ["Not a URL//", "Not a URL"],
  ["", ""],
])("%s has the normal form %s", (given, normal) => {
  expect(normalizeRelayUrl(given)).toBe(normal);
  expect(normalizeRelayUrl(normal)).toBe(normal);
});

test("only addresses a socket can be opened to are left, each once, in the order given", () => {
  const urls = [
    "wss://b.example/",
    "relay.example",
    "https://c.example",
    "wss://",
    "ws://A.example",
    "wss://B.example",
  ];
  expect(uniqueWebSocketRelayUrls(urls)).toEqual(["wss://b.example", "ws://a.example"]);
});

test("the same relays in another order and form give the same sorted list", () => {
  expect(sortedRelayUrlSet(["wss://A.example/", "wss://b.example//", "wss://a.example"])).toEqual([
    "wss://a.example",
    "wss://b.example",
  ]);
});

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
