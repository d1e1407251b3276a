/*
 * Pins down the sentences that describe a state event on a relay, and the two reads behind them. A
 * table feeds describeServedState combinations of the relay's answer and of what it serves, with
 * no network involved. The last test starts a relay, finds it from a clone URL with stateOnServer
 * and hands that result to readServedState.
 */
import { npubEncode } from "nostr-tools/nip19";
import { expect, it } from "vitest";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { describeServedState, readServedState, stateOnServer } from "./state-relay-check";

const ada = person("ada");
const tags = [["d", "hedgerow"]];
const older = ada.sign({ kind: 30618, created_at: 100, tags });
const newer = ada.sign({ kind: 30618, created_at: 200, tags });

/**
 * The leading space and the capital letter must not keep isInPurgatory from recognising this
 * message.
 */
const PURGATORY = { from: "wss://git.example", ok: true, message: " Purgatory: waiting for the push" };
const ACCEPTED = { ...PURGATORY, message: "" };
const REFUSED = { ...ACCEPTED, ok: false };

it.each([
  [
    "is current",
    ACCEPTED,
    [true, "new"],
    "The relay is broadcasting this state event as the current repository state.",
  ],
  [
    "is outdated",
    ACCEPTED,
    [true, "another"],
    "The relay is broadcasting this state event, but its current state is another0.",
  ],
  ["is there", ACCEPTED, [true, undefined], "The relay is broadcasting this state event."],
  [
    "left purgatory",
    PURGATORY,
    [true, undefined],
    "! The relay is broadcasting this event even though it reported that the event was in purgatory.",
  ],
  ["nobody knows", PURGATORY, "unread", "The relay check did not complete, so its state is unknown."],
  [
    "is held back",
    PURGATORY,
    [false, "another"],
    "The event is not being broadcast, which is expected while it remains in purgatory.",
  ],
  ["was refused", REFUSED, [false, "another"], "The state event is not being broadcast by this relay."],
  [
    "was never answered",
    undefined,
    [false, undefined],
    "The state event is not being broadcast by this relay.",
  ],
  [
    "vanished",
    ACCEPTED,
    [false, "another"],
    "! The relay accepted the event but is not broadcasting it; its current state is another0.",
  ],
  [
    "vanished without another",
    ACCEPTED,
    [false, undefined],
    "! The relay accepted the event but is not broadcasting it.",
  ],
] as const)("tells that the event %s", (_, answer, found, sentence) => {
  const state = { ...ada.sign({ kind: 30618, tags }), id: "new" };
  // An unread row also gets hasEvent false, so only isComplete separates it from an event that is
  // really absent.
  const [hasEvent, current] = found === "unread" ? [false, undefined] : found;
  // Longer than eight characters, so that the cut shows: "another0123" appears as "another0" in
  // the sentences.
  const currentId = current === "another" ? "another0123" : current;
  const { text, isWarning } = describeServedState(
    { state, answer },
    { hasEvent, currentId, isComplete: found !== "unread" },
  );
  expect(`${isWarning ? "! " : ""}${text}`).toBe(sentence);
});

it("asks the relay of that server for the event and for its current state", async () => {
  const { url, relay } = await startRelay();
  relay.publish(newer);
  const cloneUrl = `${url.replace("ws:", "http:")}/${npubEncode(ada.pubkey)}/hedgerow.git`;
  // The first answer comes from another host and must be passed over; the second must match
  // despite the slash appended to its address.
  const answers = [PURGATORY, { ...ACCEPTED, from: `${url}/` }];
  const onServer = stateOnServer(cloneUrl, { event: older, answers });
  expect(onServer?.answer).toBe(answers[1]);
  if (!onServer) return;
  // Only the newer event was published, so the lookup by id finds nothing while the lookup by
  // author and identifier returns the newer one.
  expect(await readServedState(onServer)).toEqual({ hasEvent: false, currentId: newer.id, isComplete: true });
  // A publication is given, so undefined here means that a URL with "owner" in place of an npub
  // yields no service address.
  expect(stateOnServer("https://git.example/owner/hedgerow.git", { event: older, answers })).toBeUndefined();
});
